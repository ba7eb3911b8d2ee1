import type { Appointment } from '#shared/agenda/appointment.ts';
import { birthDateFromMatricule } from '#shared/patients/matricule.ts';
import { splitPhoneDigits, stripLuxPhonePrefix } from '#shared/phones.ts';
import type { DoctorData } from '../../core/database.ts';
import type { PatientRow } from '../../patients/patients.ts';
import { type AppPerson, liveCard, matriculeOf } from './family-member.ts';

/** A field of the card that the patient keeps otherwise in his app. */
export interface FieldDifference {
  field: DifferingField;
  local: string;
  backend: string;
}
export type DifferingField = (typeof compared)[number][0] | 'address' | 'houseNumber';

type Text = string | null | undefined;
const plain = (text: Text) => (text ?? '').trim().toLowerCase();
const digits = (text: Text) => (text ?? '').replace(/\D/g, '');
const samePlain = (one: string, other: string) => plain(one) === plain(other);
const sameDigits = (one: string, other: string) => digits(one) === digits(other);
/** A card may hold several numbers. */
const isOneOf = (listed: string, phone: string) =>
  splitPhoneDigits(listed).map(stripLuxPhonePrefix).includes(stripLuxPhonePrefix(phone));

const numberOf = ({ no_matricule, matricule }: PatientRow): string =>
  no_matricule !== 1 && /^[12]\d{12}$/.test(digits(String(matricule))) ? String(matricule) : '';

/** Each field with its value on the card, its value in the app, and how the two are compared. */
const compared = [
  ['name', (card: PatientRow) => card.name, (member: AppPerson) => member.firstName, samePlain],
  ['surname', (card: PatientRow) => card.surname, (member: AppPerson) => member.lastName, samePlain],
  ['maidenName', (card: PatientRow) => card.maiden_name, (member: AppPerson) => member.maidenName, samePlain],
  ['matricule', numberOf, matriculeOf, sameDigits],
  ['phone', (card: PatientRow) => card.phone, (member: AppPerson) => member.phone, isOneOf],
  ['postalCode', (card: PatientRow) => card.postal_code, (member: AppPerson) => member.postalCode, samePlain],
  ['city', (card: PatientRow) => card.city, (member: AppPerson) => member.city, samePlain],
  ['country', (card: PatientRow) => card.country, (member: AppPerson) => member.country, samePlain],
  ['title', (card: PatientRow) => card.title, (member: AppPerson) => member.title, samePlain],
  [
    'birthDate',
    (card: PatientRow) => card.birth_date?.slice(0, 10) || birthDateFromMatricule(numberOf(card)),
    (member: AppPerson) => member.birthDate?.slice(0, 10),
    sameDigits,
  ],
  ['insurance', (card: PatientRow) => card.insurance, (member: AppPerson) => member.insurance, samePlain],
  [
    'additionalInsurance',
    (card: PatientRow) => card.additional_insurance,
    (member: AppPerson) => member.additionalInsurance,
    samePlain,
  ],
  ['email', (card: PatientRow) => card.email, (member: AppPerson) => member.email, samePlain],
] as const;

/** By appointment, for the patients who use the app and whose card holds their account. */
export function differencesOf({ db }: DoctorData, appointments: readonly Appointment[]) {
  return appointments.flatMap((entry) => {
    const card = entry.patientId ? liveCard(db, entry.externalPatientId) : undefined;
    if (!card || card.backend_patient_id !== entry.patientId) return [];
    const changedFields = compareMemberWithDossier(asMember(entry), card);
    return changedFields.length ? { id: entry.id, changedFields } : [];
  });
}

const asMember = (entry: Appointment): AppPerson => ({
  title: entry.patientTitle,
  firstName: entry.patientFirstName,
  lastName: entry.patientSurname,
  maidenName: entry.patientMaidenName,
  matricule: entry.patientMatricule,
  birthDate: entry.patientBirthDate,
  phone: entry.patientPhone,
  email: entry.patientEmail,
  street: entry.patientStreet,
  houseNumber: entry.patientHouseNumber,
  postalCode: entry.patientPostalCode,
  city: entry.patientCity,
  country: entry.patientCountry,
  insurance: entry.patientInsurance,
  additionalInsurance: entry.patientAdditionalInsurance,
});

/** Lists what the app knows otherwise than the card. What the app leaves empty says nothing. */
export function compareMemberWithDossier(member: AppPerson, card: PatientRow): FieldDifference[] {
  const others = compared.flatMap(([field, onCard, inApp, isSame]) => {
    const [local, backend] = [onCard(card)?.trim() ?? '', inApp(member)?.trim() ?? ''];
    return backend && !isSame(local, backend) ? { field, local, backend } : [];
  });
  return [...compareAddress(member, card), ...others];
}

function compareAddress(member: AppPerson, card: PatientRow): FieldDifference[] {
  const street = member.street?.trim() || member.address?.trim() || '';
  const number = member.houseNumber?.trim() ?? '';
  // Many cards have the house number before the street, in one field.
  const inOneLine = member.street?.trim() && number ? `${number}, ${street}` : street;
  if (!card.house_number?.trim() && plain(card.address) === plain(inOneLine)) return [];
  const differing = (field: 'address' | 'houseNumber', local: Text, backend: string) =>
    backend && plain(local) !== plain(backend) ? [{ field, local: local?.trim() ?? '', backend }] : [];
  return [
    ...differing('address', card.address, street),
    ...differing('houseNumber', card.house_number, number),
  ];
}
