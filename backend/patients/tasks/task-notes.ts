import { localDay } from '#shared/dates.ts';
import type { Database } from '../../core/database.ts';
import { runHooks } from '../../core/hooks.ts';

/** The kind of consultation text that takes the notes of tasks, as long as the doctor uses it. */
export const NOTES_CONSULTATION_TYPE = 9;

interface NotedTask {
  patient_id: number | null;
  file_id: number | null;
  description: string | null;
}

/** Writes a task's note into the record of its patient. Returns the consultation's id. */
export function writeTaskConsultation(db: Database, task: NotedTask, text: string): number {
  const data = JSON.stringify({ [consultationTypeOf(db)]: consultationTextOf(db, task, text) });
  const moment = `${localDay()} ${new Date().toTimeString().slice(0, 8)}`;
  return db.run`INSERT INTO consultation_data (patient_id, data, created_at, inserted_at)
    VALUES (${task.patient_id}, ${data}, ${moment}, datetime('now'))`.id;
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

export function removeTaskConsultation(db: Database, id: number): void {
  db.transaction(() => {
    const { changes } = db.run`UPDATE consultation_data SET deleted_at = datetime('now')
      WHERE id = ${id} AND deleted_at IS NULL`;
    if (changes) runHooks('consultation-removed', db, { consultationId: id });
  });
}
