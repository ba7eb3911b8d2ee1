import type { Appointment } from '#shared/agenda/appointment.ts';
import { cardFieldsOfPatient } from '#shared/agenda/patients.ts';
import { findCountry } from '#shared/countries.ts';
import { addressFields } from '#shared/patients/address.ts';
import { birthDateOf, personOf } from '#shared/patients/same-person.ts';
import { phoneKeysOf, stripLuxPhonePrefix } from '#shared/phones.ts';
import type { DoctorData } from '../../core/database.ts';
import { cardOf, type PatientCard, type PatientRow } from '../../patients/patients.ts';
import { mayBeHisCard } from './alike.ts';
import { liveCard } from './family-member.ts';

/** A field of the card that the patient keeps otherwise in his app. */
export interface FieldDifference {
  field: keyof typeof isSame | 'address' | 'houseNumber';
  local: string;
  backend: string;
}

type Text = string | null | undefined;
const plain = (text: Text) => (text ?? '').trim().toLowerCase();
const digits = (text: Text) => (text ?? '').replace(/\D/g, '');
const samePlain = (one: string, other: string) => plain(one) === plain(other);
/** "Luxemburg" and "LU" are no news of somebody who lives in "Luxembourg". */
const sameCountry = (one: string, other: string) =>
  samePlain(one, other) || (findCountry(one)?.code ?? one) === findCountry(other)?.code;
const sameDigits = (one: string, other: string) => digits(one) === digits(other);

/** The fields in the order in which they are shown, and when the card's value and the app's are the same. */
const isSame = {
  name: samePlain,
  surname: samePlain,
  maidenName: samePlain,
  matricule: sameDigits,
  /** A card may hold several numbers. The app has one. */
  phone: (_: string, phone: string, card: PatientRow) =>
    phoneKeysOf(card.phone, card.additional_phone).includes(stripLuxPhonePrefix(phone)),
  postalCode: samePlain,
  city: samePlain,
  country: sameCountry,
  title: samePlain,
  birthDate: sameDigits,
  insurance: samePlain,
  additionalInsurance: samePlain,
  email: samePlain,
};

/**
 * By appointment, for the patients who use the app: what they keep otherwise there, and whose card lacks their account.
 * Only the service ties such a card to them, and they get none of its documents.
 */
export function differencesOf({ db }: DoctorData, appointments: readonly Appointment[]) {
  return appointments.flatMap((entry) => {
    const card = entry.patientId ? liveCard(db, entry.externalPatientId) : undefined;
    if (!card) return [];
    const inApp = cardFieldsOfPatient(entry);
    const lacksAccount = !card.backend_patient_id && mayBeHisCard(inApp, personOf(card));
    const changedFields = card.backend_patient_id === entry.patientId ? compareWithCard(inApp, card) : [];
    return lacksAccount || changedFields.length ? { id: entry.id, changedFields, lacksAccount } : [];
  });
}

/** Lists what the app knows otherwise than the card. What the app leaves empty says nothing. */
export function compareWithCard(inApp: PatientCard, card: PatientRow): FieldDifference[] {
  const onCard = cardWithOwnNumber(card);
  const others = (Object.keys(isSame) as (keyof typeof isSame)[]).flatMap((field) => {
    const [local, backend] = [onCard[field]?.trim() ?? '', inApp[field]?.trim() ?? ''];
    return backend && !isSame[field](local, backend, card) ? { field, local, backend } : [];
  });
  return [...compareAddress(inApp, card), ...others];
}

/** A card without a generated number, which says nothing about its patient. */
export function cardWithOwnNumber(card: PatientRow): PatientCard {
  const hasNumber = card.no_matricule !== 1 && /^[12]\d{12}$/.test(digits(String(card.matricule)));
  const matricule = hasNumber ? String(card.matricule) : '';
  const birthDate = birthDateOf({ ...personOf(card), matricule });
  return { ...cardOf(card), matricule, noMatricule: !hasNumber, birthDate };
}

function compareAddress(inApp: PatientCard, card: PatientRow): FieldDifference[] {
  const onCard = addressFields({ address: card.address, houseNumber: card.house_number });
  const differs = (one: Text, other: Text) => Boolean(other?.trim()) && plain(one) !== plain(other);
  // Many cards have the house number in the street's field.
  if (!differs(onCard.address, inApp.address) && !differs(onCard.houseNumber, inApp.houseNumber)) return [];
  return (['address', 'houseNumber'] as const).flatMap((field) => {
    const [local, backend] = [cardOf(card)[field]?.trim() ?? '', inApp[field]?.trim() ?? ''];
    return differs(local, backend) ? { field, local, backend } : [];
  });
}
