import { PARTIAL_RESULT_LABEL } from '#shared/tasks/default-settings.ts';
import type { PracticeTaskSettings } from '#shared/tasks/settings.ts';
import { nobody, type TaskAuthor } from '#shared/tasks/task.ts';
import { type Database, type DoctorData, sql } from '../../core/database.ts';
import { moveFile, readTaskSettings } from '../../files/files.ts';
import { isLiveCard, taskPatientChangedByPerson } from '../../patients/patients.ts';
import { setTaskPatient } from '../changes/patient.ts';
import { listPeople } from '../people.ts';
import { type ResultsRouting, readRouting, resultInstruction, resultRecipient } from '../settings/routing.ts';
import { type TaskChanges, type TaskFields, taskTime } from '../store/change-tasks.ts';
import { placeOf, type TaskRow } from '../store/rows.ts';
import type { Exam } from './exam.ts';

export interface Receiving {
  settings: PracticeTaskSettings;
  routing: ResultsRouting;
}

/** A result that was read before the board knew of it becomes a done task. */
export function createResultTask(changes: TaskChanges, exam: Exam, receiving: Receiving): TaskRow {
  const { document, isUnread } = exam;
  const place = placeOf(receiving.settings.boards, receiving.routing.boardUuid);
  const task = changes.insert({
    board_uuid: place.boardUuid,
    column_uuid: place.columnUuid,
    patient_id: document.patientId,
    file_id: document.id,
    doc_name: document.name,
    doc_ref: document.ref,
    source: document.source === 'regibox' ? 'regibox' : 'scan',
    labels: JSON.stringify(labelsOf(exam, receiving)),
    created_at: asTaskTime(document.createdAt) ?? taskTime(),
    done_at: isUnread ? null : (asTaskTime(exam.readAt) ?? taskTime()),
    ...(isUnread && assignment(changes.db, receiving)),
  });
  linkRoots(changes.db, task, exam);
  return task;
}

/** Takes over what a new delivery says. An unread one reopens a task that was done or deleted. */
export function updateResultTask(
  changes: TaskChanges,
  task: TaskRow,
  exam: Exam,
  receiving: Receiving,
): TaskRow {
  const { db } = changes;
  changes.requireSettled(task);
  const { document } = exam;
  let present = task;
  if (task.patient_id !== document.patientId) {
    const isRemoved = task.patient_id !== null && !isLiveCard(db, task.patient_id);
    // Whom a person chose counts for what the laboratory sends later, too.
    if (!isRemoved && taskPatientChangedByPerson(db, task.id))
      moveFile(changes.data, document.id, task.patient_id);
    else present = setTaskPatient(changes, task, document.patientId);
  }
  const labels: string[] = JSON.parse(present.labels);
  const wasPartial = labels.includes(PARTIAL_RESULT_LABEL);
  const kept = labels.filter((label) => label !== PARTIAL_RESULT_LABEL);
  const isCompleted = wasPartial && !exam.isPartial;
  const hasFurther = linkRoots(db, present, exam);
  const isCorrected = present.ai_state === 'running' && hasNewsSince(exam, present.ai_claimed_at);
  const isReopened = exam.isUnread && (present.done_at !== null || present.deleted_at !== null);
  const updated = changes.update(present, {
    file_id: document.id,
    doc_name: document.name,
    doc_ref: document.ref,
    // The values are read again: the document may have got new bytes.
    lab_summary: null,
    labels: JSON.stringify(exam.isPartial ? [...kept, PARTIAL_RESULT_LABEL] : kept),
    ...(present.source === 'regibox' &&
      document.status === 'Complet' && { created_at: asTaskTime(document.createdAt) ?? present.created_at }),
    ...(isReopened && reopening(db, present, receiving)),
    // The AI has seen only a part of the result, or its values before they were corrected.
    ...((isCompleted || hasFurther || isCorrected) &&
      !isReopened &&
      !present.done_at &&
      ['running', 'done'].includes(present.ai_state ?? '') &&
      toAi(present.instruction_uuid, receiving)),
  });
  if (isCompleted) changes.note(updated, { key: 'resultCompleted' });
  return updated;
}

const hasNewsSince = ({ roots }: Exam, moment: string | null): boolean =>
  roots.some(({ notifiedAt }) => notifiedAt.replace(' ', 'T') >= (moment ?? '').slice(0, notifiedAt.length));

