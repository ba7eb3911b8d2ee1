import { z } from 'zod';
import type { TaskAuthor } from '#shared/tasks/task.ts';
import { DoctorCode } from '../../core/data/doctor-code.ts';
import { heldDoctors } from '../../core/data/installation.ts';
import type { OutboxTask } from '../../core/data/outbox-task.ts';
import { type Database, type DoctorData, sql } from '../../core/database.ts';
import { refuse } from '../../core/refusal.ts';
import { databaseOf } from '../../db/doctor-databases.ts';
import { enqueue } from '../../db/outbox.ts';
import { copyDocuments, readTaskSettings, removeFiles } from '../../files/files.ts';
import {
  isLiveCard,
  patientLabelOf,
  patientOriginOfTask,
  regiboxPersonOfFile,
} from '../../patients/patients.ts';
import { assignAnew } from '../arrivals/result-task.ts';
import { takeBackNote } from '../changes/notes.ts';
import { listPeople } from '../people.ts';
import { readRouting, resultInstruction, resultRecipient } from '../settings/routing.ts';
import { changeTasks, returnedToQueue, type TaskChanges, type TaskFields } from '../store/change-tasks.ts';
import { listTaskRootFiles } from '../store/documents.ts';
import { requireSettled } from '../store/moving.ts';
import { filedPages, isOpenDocument, liveTaskRow, type TaskRow, taskTitle } from '../store/rows.ts';
import { findTaskOfExam, forgetMovedExam, type MovedExam, rememberMovedExam } from './moved-exams.ts';

/** Somebody changed the task while its documents were being copied. */
class ChangedMeanwhile extends Error {}
const MOST_ATTEMPTS = 5;

export interface Move {
  uuid: string;
  toPatientId: number | null;
  author: TaskAuthor;
  /** A new result follows its exam, which somebody moved earlier, into this task. */
  into?: string;
}

/**
 * Moves a task with its documents, comments and attachments into a colleague's database. Everything is written there in
 * one transaction, which also orders the removal here: whatever crashes, the task ends up at exactly one doctor.
 * Returns the uuid that it has there.
 */
export async function moveTaskToDoctor(from: DoctorData, to: DoctorData, move: Move): Promise<string> {
  for (let attempt = 1; ; attempt++) {
    try {
      return await copyTask(from, to, move);
    } catch (error) {
      if (!(error instanceof ChangedMeanwhile) || attempt === MOST_ATTEMPTS) throw error;
    }
  }
}

async function copyTask(from: DoctorData, to: DoctorData, { uuid, toPatientId, author, into }: Move) {
  const task = liveTaskRow(from.db, uuid) ?? refuse('task_gone');
  requireSettled(from, task);
  // Until the removal from there has run, the colleague from whom the task came has it too.
  if (to.db.value`SELECT 1 FROM tasks WHERE uuid = ${uuid}`) refuse('task_moving');
  if (toPatientId !== null) {
    if (!isLiveCard(to.db, toPatientId)) refuse('patient_missing');
    if (filedPages(task).length) refuse('task_scan_partly_filed');
  }
  const roots = listTaskRootFiles(from.db, task);
  const documents = from.db.all<{ id: number; parentId: number | null }>`
    SELECT id, parent_id AS parentId FROM files
    WHERE id IN ${sql.list(roots)} OR parent_id IN ${sql.list(roots)} ORDER BY parent_id IS NOT NULL, id`;
  const attached = from.db.all<{ fileId: number }>`SELECT file_id AS fileId
    FROM task_attachments JOIN files ON files.id = file_id WHERE task_id = ${task.id} ORDER BY files.id`;
  const files = [...documents.map(({ id }) => id), ...attached.map(({ fileId }) => fileId)];
  const exam = examOf(from, task);

  return copyDocuments(from, to, files, (insertCopy) => {
    if (liveTaskRow(from.db, uuid)?.change_no !== task.change_no) throw new ChangedMeanwhile();
    requireSettled(from, task);
    return changeTasks(to, author, (changes) => {
      if (exam) forgetMovedExam(to.db, exam);
      const target =
        into === undefined
          ? exam && sameExamThere(from, to, task, exam, toPatientId)
          : liveTaskRow(to.db, into);
      if (target) requireSettled(to, target);
      const patientId = target ? target.patient_id : toPatientId;
      const copies = new Map<number, number>();
      for (const { id, parentId } of documents)
        copies.set(id, insertCopy(id, { parentId: copies.get(parentId ?? 0) ?? null, patientId }));
      for (const { fileId } of attached)
        copies.set(fileId, insertCopy(fileId, { parentId: null, patientId: null }));

      const fields = {
        ...fieldsThere(to.db, task, patientId, copies),
        ...assignmentThere(from, to, task, author),
      };
      // Without its document, the task is still called after it.
      if (task.file_id && !fields.file_id) fields.title = taskTitle(from.db, task);
      const isNobodys = into === undefined && target && isOpenDocument(target) && !isAssigned(target);
      const moved = isNobodys
        ? changes.update(target, assignAnew(to, target, author))
        : (target ?? changes.insert(fields));
      for (const root of roots) {
        const id = copies.get(root);
        if (id) to.db.run`INSERT OR REPLACE INTO task_roots (file_id, task_id) VALUES (${id}, ${moved.id})`;
      }
      changes.copyHistory(from.db, task, moved, copies);
      if (!target || into === undefined)
        changes.note(moved, {
          key: 'patientChanged',
          params: {
            from: patientLabelOf(from.db, task.patient_id),
            fromDoctor: from.doctor,
            to: patientLabelOf(to.db, patientId),
            toDoctor: to.doctor,
            ...(author.kind === 'result' && { by: 'result' }),
          },
        });
      enqueue(to, finishMove, `task-move ${uuid}`, {
        from: from.doctor,
        uuid,
        id: task.id,
        exam: into === undefined ? exam : null,
        into: moved.uuid,
      });
      return moved.uuid;
    });
  });
}

