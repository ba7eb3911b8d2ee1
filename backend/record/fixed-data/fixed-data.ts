import {
  type FixedDataConflict,
  type FixedDataHistoryEntry,
  type FixedDataRow,
  type FixedDataSaveItem,
  type FixedDataSaveResult,
  type FixedDataType,
  fixedTextsEquivalent,
} from '#shared/records/fixed-data.ts';
import { type Database, type DoctorData, insert, sql } from '../../core/database.ts';
import { announce } from '../../core/events.ts';
import { refuse } from '../../core/refusal.ts';
import { requirePatient } from '../patient-store.ts';

/* These functions work on the card that they are given. Callers find the patient's home first. */

export const listFixedData = (db: Database, patientIds: readonly number[]): FixedDataRow[] =>
  db.all`SELECT field.id, patient_id, text, type.id AS fixed_data_type_id, type.name AS fixed_data_type_name
    FROM fixed_data AS field LEFT JOIN fixed_data_types AS type ON type.id = field.fixed_data_type_id
    WHERE patient_id IN ${sql.list(patientIds)} ORDER BY type.position, field.id`;

/** Newest first. */
export const listFixedDataHistory = (db: Database, patientId: number): FixedDataHistoryEntry[] =>
  db.all`SELECT entry.id, fixed_data_id, entry.text, changed_at, fixed_data_type_id
    FROM fixed_data AS field JOIN fixed_data_history AS entry ON entry.fixed_data_id = field.id
    WHERE patient_id = ${patientId} ORDER BY changed_at DESC, entry.id DESC`;

export const listTypesWithHistory = (db: Database, patientId: number): number[] =>
  db.all<{ id: number }>`SELECT DISTINCT fixed_data_type_id AS id FROM fixed_data AS field
    WHERE patient_id = ${patientId} AND EXISTS (SELECT 1 FROM fixed_data_history WHERE fixed_data_id = field.id)`.map(
    ({ id }) => id,
  );

/**
 * Saves each item unless somebody else changed its field since the item's base. Those come back as conflicts. The
 * history dates the replaced texts `at` a moment from earlier, or now.
 */
export function saveFixedDataWithConflicts(
  here: DoctorData,
  patientId: number,
  items: readonly FixedDataSaveItem[],
  at?: string,
): FixedDataSaveResult {
  const { db } = here;
  const conflicts: FixedDataConflict[] = [];
  db.transaction(() => {
    requirePatient(db, patientId);
    for (const { fixed_data_type_id, text: typed, base_text: base } of items) {
      const text = typed?.trim() ? typed : null;
      const field = readField(db, patientId, fixed_data_type_id);
      const stored = field?.text ?? null;
      if (base === undefined || [base, text].some((known) => fixedTextsEquivalent(stored, known))) {
        writeField(here, patientId, fixed_data_type_id, text, at);
        continue;
      }
      const changedAt = db.value<string>`SELECT changed_at FROM fixed_data_history
        WHERE fixed_data_id = ${field?.id} ORDER BY id DESC LIMIT 1`;
      conflicts.push({ fixed_data_type_id, text: stored, changed_at: changedAt ?? null });
    }
  });
  return { success: true, conflicts };
}

/** Makes a former text the current one. With `ofPatient`, the entry must belong to that card. */
export function restoreFixedDataVersion(here: DoctorData, historyId: number, ofPatient?: number) {
  return here.db.transaction(() => {
    const entry = here.db.get<{ restoredText: string | null; fixedDataTypeId: number; patientId: number }>`
      SELECT entry.text AS restoredText, fixed_data_type_id AS fixedDataTypeId, patient_id AS patientId
      FROM fixed_data_history AS entry JOIN fixed_data AS field ON field.id = fixed_data_id
      WHERE entry.id = ${historyId} AND patient_id = coalesce(${ofPatient}, patient_id)`;
    if (!entry) refuse('History entry not found');
    writeField(here, entry.patientId, entry.fixedDataTypeId, entry.restoredText);
    return { success: true as const, ...entry };
  });
}

/** Before two cards merge: where both have a field, the second text follows the first, and the histories join. */
export function joinFixedData(here: DoctorData, keptId: number, goneId: number): void {
  const { db } = here;
  const fields = db.all<{ id: number; typeId: number; text: string | null }>`
    SELECT id, fixed_data_type_id AS typeId, text FROM fixed_data WHERE patient_id = ${goneId}`;
  for (const { id, typeId, text } of fields) {
    const kept = readField(db, keptId, typeId);
    if (!kept) continue;
    db.run`UPDATE fixed_data_history SET fixed_data_id = ${kept.id} WHERE fixed_data_id = ${id}`;
    db.run`DELETE FROM fixed_data WHERE id = ${id}`;
    if (text?.trim() && !fixedTextsEquivalent(kept.text, text))
      writeField(here, keptId, typeId, [kept.text, text].filter(Boolean).join('\n'));
  }
}

