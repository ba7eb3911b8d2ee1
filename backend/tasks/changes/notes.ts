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
    consultation_text: id === null ? null : textOf(changes, id),
  });
}

/**
 * Removes the task's note from the record. One that somebody has written into since stays there, and only the task
 * forgets it.
 */
export function takeBackNote(changes: TaskChanges, task: TaskRow): TaskRow {
  if (task.consultation_id === null) return task;
  if (isNoteUnchanged(changes, task)) deleteConsultationData(changes.data, task.consultation_id);
  return changes.update(task, { consultation_id: null, consultation_text: null });
}

/** A note from before its text was kept is compared with nothing, and stays. */
export const isNoteUnchanged = (changes: TaskChanges, task: TaskRow): boolean =>
  task.consultation_id !== null && textOf(changes, task.consultation_id) === task.consultation_text;

const textOf = ({ db }: TaskChanges, id: number): string | null =>
  db.value<string | null>`SELECT data FROM consultation_data WHERE id = ${id} AND deleted_at IS NULL` ?? null;
