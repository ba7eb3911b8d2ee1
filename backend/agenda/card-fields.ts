/**
 * What the agenda's patients take from their cards, offline and online. A caller may have given a newer telephone than
 * the card has, and may be linked to the card of his mother.
 */
import { shownIdentity } from '#shared/patients/card.ts';
import {
  compareCards,
  compareChangedCard,
  type Person,
  type SamePerson,
} from '#shared/patients/same-person.ts';
import { phoneKeysOf } from '#shared/phones.ts';
import { cardOf, type PatientCard, type PatientRow } from '../patients/patients.ts';
import type { tempPatientColumns } from './inputs.ts';

type Field = keyof typeof tempPatientColumns;
export type PatientFields = Partial<Record<Field, string | null>>;

/** Somebody whom the agenda knows. `external_patient_id` is his card, if he has one. */
export type TempPatient = Record<Field, string | null> & { id: number; external_patient_id: number | null };

const names: Field[] = ['name', 'surname', 'maiden_name'];
const identity: Field[] = [...names, 'matricule', 'birth_date', 'title', 'sex'];
const address: Field[] = ['street', 'house_number', 'city', 'postal_code', 'country'];
/** What changes together: half of each address would be a third one. */
const units: Field[][] = [
  ...identity.map((field) => [field]),
  address,
  ...(['phone', 'additional_phone', 'email', 'insurance', 'additional_insurance'] as const).map((field) => [
    field,
  ]),
];

export function fieldsOfRow(card: PatientRow): PatientFields {
  const { birth_date: birthDate, sex } = shownIdentity(card);
  return fieldsOfCard({ ...cardOf(card), matricule: String(card.matricule), birthDate, sex });
}

export const fieldsOfCard = (card: PatientCard): PatientFields => ({
  title: card.title || null,
  name: card.name || null,
  surname: card.surname || null,
  maiden_name: card.maidenName || null,
  matricule: card.matricule || null,
  birth_date: card.birthDate || null,
  sex: card.sex || null,
  street: card.address || null,
  house_number: card.houseNumber || null,
  postal_code: card.postalCode || null,
  city: card.city || null,
  country: card.country || null,
  phone: card.phone || null,
  additional_phone: card.additionalPhone || null,
  email: card.email || null,
  insurance: card.insurance || null,
  additional_insurance: card.additionalInsurance || null,
});

export const comparePatients = (one: PatientFields, other: PatientFields): SamePerson =>
  compareCards(personOfPatient(one), personOfPatient(other));

/**
 * Whether a caller takes the name of somebody else's card because the user `isSure` that they are one person. If that was a
 * mistake, the link is corrected later: the card needs a patient of its own for its next visits, which would go along.
 */
export const isRenamedByLink = (caller: TempPatient, cardId: number, card: PatientFields, isSure: boolean) =>
  isSure &&
  [null, cardId].includes(caller.external_patient_id) &&
  comparePatients(caller, card) === 'different';

const personOfPatient = (patient: PatientFields): Person => ({
  name: patient.name,
  surname: patient.surname,
  maidenName: patient.maiden_name,
  matricule: patient.matricule?.replace(/\D/g, ''),
  birthDate: patient.birth_date,
});

/**
 * What an edit of his card changes for a patient. A field that was emptied there is cleared here only if it still says
 * the same. Without the card as it was, he only gets what he lacks.
 */
export function fieldsOfEdit(
  patient: PatientFields,
  card: PatientFields,
  formerly: PatientFields | undefined,
): PatientFields {
  const [now, before, his] = [card, formerly ?? card, patient].map(personOfPatient) as [
    Person,
    Person,
    Person,
  ];
  if (compareChangedCard(now, before, his) === 'different') return {};
  if (!formerly) return missingFields(patient, card);
  const taken = units.filter(
    (unit) =>
      unit.some((field) => (card[field] ?? null) !== (formerly[field] ?? null)) &&
      (isFilled(card, unit) || unit.every((field) => saysTheSame(field, patient, formerly))),
  );
  return changesTo(patient, pick(card, taken.flat()));
}

/**
 * What a patient takes from the card that he is linked to, or booked from: who he is, and what he lacks. Nothing from
 * somebody else's card, unless the user `isSure` that they are one person.
 */
export function fieldsOfLink(patient: PatientFields, card: PatientFields, isSure = false): PatientFields {
  if (!isSure && comparePatients(patient, card) === 'different') return {};
  const known = identity.filter((field) => isSure || card[field]);
  return changesTo(patient, { ...missingFields(patient, card), ...pick(card, known) });
}

/** The same for a link that moves from a former card, or is removed: what only that card can have told goes too. */
export function fieldsOfMovedLink(
  patient: PatientFields,
  { former, card, isSure = false }: { former?: PatientFields; card?: PatientFields; isSure?: boolean },
): PatientFields {
  if (!former || comparePatients(patient, former) === 'different')
    return card ? fieldsOfLink(patient, card, isSure) : {};
  const cleared = without(
    patient,
    told.filter((field) => saysTheSame(field, patient, former)),
  );
  const isHis = card && (isSure || comparePatients({ ...patient, ...cleared }, card) !== 'different');
  if (!card || comparePatients(former, card) !== 'same')
    Object.assign(cleared, without(patient, contactsOf(patient, former, isHis ? card : undefined)));
  return changesTo(patient, {
    ...cleared,
    ...(card && fieldsOfLink({ ...patient, ...cleared }, card, isSure)),
  });
}

const told: Field[] = ['matricule', 'birth_date', 'insurance', 'additional_insurance'];

/**
 * The ways to reach a patient that are those of his former card. Mostly the caller gave the telephone himself, so one
 * goes only if there is another.
 */
function contactsOf(patient: PatientFields, former: PatientFields, card: PatientFields | undefined): Field[] {
  const isFormers = (unit: readonly Field[]) =>
    isFilled(patient, unit) && unit.every((field) => saysTheSame(field, patient, former));
  const keepsOwn = patient.phone && !isFormers(['phone']);
  const phones: Field[] = card?.phone ? ['phone', 'additional_phone'] : keepsOwn ? ['additional_phone'] : [];
  return [address, ...[...phones, 'email' as const].map((field) => [field])].filter(isFormers).flat();
}

const without = (patient: PatientFields, fields: readonly Field[]): PatientFields =>
  Object.fromEntries(fields.flatMap((field) => (patient[field] ? [[field, null]] : [])));

const missingFields = (patient: PatientFields, card: PatientFields): PatientFields =>
  pick(card, units.filter((unit) => isFilled(card, unit) && !isFilled(patient, unit)).flat());

const changesTo = (patient: PatientFields, fields: PatientFields): PatientFields =>
  Object.fromEntries(
    Object.entries(fields).filter(([field, value]) => (value ?? null) !== (patient[field as Field] ?? null)),
  );

const pick = (card: PatientFields, fields: readonly Field[]): PatientFields =>
  Object.fromEntries(fields.map((field) => [field, card[field] ?? null]));

/** A country alone is no address. */
const isFilled = (patient: PatientFields, unit: readonly Field[]): boolean =>
  unit.some((field) => field !== 'country' && patient[field]);

/** People write one number, or one day, in several ways. */
function saysTheSame(field: Field, one: PatientFields, other: PatientFields): boolean {
  const [text, otherText] = [one, other].map((patient) => {
    const value = patient[field] ?? '';
    if (field === 'phone' || field === 'additional_phone') return phoneKeysOf(value).join();
    if (field === 'matricule') return value.replace(/\D/g, '');
    return field === 'birth_date' ? value.slice(0, 10) : value.trim();
  });
  return text === otherText;
}
