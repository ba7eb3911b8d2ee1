import { nobody } from '#shared/tasks/task.ts';
import { type DoctorData, type Sql, sql } from '../core/database.ts';
import { enqueue } from '../db/outbox.ts';
import { type FileRow, getFileData } from '../files/files.ts';
import { receiveSoon, repeatArrival } from './arrivals/arrivals.ts';
import { assignAnew } from './arrivals/result-task.ts';
import { moveTaskToPatient } from './changes/patient.ts';
import { replaceRecipient } from './settings/routing.ts';
import { changeTasks } from './store/change-tasks.ts';
import { listTaskRootFiles, listTasksOfFileRoot } from './store/documents.ts';
import { requireSettled } from './store/moving.ts';
import { isOpenDocument, type TaskRow } from './store/rows.ts';

/* How tasks follow what happens to their people, patients, documents and notes elsewhere. */

/**
 * Somebody doesn't work with the doctor any more. His open results and scans go to whoever gets the new ones, as nobody
 * looks for them; his other tasks wait for anybody.
 */
export function followDeparture(data: DoctorData, person: string): void {
  replaceRecipient(data, person);
  const tasks = data.db.all<TaskRow>`SELECT * FROM tasks
    WHERE assignee_uuid = ${person} AND done_at IS NULL AND deleted_at IS NULL`;
  if (!tasks.length) return;
  changeTasks(data, nobody, (changes) => {
    for (const task of tasks)
      changes.update(
        task,
        isOpenDocument(task) ? assignAnew(data, task, nobody) : { assignee_uuid: null, assignee_name: null },
      );
  });
}

export const touchTasksOfPatient = (data: DoctorData, patientId: number): void =>
  touchTasks(data, sql`patient_id = ${patientId}`);

export const touchTasksOfFile = (data: DoctorData, fileId: number): void =>
  touchTasks(data, sql`file_id IN (${fileId}, (SELECT parent_id FROM files WHERE id = ${fileId}))`);

/**
 * Documents are about to be deleted. What remains of a laboratory's request decides anew what its task is about, and
 * what it warns of.
 */
export function followRemoval(data: DoctorData, files: readonly Pick<FileRow, 'id' | 'parent_id'>[]): void {
  const { db } = data;
  const removed = files.map(({ id }) => id);
  const roots = new Set(files.map(({ id, parent_id }) => parent_id ?? id));
  const tasks = [...roots].flatMap((id) => listTasksOfFileRoot(db, id));
  if (!tasks.length) return;
  changeTasks(data, nobody, (changes) => {
    for (const task of tasks) {
      const [remaining] = listTaskRootFiles(db, task).filter((id) => !removed.includes(id));
      if (remaining) repeatSoon(data, remaining);
      changes.update(task, { lab_summary: null });
    }
  });
  receiveSoon(data);
}

const repeatSoon = (data: DoctorData, fileId: number) =>
  enqueue(data, repeatArrival, `task-arrival ${fileId}`, { fileId });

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
  const left = db.get<{ fileId: number | null }>`DELETE FROM task_roots
    WHERE file_id = ${file.id} AND task_id IN (SELECT id FROM tasks
      WHERE file_id IS NOT ${file.id} AND patient_id IS NOT ${file.patient_id})
    RETURNING (SELECT file_id FROM tasks WHERE id = task_id) AS fileId`;
  if (left) {
    repeatSoon(data, file.id);
    if (left.fileId) repeatSoon(data, left.fileId);
  }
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
