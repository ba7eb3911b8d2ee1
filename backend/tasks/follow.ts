import { nobody } from '#shared/tasks/task.ts';
import { type DoctorData, type Sql, sql } from '../core/database.ts';
import { enqueue } from '../db/outbox.ts';
import { getFileData } from '../files/files.ts';
import { repeatArrival } from './arrivals/arrivals.ts';
import { moveTaskToPatient } from './changes/patient.ts';
import { changeTasks } from './store/change-tasks.ts';
import { listTasksOfFileRoot } from './store/documents.ts';
import { requireSettled } from './store/moving.ts';
import type { TaskRow } from './store/rows.ts';

/* How tasks follow what happens to their patients, documents and notes elsewhere. */

export const touchTasksOfPatient = (data: DoctorData, patientId: number): void =>
  touchTasks(data, sql`patient_id = ${patientId}`);

export function touchTasksOfFiles(data: DoctorData, fileIds: readonly number[]): void {
  const roots = data.db.all<{ id: number }>`
    SELECT coalesce(parent_id, id) AS id FROM files WHERE id IN ${sql.list(fileIds)}`;
  touchTasks(data, sql`file_id IN ${sql.list([...fileIds, ...roots.map(({ id }) => id)])}`);
}

export const touchTasksOfConsultation = (data: DoctorData, consultationId: number): void =>
  touchTasks(data, sql`consultation_id = ${consultationId}`);

/** Merged cards: the tasks go over to the one that stays. */
export function joinTasksOfPatients(data: DoctorData, survivorId: number, goneId: number): void {
  const tasks = data.db.all<TaskRow>`SELECT * FROM tasks WHERE patient_id = ${goneId}`;
  if (!tasks.length) return;
  changeTasks(data, nobody, (changes) => {
    for (const task of tasks) changes.update(task, { patient_id: survivorId });
  });
}

/** The task of a document that was filed under another patient goes there too, with the exam's other deliveries. */
export function followDocument(data: DoctorData, fileId: number): void {
  const { db } = data;
  const file = getFileData(db, fileId);
  if (!file) return;
  // An older delivery that was filed elsewhere by itself leaves its exam, and gets a task of its own.
  const hasLeft =
    db.run`DELETE FROM task_roots WHERE file_id = ${file.id} AND task_id IN (SELECT id FROM tasks
    WHERE file_id IS NOT ${file.id} AND patient_id IS NOT ${file.patient_id})`.changes;
  if (hasLeft) enqueue(data, repeatArrival, `task-arrival ${file.id}`, { fileId: file.id });
  const tasks = listTasksOfFileRoot(db, file.parent_id ?? file.id);
  if (!tasks.length) return;
  for (const task of tasks) requireSettled(data, task);
  changeTasks(data, nobody, (changes) => {
    for (const task of tasks)
      if (task.file_id === file.id && task.patient_id !== file.patient_id)
        moveTaskToPatient(changes, task, file.patient_id);
      else changes.touch(task);
  });
}

function touchTasks(data: DoctorData, which: Sql): void {
  const tasks = data.db.all<TaskRow>`SELECT * FROM tasks WHERE deleted_at IS NULL AND ${which}`;
  if (!tasks.length) return;
  changeTasks(data, nobody, (changes) => {
    for (const task of tasks) changes.touch(task);
  });
}
