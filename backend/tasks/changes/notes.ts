import type { Database } from '../../core/database.ts';
import { refuse } from '../../core/refusal.ts';
import { consultationExists, deleteConsultationData, writeTaskConsultation } from '../../record/record.ts';
import type { TaskChanges } from '../store/change-tasks.ts';
import { type TaskRow, taskTitle } from '../store/rows.ts';

/** Writes the task as a note into its patient's record, once. */
export function writeNote(changes: TaskChanges, task: TaskRow): TaskRow {
  const { db, data } = changes;
  if (task.patient_id === null) refuse('task_without_patient');
  if (task.consultation_id !== null && consultationExists(db, task.consultation_id)) return task;
  const id = writeTaskConsultation(data, { ...task, patient_id: task.patient_id }, taskTitle(db, task));
  return changes.update(task, {
    consultation_id: id,
    consultation_text: id === null ? null : textOf(db, id),
  });
}

/**
 * Removes the task's note from the record. One that somebody has written into since stays there, and only the task
 * forgets it.
 */
export function takeBackNote(changes: TaskChanges, task: TaskRow): TaskRow {
  if (task.consultation_id === null) return task;
  if (!isNoteEdited(changes.db, task)) deleteConsultationData(changes.data, task.consultation_id);
  return changes.update(task, { consultation_id: null, consultation_text: null });
}

/**
 * Whether somebody has written into the task's note, which then stays in the record when the task leaves its patient. A
 * note from before its text was kept is compared with nothing, and stays too.
 */
export const isNoteEdited = (
  db: Database,
  { consultation_id: id, consultation_text: text }: TaskRow,
): boolean => id !== null && consultationExists(db, id) && textOf(db, id) !== text;

const textOf = (db: Database, id: number): string | null =>
  db.value<string | null>`SELECT data FROM consultation_data WHERE id = ${id} AND deleted_at IS NULL` ?? null;
