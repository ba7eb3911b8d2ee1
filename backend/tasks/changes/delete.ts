import { sql } from '../../core/database.ts';
import { removeFiles } from '../../files/files.ts';
import type { TaskChanges } from '../store/change-tasks.ts';
import { listTaskRootFiles, markTaskFiles } from '../store/documents.ts';
import { requireSettled } from '../store/moving.ts';
import type { TaskRow } from '../store/rows.ts';

/** Deletes a task. A document that is in no patient's record goes with it: nobody would find it any more. */
export function deleteTask(changes: TaskChanges, task: TaskRow): { deletedDocument: boolean } {
  const { db, data } = changes;
  requireSettled(data, task);
  const unfiled = (ids: readonly number[]) =>
    db.all<{ id: number }>`SELECT id FROM files WHERE id IN ${sql.list(ids)} AND patient_id IS NULL`.map(
      ({ id }) => id,
    );
  const documents = task.patient_id === null ? unfiled(listTaskRootFiles(db, task)) : [];
  const attached = db.all<{ id: number; file_id: number }>`
    SELECT id, file_id FROM task_attachments WHERE task_id = ${task.id}`;
  for (const { id } of attached) changes.detach(task, id);
  // The task goes first: done by its notices, it would come back if it repeats.
  changes.update(task, { deleted_at: changes.now });
  markTaskFiles(data, task, true);
  removeFiles(data, [...documents, ...unfiled(attached.map(({ file_id }) => file_id))]);
  return { deletedDocument: documents.length > 0 };
}