/** Whoever had done the task gets it back, else whom it belonged to, else the one who receives results. */
function reopening(db: Database, task: TaskRow, receiving: Receiving): TaskFields {
  const place = placeOf(receiving.settings.boards, task.board_uuid);
  const people = listPeople(db);
  const personOf = (uuid: string | null) => people.find((person) => person.uuid === uuid);
  const before = personOf(task.done_by_uuid) ?? (task.ai_state ? undefined : personOf(task.assignee_uuid));
  return {
    done_at: null,
    done_by_uuid: null,
    done_by_name: null,
    deleted_at: null,
    column_uuid: place.columnUuid,
    ...(before
      ? { assignee_uuid: before.uuid, assignee_name: before.name, assignee_ai: 0, assigned_at: taskTime() }
      : (toAi(task.ai_state && task.instruction_uuid, receiving) ?? assignment(db, receiving))),
  };
}

/** Gives a result to the AI, unless the instruction is gone. */
const toAi = (instruction: string | null, { settings }: Receiving): TaskFields | undefined =>
  settings.instructions.some(({ uuid }) => uuid === instruction)
    ? {
        ...{ assignee_uuid: null, assignee_name: null, assignee_ai: 1, instruction_uuid: instruction },
        ...{ ai_state: 'queued', ai_claimed_at: null, assigned_at: taskTime() },
      }
    : undefined;

function assignment(db: Database, receiving: Receiving): TaskFields {
  const { routing, settings } = receiving;
  const instruction = resultInstruction(routing, settings);
  return instruction ? toAi(instruction.uuid, receiving)! : toRecipient(db, routing);
}

function toRecipient(db: Database, routing: ResultsRouting): TaskFields {
  const person = resultRecipient(db, routing);
  return person ? { assignee_uuid: person.uuid, assignee_name: person.name, assigned_at: taskTime() } : {};
}

/** Gives a result or scan that somebody had to whoever gets the doctor's new ones. The AI reads none a second time. */
export function assignAnew(
  data: DoctorData,
  { ai_state }: Pick<TaskRow, 'ai_state'>,
  author: TaskAuthor,
): TaskFields {
  const { db } = data;
  const receiving = { settings: readTaskSettings(data), routing: readRouting(db) };
  const isRead = ai_state === 'done';
  const given = isRead ? toRecipient(db, receiving.routing) : assignment(db, receiving);
  // The AI would return it to whoever gave it.
  const giver = given.assignee_ai ? nobody : author;
  return {
    ...{ assignee_uuid: null, assignee_name: null, assignee_ai: 0 },
    ...(!isRead && { instruction_uuid: null, ai_state: null, ai_claimed_at: null }),
    ...{ assigned_by_uuid: giver.uuid, assigned_by_name: giver.name },
    ...given,
  };
}

export function labelsOf({ isPartial, isImportant }: Exam, { settings, routing }: Receiving): string[] {
  const top = settings.labels.find((label) => label.top && !label.system)?.uuid;
  const wanted = [
    ...routing.labels,
    ...(isPartial ? [PARTIAL_RESULT_LABEL] : []),
    ...(isImportant && top ? [top] : []),
  ];
  return [...new Set(wanted)].filter((uuid) => settings.labels.some((label) => label.uuid === uuid));
}

/** A document that another task is about stays with it. Returns whether the task has got a further one. */
const linkRoots = (db: Database, task: TaskRow, { roots }: Exam): boolean =>
  db.run`INSERT OR REPLACE INTO task_roots (file_id, task_id)
    SELECT value, ${task.id} FROM ${sql.list(roots.map(({ id }) => id))}
    WHERE value NOT IN (SELECT file_id FROM task_roots WHERE task_id = ${task.id})
      AND value NOT IN (SELECT file_id FROM tasks
        WHERE file_id IS NOT NULL AND id <> ${task.id} AND deleted_at IS NULL)`.changes > 0;

/** A local or stored moment of a document in the form of the tasks' times. */
const asTaskTime = (moment: string | null): string | null => {
  const date = new Date(moment?.replace(' ', 'T') ?? Number.NaN);
  return Number.isNaN(date.getTime()) ? null : date.toISOString();
};
