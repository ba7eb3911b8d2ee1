import { shownIdentity } from '#shared/patients/card.ts';
import { compareCards, type Person, type SamePerson } from '#shared/patients/same-person.ts';
import { type Database, type DoctorData, sql } from '../../core/database.ts';
import { announce } from '../../core/events.ts';
import { refuse } from '../../core/refusal.ts';
import {
  cardOf,
  type PatientCard,
  type PatientRow,
  readCard,
  setPatientRemoteTempId,
} from '../../patients/patients.ts';
import { tempPatientColumns } from '../inputs.ts';
import { announceEntries } from './entries.ts';
import { insertCalendarRow, updateCalendarRow } from './rows.ts';

type Field = keyof typeof tempPatientColumns;
type Fields = Partial<Record<Field, string | null>>;

/** Somebody whom the agenda knows. `external_patient_id` is his card, if he has one. */
export type TempPatient = Record<Field, string | null> & { id: number; external_patient_id: number | null };

const TABLE = 'calendar_temp_patients';
const TEMP_PATIENT_FIELDS = Object.keys(tempPatientColumns) as Field[];
const homeFields: Field[] = ['street', 'house_number', 'city', 'postal_code', 'country'];
const contactFields: Field[] = ['phone', 'additional_phone', 'email', 'language', ...homeFields];

export const findTempPatient = (db: Database, id: number) =>
  db.get<TempPatient>`SELECT * FROM calendar_temp_patients WHERE id = ${id}`;

export const getTempPatient = (db: Database, id: number): TempPatient =>
  findTempPatient(db, id) ?? refuse('agenda_patient_missing');

export const listTempPatientsOfCard = (db: Database, cardId: number) =>
  db.all<TempPatient>`SELECT * FROM calendar_temp_patients WHERE external_patient_id = ${cardId} ORDER BY id DESC`;

export function createTempPatient({ db, doctor }: DoctorData, fields: Fields, cardId: number | null): number {
  const id = insertCalendarRow(db, TABLE, { ...fields, external_patient_id: cardId });
  announce('agendaPatients', doctor);
  return id;
}

/** Writes the fields that are given; null clears one. */
export function updateTempPatient(
  here: DoctorData,
  id: number,
  changes: Partial<Omit<TempPatient, 'id'>>,
): void {
  const stored = getTempPatient(here.db, id);
  const keys = Object.keys(changes) as (keyof typeof changes)[];
  if (keys.every((key) => changes[key] === undefined || changes[key] === stored[key])) return;
  updateCalendarRow(here.db, TABLE, id, changes);
  announce('agendaPatients', here.doctor);
  announceEntries(here, sql`patient_temp_id = ${id}`);
}

/** Links a patient of the agenda to a card. Pass null to remove the link. */
export function linkTempPatient(here: DoctorData, id: number, cardId: number | null): void {
  here.db.transaction(() => {
    if (cardId) requireCard(here.db, cardId);
    updateTempPatient(here, id, { external_patient_id: cardId });
    setPatientRemoteTempId(here.db, cardId, id);
  });
}

/** Returns the card's patient in the agenda, after creating him or bringing him up to date. */
export function createTempPatientFromLocal(here: DoctorData, cardId: number): number {
  const { db } = here;
  return db.transaction(() => {
    const card = requireCard(db, cardId);
    const linked = listTempPatientsOfCard(db, cardId);
    const known = linked.find(({ id }) => id === card.remote_temp_id) ?? linked[0];
    if (known) updateTempPatient(here, known.id, fieldsOfRow(card));
    const id = known?.id ?? createTempPatient(here, fieldsOfRow(card), cardId);
    setPatientRemoteTempId(db, cardId, id);
    return id;
  });
}

/** Copies a changed card to its patients in the agenda, so that the secretary never dials an old number. */
export function followCard(here: DoctorData, cardId: number): void {
  const card = readCard(here.db, cardId);
  if (!card || card.deleted_at) return;
  for (const { id } of listTempPatientsOfCard(here.db, cardId))
    updateTempPatient(here, id, fieldsOfRow(card));
}

export function followMerge(here: DoctorData, survivorId: number, goneId: number): void {
  for (const { id } of listTempPatientsOfCard(here.db, goneId))
    updateTempPatient(here, id, { external_patient_id: survivorId });
}

export function requireCard(db: Database, id: number): PatientRow {
  const card = readCard(db, id) ?? refuse('patient_missing');
  return card.deleted_at ? refuse('patient_removed') : card;
}

/**
 * What a card holds. What it leaves empty stays in the agenda: the caller's number may stand nowhere else. Only an
 * address is taken as a whole, or a new street would get the old house number.
 */
export function fieldsOfRow(card: PatientRow): Fields {
  const { birth_date: birthDate, sex } = shownIdentity(card);
  const fields = fieldsOfCard({ ...cardOf(card), matricule: String(card.matricule), birthDate, sex });
  const isHome = (name: string) => homeFields.includes(name as Field);
  const hasHome = Boolean(fields.street || fields.city);
  return Object.fromEntries(
    Object.entries(fields).filter(([name, value]) => value || (hasHome && isHome(name))),
  );
}

export const fieldsOfCard = (card: PatientCard): Fields => ({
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

/**
 * Brings another doctor's patient into this agenda. One who is here already under his number is reused, but not a
 * relative of whom the number is.
 */
export function copyTempPatient(here: DoctorData, patient: TempPatient): number {
  const filled = (fields: Field[]) =>
    Object.fromEntries(fields.flatMap((field) => (patient[field] ? [[field, patient[field]]] : [])));
  const known = here.db.all<TempPatient>`SELECT * FROM calendar_temp_patients
    WHERE matricule = ${patient.matricule} AND external_patient_id IS NULL ORDER BY id DESC`.find(
    (each) => comparePatients(patient, each) === 'same',
  );
  if (!known) return createTempPatient(here, filled(TEMP_PATIENT_FIELDS), null);
  updateTempPatient(here, known.id, filled(contactFields));
  return known.id;
}

export const comparePatients = (one: TempPatient, other: TempPatient): SamePerson =>
  compareCards(personOfPatient(one), personOfPatient(other));

const personOfPatient = (patient: TempPatient): Person => ({
  name: patient.name,
  surname: patient.surname,
  maidenName: patient.maiden_name,
  matricule: patient.matricule?.replace(/\D/g, ''),
  birthDate: patient.birth_date,
});
