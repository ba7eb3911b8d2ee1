import { type Database, type DoctorData, sql } from '../../core/database.ts';
import { announce } from '../../core/events.ts';
import { refuse } from '../../core/refusal.ts';
import { type PatientRow, readCard, setPatientRemoteTempId } from '../../patients/patients.ts';
import {
  comparePatients,
  fieldsOfEdit,
  fieldsOfLink,
  fieldsOfMovedLink,
  fieldsOfRow,
  isRenamedByLink,
  type PatientFields,
  type TempPatient,
} from '../card-fields.ts';
import { tempPatientColumns } from '../inputs.ts';
import { announceEntries } from './entries.ts';
import { insertCalendarRow, updateCalendarRow } from './rows.ts';

type Field = keyof typeof tempPatientColumns;

const TABLE = 'calendar_temp_patients';
const TEMP_PATIENT_FIELDS = Object.keys(tempPatientColumns) as Field[];
const contactFields: Field[] = [
  ...(['phone', 'additional_phone', 'email', 'language'] as const),
  ...(['street', 'house_number', 'city', 'postal_code', 'country'] as const),
];

export const findTempPatient = (db: Database, id: number) =>
  db.get<TempPatient>`SELECT * FROM calendar_temp_patients WHERE id = ${id}`;

export const getTempPatient = (db: Database, id: number): TempPatient =>
  findTempPatient(db, id) ?? refuse('agenda_patient_missing');

export const listTempPatientsOfCard = (db: Database, cardId: number) =>
  db.all<TempPatient>`SELECT * FROM calendar_temp_patients WHERE external_patient_id = ${cardId} ORDER BY id DESC`;

export function createTempPatient(
  { db, doctor }: DoctorData,
  fields: PatientFields,
  cardId: number | null,
): number {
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

/**
 * Links a patient of the agenda to a card. Pass null to remove the link. With `isSure`, the user has said that the card
 * is his, whatever his name was so far.
 */
export function linkTempPatient(here: DoctorData, id: number, cardId: number | null, isSure = false): void {
  const { db } = here;
  db.transaction(() => {
    const card = cardId ? requireCard(db, cardId) : undefined;
    const patient = getTempPatient(db, id);
    const isRenamed = !!card && isRenamedByLink(patient, card.id, fieldsOfRow(card), isSure);
    if (isRenamed) createTempPatientFromLocal(here, card.id);
    const { external_patient_id: formerId } = patient;
    const former = formerId && formerId !== cardId ? readCard(db, formerId) : undefined;
    const fields = fieldsOfMovedLink(patient, {
      former: former && fieldsOfRow(former),
      card: card && fieldsOfRow(card),
      isSure,
    });
    updateTempPatient(here, id, { ...fields, external_patient_id: cardId });
    setPatientRemoteTempId(db, isRenamed ? null : cardId, id);
  });
}

/** Returns the card's patient in the agenda, after creating him or bringing him up to date. */
export function createTempPatientFromLocal(here: DoctorData, cardId: number): number {
  const { db } = here;
  return db.transaction(() => {
    const card = requireCard(db, cardId);
    const fields = fieldsOfRow(card);
    // A child who was linked to her mother's card by mistake would get her mother's name.
    const own = listTempPatientsOfCard(db, cardId).filter(
      (patient) => comparePatients(patient, fields) !== 'different',
    );
    const known = own.find(({ id }) => id === card.remote_temp_id) ?? own[0];
    if (known) updateTempPatient(here, known.id, fieldsOfLink(known, fields));
    const id = known?.id ?? createTempPatient(here, fields, cardId);
    setPatientRemoteTempId(db, cardId, id);
    return id;
  });
}

/** Copies what changed in a card to its patients in the agenda, so that the secretary never dials an old number. */
export function followCard(here: DoctorData, cardId: number, formerly?: PatientRow): void {
  const card = readCard(here.db, cardId);
  if (!card || card.deleted_at) return;
  const [now, before] = [fieldsOfRow(card), formerly && fieldsOfRow(formerly)];
  for (const patient of listTempPatientsOfCard(here.db, cardId))
    updateTempPatient(here, patient.id, fieldsOfEdit(patient, now, before));
}

export function followMerge(here: DoctorData, survivorId: number, goneId: number): void {
  const survivor = fieldsOfRow(requireCard(here.db, survivorId));
  for (const patient of listTempPatientsOfCard(here.db, goneId))
    updateTempPatient(here, patient.id, {
      ...fieldsOfLink(patient, survivor),
      external_patient_id: survivorId,
    });
}

export function requireCard(db: Database, id: number): PatientRow {
  const card = readCard(db, id) ?? refuse('patient_missing');
  return card.deleted_at ? refuse('patient_removed') : card;
}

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
