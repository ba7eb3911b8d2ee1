import { z } from 'zod';
import { PARTIAL_RESULT_LABEL } from '#shared/tasks/default-settings.ts';
import type { TaskAuthor } from '#shared/tasks/task.ts';
import { reportError } from '../../core/calls/reports.ts';
import { afterCommit } from '../../core/data/after-commit.ts';
import { heldDoctors } from '../../core/data/installation.ts';
import type { OutboxTask } from '../../core/data/outbox-task.ts';
import { type DoctorData, sql } from '../../core/database.ts';
import { SerialQueue } from '../../core/processes/queue.ts';
import { Refusal } from '../../core/refusal.ts';
import { databaseOf } from '../../db/doctor-databases.ts';
import { enqueue } from '../../db/outbox.ts';
import { findTaskSettings, moveFile } from '../../files/files.ts';
import { patientOriginOfTask } from '../../patients/patients.ts';
import { forwardIfMoved } from '../moves/forward.ts';
import { settleOldJournal } from '../moves/old-journal.ts';
import { readRouting } from '../settings/routing.ts';
import { changeTasks, type TaskChanges } from '../store/change-tasks.ts';
import { placeOf, type TaskRow } from '../store/rows.ts';
import { pruneTombstones } from '../store/tombstones.ts';
import { type Exam, findTasksOfExam, partOf, readExam } from './exam.ts';
import { createResultTask, labelsOf, type Receiving, updateResultTask } from './result-task.ts';
import { fillLabSummaries, forgetUnreadable } from './summaries.ts';

const result: TaskAuthor = { kind: 'result', uuid: null, name: null };
/** How many notices one transaction takes, so that others get their turn. */
const BATCH = 25;

const runs = new SerialQueue();
const waiting = new Set<string>();

/** Turns the new notices of a doctor into tasks, once the transaction that made them has committed. */
export function receiveSoon(data: DoctorData): void {
  const { doctor, db } = data;
  afterCommit(() => {
    if (waiting.has(doctor)) return;
    waiting.add(doctor);
    void runs
      .run(doctor, () => {
        waiting.delete(doctor);
        return receiveArrivals({ doctor, db });
      })
      .catch((error) => reportError(error, 'task-arrivals', doctor));
  }, `task-arrivals ${doctor}`);
}

/** Catches up with what arrived while nobody took it. */
export function resumeArrivals(): void {
  for (const doctor of heldDoctors()) {
    try {
      const data = { doctor, db: databaseOf(doctor) };
      settleOldJournal(data);
      pruneTombstones(data.db);
      forgetUnreadable(data.db);
      receiveSoon(data);
    } catch {
      // Whoever opens the database learns why it can't be opened.
    }
  }
}

/**
 * Takes every notice since the last one that the board knows, in their order. Nothing happens while the board is off:
 * what has arrived until then is taken when it is switched on.
 */
export async function receiveArrivals(data: DoctorData): Promise<void> {
  const { db } = data;
  for (;;) {
    const settings = findTaskSettings(data);
    if (!settings?.enabled) return;
    const notices = db.all<{ id: number; fileId: number }>`
      SELECT notice.id, file_id AS fileId FROM notifications AS notice
      WHERE notice.id > (SELECT results_notification_id FROM tasks_state)
      ORDER BY notice.id LIMIT ${BATCH}`;
    if (!notices.length) break;
    const receiving: Receiving = { settings, routing: readRouting(db) };
    db.transaction(() => {
      for (const { fileId } of notices) receiveOrRepeat(data, fileId, receiving);
      db.run`UPDATE tasks_state SET results_notification_id = ${notices.at(-1)!.id}`;
    });
    await new Promise(setImmediate);
  }
  await fillLabSummaries(data);
}

/**
 * A result that fails holds no other back. It is repeated by itself, and shown when it is stuck. One whose task is on its
 * way to a colleague follows it that way.
 */
function receiveOrRepeat(data: DoctorData, fileId: number, receiving: Receiving): void {
  try {
    data.db.transaction(() => receive(data, fileId, receiving));
  } catch (error) {
    if (!(error instanceof Refusal)) reportError(error, 'task-arrivals', data.doctor);
    enqueue(data, repeatArrival, `task-arrival ${fileId}`, { fileId });
  }
}

export const repeatArrival: OutboxTask<{ fileId: number }> = {
  kind: 'task-arrival',
  entry: z.object({ fileId: z.number() }),
  run({ fileId }, data) {
    const settings = findTaskSettings(data);
    if (!settings) return;
    receive(data, fileId, { settings, routing: readRouting(data.db) });
    // Its values are still to be read.
    receiveSoon(data);
  },
};

