import { type Draft, prescriptionDraftTypes } from '#shared/records/consultations.ts';
import { type Database, sql } from '../../core/database.ts';
import { requirePatient } from '../patient-store.ts';

/* Drafts are written while the user types, so they announce no change: no screen should refetch for them. */

export const draftKeys = ['consultation_data_type_id', 'prescription_type_id', 'fixed_data_type_id'] as const;
type DraftKey = (typeof draftKeys)[number];

export const listDrafts = (db: Database, patientIds: readonly number[]): Draft[] =>
  db.all`SELECT * FROM auto_savings WHERE patient_id IN ${sql.list(patientIds)} ORDER BY id`;

/** What an emptied field or composer sends. */
const emptyDrafts = ['', '\n', '[]', '[{"line1":"","tmp":true,"medicationId":null}]'];

/** Stores a draft, or deletes it if it is empty. A list is stored as JSON. */
export function writeDraft(
  db: Database,
  patientId: number,
  key: DraftKey,
  typeId: number,
  content: string | readonly unknown[] | null | undefined,
): void {
  const column = sql.named(key);
  const text = Array.isArray(content) ? JSON.stringify(content) : String(content ?? '');
  if (emptyDrafts.includes(text)) {
    db.run`DELETE FROM auto_savings WHERE patient_id = ${patientId} AND ${column} = ${typeId}`;
    return;
  }
  requirePatient(db, patientId);
  db.run`INSERT INTO auto_savings (patient_id, ${column}, text) VALUES (${patientId}, ${typeId}, ${text})
    ON CONFLICT (patient_id, ${column}) DO UPDATE SET text = excluded.text`;
}

interface DraftBatch {
  consultationData?: Record<string, { text?: string | null; consultation_data_type_id?: number | null }>;
  medicationBlocks?: readonly unknown[];
  textLines?: readonly { line_text: string }[];
}

/** An empty list of medications or text lines leaves the stored draft as it is. */
export function writeDrafts(db: Database, patientId: number, batch: DraftBatch): void {
  const { consultationData = {}, medicationBlocks = [], textLines = [] } = batch;
  db.transaction(() => {
    for (const { consultation_data_type_id: typeId, text } of Object.values(consultationData)) {
      if (typeId) writeDraft(db, patientId, 'consultation_data_type_id', typeId, text);
    }
    if (medicationBlocks.length)
      writeDraft(db, patientId, 'prescription_type_id', prescriptionDraftTypes.medications, medicationBlocks);
    const text = textLines.map((line) => line.line_text).join('\n');
    if (textLines.length)
      writeDraft(db, patientId, 'prescription_type_id', prescriptionDraftTypes.text, text);
  });
}

export function resetDrafts(db: Database, patientId: number, key: DraftKey): void {
  db.run`DELETE FROM auto_savings WHERE patient_id = ${patientId} AND ${sql.named(key)} IS NOT NULL`;
}
