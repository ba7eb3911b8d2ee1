import { asObject } from '../json.ts';
import type { AppointmentReason, TranslatedText } from './reasons.ts';

/** A practice as patients see it in the online agenda. */
export interface AgendaPractice extends PracticeAddress {
  id: number;
  practiceName: string;
  phoneNumber: string | null;
  website: string | null;
  /** How to get there. */
  addressDetails: TranslatedText;
  description: TranslatedText;
  latitude: number | null;
  longitude: number | null;
  accessibility: AccessibilityKey[];
  workingHours: PracticeWorkingHours | null;
}

export interface PracticeAddress {
  street: string | null;
  houseNumber: string | null;
  postalCode: string | null;
  city: string | null;
  country: string | null;
}

/** One list for each day, Monday first. An empty one is a closed day. */
export type PracticeWorkingHours = PracticeOpeningSlot[][];
export interface PracticeOpeningSlot {
  start_hour: number;
  start_minute: number;
  end_hour: number;
  end_minute: number;
}
export const noOpeningHours = (): PracticeWorkingHours => Array.from({ length: 7 }, () => []);

export const accessibilityKeys = [
  'wheelchair',
  'elevator',
  'parking',
  'disabledParking',
  'publicTransport',
  'accessibleToilet',
  'hearingLoop',
  'guideDogs',
] as const;
export type AccessibilityKey = (typeof accessibilityKeys)[number];

/** `id` names it within the practice, `specialityId` in the catalogue, `doctorSpecialityId` as its doctor's. */
export interface PracticeSpeciality {
  id: number;
  specialityId: number;
  doctorSpecialityId: number;
  name: string;
}
/** The name of a speciality or language, which the online agenda may give in several languages: French if there is one. */
export function catalogueName(name: unknown): string {
  if (typeof name === 'string') return name;
  const { fr, en, de, ...others } = asObject(name);
  const [first] = [fr, en, de, ...Object.values(others)].filter((text) => typeof text === 'string' && text);
  return String(first ?? '');
}

export type AvailableDoctorSpeciality = Pick<PracticeSpeciality, 'doctorSpecialityId' | 'name'>;

export interface PracticeReason extends AppointmentReason {
  /** By `PracticeSpeciality` id. */
  specialities: { id: number }[];
}

/** The doctor as patients see him. */
export interface DoctorProfile {
  title: string;
  firstName: string;
  lastName: string;
  email: string | null;
  acceptsOnlyKnownPatients: boolean;
  description: { [Each in DescriptionPart]?: TranslatedText };
}
export const descriptionParts = ['Common', 'Awards', 'Education', 'Affiliations'] as const;
export type DescriptionPart = (typeof descriptionParts)[number];

/** The address of the feed to which calendar programs subscribe. It is null while there is none. */
export interface IcsFeedState {
  enabled: boolean;
  url: string | null;
}

export const addressLine = (address: PracticeAddress): string =>
  [address.street, address.houseNumber, address.postalCode, address.city, address.country]
    .map((part) => part?.trim())
    .filter(Boolean)
    .join(', ');
