import type { Database, DoctorData } from '../../core/database.ts';
import { markNoticesOfFiles } from '../../files/files.ts';
import { findSupersededResults } from '../../record/record.ts';
import type { TaskRow } from './rows.ts';

/**
 * The documents of a task, without their twins. A lab exam that arrived several times has several: the further ones
 * are in `task_roots`, and count as long as they belong to the task's patient.
 */
export function listTaskRootFiles(
  db: Database,
  task: Pick<TaskRow, 'id' | 'file_id' | 'patient_id'>,
): number[] {
  if (!task.file_id) return [];
  const own =
    db.value<number>`SELECT coalesce(parent_id, id) FROM files WHERE id = ${task.file_id}` ?? task.file_id;
  const further = db.all<{ id: number }>`SELECT files.id FROM task_roots JOIN files ON files.id = file_id
    WHERE task_id = ${task.id} AND parent_id IS NULL AND patient_id IS ${task.patient_id} ORDER BY files.id`;
  return [...new Set([own, ...further.map(({ id }) => id)])];
}

/** Of these documents, those that the record shows. One that a later result repeats may stay there for its note. */
export function listShownDocuments(
  db: Database,
  task: Parameters<typeof listTaskRootFiles>[1],
): { id: number; isSuperseded: boolean }[] {
  const [own, ...further] = listTaskRootFiles(db, task);
  if (!own) return [];
  const superseded = findSupersededResults(db, [own, ...further]);
  return [own, ...further.filter((id) => superseded.get(id) !== 'hidden')].map((id) => ({
    id,
    isSuperseded: id !== own && superseded.has(id),
  }));
}

/** The live tasks of a document. */
export const listTasksOfFileRoot = (db: Database, rootId: number): TaskRow[] =>
  db.all`SELECT * FROM tasks WHERE deleted_at IS NULL AND id IN (
      SELECT tasks.id FROM tasks JOIN files ON files.id = tasks.file_id
        WHERE files.id = ${rootId} OR files.parent_id = ${rootId}
      UNION SELECT task_id FROM task_roots JOIN files ON files.id = task_roots.file_id
        JOIN tasks ON tasks.id = task_id AND tasks.patient_id IS files.patient_id
        WHERE task_roots.file_id = ${rootId})
    ORDER BY id`;

/** A task is done once its documents are read, and they are read once it is done. */
export function markTaskFiles(data: DoctorData, task: TaskRow, isRead: boolean): void {
  if (task.file_id) markNoticesOfFiles(data, listTaskRootFiles(data.db, task), isRead);
}