/** An exam has one task: two deliveries of it may have come to two doctors. */
function sameExamThere(
  from: DoctorData,
  to: DoctorData,
  task: TaskRow,
  exam: MovedExam,
  patientId: number | null,
) {
  const person = regiboxPersonOfFile(from.db, task.file_id);
  return findTaskOfExam(to.db, exam, { patientId, person: person === 'none' ? null : person });
}

/** Leaves out what only has a meaning here. */
function fieldsThere(
  db: Database,
  { id, change_no, comments_count, attachments_count, updated_at, ...task }: TaskRow,
  patientId: number | null,
  copies: ReadonlyMap<number, number>,
): TaskFields {
  const isRefTaken = db.value`SELECT 1 FROM tasks WHERE source = ${task.source} AND source_ref = ${task.source_ref}`;
  return {
    ...task,
    patient_id: patientId,
    file_id: (task.file_id && copies.get(task.file_id)) ?? null,
    consultation_id: null,
    consultation_text: null,
    ...(isRefTaken === 1 && { source_ref: null }),
  };
}

/**
 * Who has the task there. Whom somebody chose keeps it, if he works there too. A result or scan that nobody was chosen for
 * goes where the colleague's new ones go: whoever sorts them here may be a user there, and never look for it.
 */
function assignmentThere(from: DoctorData, to: DoctorData, task: TaskRow, author: TaskAuthor): TaskFields {
  const isKnownThere =
    task.assignee_ai === 1 || listPeople(to.db).some(({ uuid }) => uuid === task.assignee_uuid);
  if (isOpenDocument(task) && (!isKnownThere || getsNewResults(from, task)))
    return assignAnew(to, task, author);
  return { ...returnedToQueue(task), ...(!isKnownThere && { assignee_uuid: null, assignee_name: null }) };
}

const isAssigned = ({ assignee_ai, assignee_uuid }: TaskRow) => assignee_ai === 1 || assignee_uuid !== null;

/** Whether the task lies where this doctor's new results go. */
function getsNewResults(
  data: DoctorData,
  { assignee_ai, assignee_uuid, instruction_uuid }: TaskRow,
): boolean {
  const routing = readRouting(data.db);
  return assignee_ai
    ? instruction_uuid === resultInstruction(routing, readTaskSettings(data))?.uuid
    : assignee_uuid === resultRecipient(data.db, routing)?.uuid;
}

/** How later deliveries of the same exam are recognised, for the patient it was made for and for the one before. */
function examOf({ db, doctor }: DoctorData, task: TaskRow): MovedExam | null {
  if (!task.doc_ref) return null;
  const lab = db.value<string | null>`SELECT coalesce(root.regibox_lab, file.regibox_lab) FROM files AS file
    LEFT JOIN files AS root ON root.id = file.parent_id WHERE file.id = ${task.file_id}`;
  const origin = patientOriginOfTask(db, task.id, doctor);
  const person = task.patient_id === null ? regiboxPersonOfFile(db, task.file_id) : null;
  return {
    ref: task.doc_ref,
    lab: lab ?? null,
    patients: [task.patient_id, origin?.patientId].flatMap((id) => id ?? []),
    persons: [person, origin?.person].flatMap((each) => (each && each !== 'none' ? each : [])),
  };
}

const exam = z.object({
  ref: z.string(),
  lab: z.string().nullable(),
  patients: z.array(z.number()),
  persons: z.array(z.string()),
});

/** Removes a moved task from where it was. It lies with the receiver, so that it commits with what was written there. */
export const finishMove: OutboxTask<{
  from: string;
  uuid: string;
  id?: number;
  into: string;
  exam: MovedExam | null;
}> = {
  kind: 'task-moved',
  entry: z.object({
    from: z.string(),
    uuid: z.string(),
    id: z.number().optional(),
    into: z.string(),
    exam: exam.nullable(),
  }),
  run({ from, uuid, id, into, exam }, receiver) {
    const doctor = heldDoctors().find((each) => each === from);
    // The doctor has left this computer, with his data.
    if (!doctor) return;
    const source = { doctor, db: databaseOf(DoctorCode.from(doctor)) };
    const task = liveTaskRow(source.db, uuid);
    // One that has come back since is another row.
    if (!task || (id !== undefined && task.id !== id)) return;
    changeTasks(source, { kind: 'person', uuid: null, name: null }, (changes) => {
      if (exam) rememberMovedExam(source.db, exam, { toDoctor: receiver.doctor, taskUuid: uuid, into });
      removeMoved(changes, task, receiver.doctor);
    });
  },
};

function removeMoved(changes: TaskChanges, task: TaskRow, toDoctor: string): void {
  const { db, data } = changes;
  // An attachment that was filed in a record stays there.
  const attached = db.all<{
    id: number;
  }>`SELECT files.id FROM task_attachments JOIN files ON files.id = file_id
    WHERE task_id = ${task.id} AND patient_id IS NULL`;
  const files = [...listTaskRootFiles(db, task), ...attached.map(({ id }) => id)];
  changes.remove(takeBackNote(changes, task), 'moved', toDoctor);
  removeFiles(data, files, 'moved');
}