function receive(data: DoctorData, fileId: number, receiving: Receiving): void {
  const arrived = readExam(data.db, fileId);
  if (!arrived) return;
  const exam = fileWithChosenPatient(data, arrived) ? readExam(data.db, fileId)! : arrived;
  changeTasks(data, result, (changes) => {
    const [task, ...others] = findTasksOfExam(data.db, exam);
    if (!task) {
      const added = createResultTask(changes, exam, receiving);
      return forwardIfMoved(changes.data, added.uuid, exam.document);
    }
    mergeUntouched(changes, exam, others, receiving);
    updateResultTask(changes, task, exam, receiving);
    const own = others.find((other) => isAbout(changes, other, fileId));
    if (own) updateResultTask(changes, own, partOf(exam, fileId), receiving);
  });
}

/**
 * The laboratory names somebody for whom a person has chosen another card, or any: what it sends later of the same exam
 * goes there too, whatever its files are called.
 */
function fileWithChosenPatient(data: DoctorData, { document }: Exam): boolean {
  const { db, doctor } = data;
  const { id, ref, lab, patientId, person } = document;
  // Somebody may have filed this very document.
  if (!ref || db.value`SELECT 1 FROM files WHERE id = ${id} AND regibox_patient_chosen = 1`) return false;
  const known = db.all<{
    id: number;
    patientId: number | null;
  }>`SELECT tasks.id, tasks.patient_id AS patientId
    FROM tasks JOIN files AS file ON file.id = tasks.file_id LEFT JOIN files AS root ON root.id = file.parent_id
    WHERE doc_ref = ${ref} AND coalesce(root.regibox_lab, file.regibox_lab) IS ${lab}
      AND tasks.patient_id IS NOT ${patientId}
      AND (tasks.patient_id IS NULL OR tasks.patient_id IN (SELECT id FROM patients WHERE deleted_at IS NULL))
    ORDER BY tasks.deleted_at IS NOT NULL, tasks.id`;
  const chosen = known.find((task) => {
    const origin = patientOriginOfTask(db, task.id, doctor);
    return (
      origin && (patientId === null ? person && origin.person === person : origin.patientId === patientId)
    );
  });
  if (chosen) moveFile(data, id, chosen.patientId);
  return !!chosen;
}

/** Whether a task that stays beside the exam's own one is about this document. */
const isAbout = ({ db }: TaskChanges, { id }: TaskRow, fileId: number): boolean =>
  db.value`SELECT 1 FROM tasks JOIN files ON files.id = file_id
    WHERE tasks.id = ${id} AND tasks.deleted_at IS NULL AND coalesce(parent_id, files.id) = ${fileId}` === 1;

/** Two deliveries can turn out to be one exam only later. A task that somebody has worked on stays. */
function mergeUntouched(
  changes: TaskChanges,
  exam: Exam,
  others: readonly TaskRow[],
  receiving: Receiving,
): void {
  const ids = sql.list(exam.roots.map(({ id }) => id));
  const given = [...labelsOf(exam, receiving), PARTIAL_RESULT_LABEL];
  const isAsGiven = ({ board_uuid, column_uuid, labels }: TaskRow) =>
    column_uuid === placeOf(receiving.settings.boards, board_uuid).columnUuid &&
    JSON.parse(labels).every((label: string) => given.includes(label));
  for (const task of others) {
    const isOfExam = changes.db
      .value`SELECT 1 FROM files WHERE id = ${task.file_id} AND coalesce(parent_id, id) IN ${ids}`;
    if (isOfExam && !task.deleted_at && isAsGiven(task) && isUntouched(changes, task))
      changes.remove(task, 'deleted');
  }
}

/** For documents that an import takes back: their tasks go, unless somebody has worked on them or filed the document. */
export function withdrawArrivals(data: DoctorData, fileIds: readonly number[]): void {
  const tasks = data.db.all<TaskRow>`SELECT * FROM tasks WHERE deleted_at IS NULL AND patient_id IS NULL
    AND file_id IN ${sql.list(fileIds)}`;
  if (!tasks.length) return;
  changeTasks(data, result, (changes) => {
    for (const task of tasks) {
      // That of a document which arrived as read was never open.
      const isBornDone = task.updated_at === null;
      if (isUntouched(changes, isBornDone ? { ...task, done_at: null } : task))
        changes.remove(task, 'deleted');
    }
  });
}

const isUntouched = ({ db }: TaskChanges, task: TaskRow): boolean =>
  !task.comments_count &&
  !task.attachments_count &&
  !task.title &&
  !task.description &&
  !task.assigned_by_uuid &&
  !task.created_by_uuid &&
  task.done_at === null &&
  task.due_at === null &&
  task.show_at === null &&
  task.consultation_id === null &&
  !db.value`SELECT 1 FROM task_comments WHERE task_id = ${task.id}`;
