import type { Database, DoctorData } from '../../core/database.ts';
import { insertConsultationData } from './consultations.ts';

/** The kind of consultation text that takes the notes of tasks, as long as the doctor uses it. */
export const NOTES_CONSULTATION_TYPE = 9;

interface NotedTask {
  patient_id: number;
  file_id: number | null;
  description: string | null;
}

/** Writes a task's note into the record of its patient. Returns the consultation's id, or null if the note is blank. */
export function writeTaskConsultation(here: DoctorData, task: NotedTask, text: string): number | null {
  const data = { [consultationTypeOf(here.db)]: consultationTextOf(here.db, task, text) };
  return insertConsultationData(here, task.patient_id, { data });
}

export function consultationTypeOf(db: Database): number {
  const types = db.all<{ id: number; is_main: number | null }>`SELECT id, is_main FROM consultation_data_types
    WHERE is_active = 1 AND is_health_parameters IS NOT 1 ORDER BY position, id`;
  const notes = types.find(({ id }) => id === NOTES_CONSULTATION_TYPE);
  const type = notes ?? types.find(({ is_main }) => is_main === 1) ?? types[0];
  return type?.id ?? NOTES_CONSULTATION_TYPE;
}

/** The note, and under it what the document says, or the task itself when it has none. */
export function consultationTextOf(db: Database, task: NotedTask, text: string): string {
  const description = task.file_id
    ? db.value<string | null>`SELECT description FROM files WHERE id = ${task.file_id}`
    : task.description;
  return [text.trim(), description?.trim()].filter(Boolean).join('\n');
}

export const consultationExists = (db: Database, id: number): boolean =>
  db.value`SELECT 1 FROM consultation_data WHERE id = ${id} AND deleted_at IS NULL` === 1;