/** Adds what the field held earlier in another database. An entry that it has isn't added again. */
export function addFieldHistory(
  { db, doctor }: DoctorData,
  patientId: number,
  typeId: number,
  history: readonly Pick<FixedDataHistoryEntry, 'text' | 'changed_at'>[],
): void {
  const fieldId = readField(db, patientId, typeId)!.id;
  for (const { text, changed_at } of history) {
    db.run`INSERT INTO fixed_data_history (fixed_data_id, text, changed_at) SELECT ${fieldId}, ${text}, ${changed_at}
      WHERE NOT EXISTS (SELECT 1 FROM fixed_data_history
        WHERE fixed_data_id = ${fieldId} AND text IS ${text} AND changed_at IS ${changed_at})`;
  }
  announce('fixedData', doctor, { patientId });
}

/** Gives a field the text that it had in a later state of this database, with the history of that one. */
export function replaceField(
  here: DoctorData,
  patientId: number,
  later: { typeId: number; text: string | null; history: Parameters<typeof addFieldHistory>[3] },
): void {
  const { typeId, text, history } = later;
  here.db.transaction(() => {
    const field = readField(here.db, patientId, typeId);
    if (field) here.db.run`UPDATE fixed_data SET text = ${text} WHERE id = ${field.id}`;
    else writeField(here, patientId, typeId, text);
    addFieldHistory(here, patientId, typeId, history);
  });
}

/** Only for a text that stands in another database by now. */
export function removeField({ db, doctor }: DoctorData, fieldId: number): void {
  db.run`DELETE FROM fixed_data_history WHERE fixed_data_id = ${fieldId}`;
  const patientId = db.value<number>`DELETE FROM fixed_data WHERE id = ${fieldId} RETURNING patient_id`;
  if (patientId !== undefined) announce('fixedData', doctor, { patientId });
}

const readField = (db: Database, patientId: number, typeId: number) =>
  db.get<{ id: number; text: string | null }>`SELECT id, text FROM fixed_data
    WHERE patient_id = ${patientId} AND fixed_data_type_id = ${typeId}`;

/** Sets a field's text and keeps the replaced one in its history. */
function writeField(
  { db, doctor }: DoctorData,
  patientId: number,
  typeId: number,
  text: string | null,
  at?: string,
): void {
  const field = readField(db, patientId, typeId);
  const fieldId =
    field?.id ??
    db.run`INSERT INTO fixed_data (patient_id, fixed_data_type_id, text) VALUES (${patientId}, ${typeId}, ${text})`
      .id;
  if (field && field.text !== text) {
    addToHistory(db, fieldId, field.text, at);
    db.run`UPDATE fixed_data SET text = ${text} WHERE id = ${fieldId}`;
  }
  // A draft that was neither saved nor kept goes to the history, so it isn't lost.
  const draft = db.value<string | null>`DELETE FROM auto_savings
    WHERE patient_id = ${patientId} AND fixed_data_type_id = ${typeId} RETURNING text`;
  if (draft?.trim() && ![field?.text, text].some((known) => fixedTextsEquivalent(draft, known)))
    addToHistory(db, fieldId, draft);
  if (field?.text !== text) announce('fixedData', doctor, { patientId });
}

function addToHistory(db: Database, fieldId: number, text: string | null, at?: string): void {
  insert(db, 'fixed_data_history', { fixed_data_id: fieldId, text, changed_at: at });
}

export const getFixedDataTypes = (db: Database): FixedDataType[] =>
  db.all`SELECT id, name, position, is_active FROM fixed_data_types ORDER BY position, id`;

/** Renames, orders and switches types. One without an id is added; none is ever deleted. */
export function updateFixedDataTypes(
  { db, doctor }: DoctorData,
  types: readonly { id?: number; name: string; position: number | null; is_active: boolean | null }[],
): void {
  db.transaction(() => {
    for (const { id, name, position, is_active } of types) {
      db.run`INSERT INTO fixed_data_types (id, name, position, is_active)
        VALUES (${id}, ${name}, ${position}, ${is_active ?? true})
        ON CONFLICT (id) DO UPDATE SET name = excluded.name, position = excluded.position,
          is_active = excluded.is_active`;
    }
    announce('recordTypes', doctor);
  });
}
