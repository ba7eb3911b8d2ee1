import { fullName } from '../documents/people.ts';
import { addressFields } from '../patients/address.ts';
import { isPlaceholder, normalizeMatricule } from '../patients/matricule.ts';
import type { Appointment, PatientSource } from './appointment.ts';

/** A hit of the agenda's patient search. */
export interface CalendarPatientCandidate {
  /** "patients_local" is a card that the agenda doesn't know yet; its `id` is the card's. */
  source: PatientSource | 'patients_local';
  id: number;
  name: string | null;
  surname: string | null;
  maidenName: string | null;
  displayName: string;
  matricule: string | null;
  birthDate: string | null;
  phone: string | null;
  email: string | null;
  /** He uses the patient app, as the agenda or his card knows. */
  hasPublicKey: boolean;
  externalPatientId: number | null;
}

/** `patient` is null if he is unknown, or if the practice may not see him. */
export interface PatientHistory {
  patient: CalendarPatientCandidate | null;
  appointments: Appointment[];
}

/** Returns the name as on a card, or null if all are empty. */
export function agendaPatientName(
  surname: string | null,
  name: string | null,
  maidenName: string | null,
): string | null {
  return fullName({ surname, maidenName, name }) || null;
}

/** What an appointment knows of its patient, under the field names of a card. */
export const cardFieldsOfPatient = (entry: Appointment) => ({
  title: entry.patientTitle,
  surname: entry.patientSurname,
  maidenName: entry.patientMaidenName,
  name: entry.patientFirstName,
  matricule: isPlaceholder(entry.patientMatricule) ? null : normalizeMatricule(entry.patientMatricule),
  birthDate: entry.patientBirthDate?.slice(0, 10) ?? null,
  phone: entry.patientPhone,
  email: entry.patientEmail,
  ...addressFields({
    address: entry.patientStreet,
    houseNumber: entry.patientHouseNumber,
    postalCode: entry.patientPostalCode,
    city: entry.patientCity,
  }),
  country: entry.patientCountry,
  insurance: entry.patientInsurance,
  additionalInsurance: entry.patientAdditionalInsurance,
});
