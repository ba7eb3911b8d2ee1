/*
 * Checks the input for a new task and makes the task, or finds the one that is there already.
 * `createTask` first looks for a live task with the same outside reference and returns it
 * untouched, then for a live task about the same document, which it reopens and completes.
 * Otherwise it inserts a row. Title and description of a document, the patient and the assignee
 * follow in separate steps, each working on the row that the step before returned.
 */
import { z } from 'zod';
import { repeatInput, withDay } from '#shared/tasks/repeat.ts';
import { LONGEST_DESCRIPTION, LONGEST_TITLE } from '#shared/tasks/task.ts';
import { type Assignee, applyTaskChange, assignee } from '#shared/tasks/task-changes.ts';
import type { Database } from '../../core/database.ts';
import { refuse } from '../../core/refusal.ts';
import { getFileData, updateFileData } from '../../files/files.ts';
import { readRouting, receiverOfReturned, resultRecipient } from '../settings/routing.ts';
import { columnsOf, type TaskChanges, type TaskFields } from '../store/change-tasks.ts';
import { placeOf, readTask, type TaskRow } from '../store/rows.ts';
import type { Surroundings } from './apply.ts';
import { reopenTask } from './finish.ts';
import { moveTaskToPatient } from './patient.ts';

/**
 * Only the length is checked here, not the form of a uuid.
 */
const uuid = z.string().min(1).max(100);
const time = z.iso.datetime();
/**
 * Brings times to one form with milliseconds: `08:00:00Z` becomes `08:00:00.000Z`.
 */
const inFull = (at: string) => new Date(at).toISOString();

/**
 * These are bare fields rather than a finished schema, so `newTaskOf` wraps them in `z.object`.
 * For several fields null and absent differ: a null `dueAt` clears the date of a task that is
 * there, an absent one keeps it.
 */
export const newTask = {
  source: z.enum(['manual', 'dossier', 'scan', 'ai', 'followup']).default('manual'),
  fileId: z.number().int().positive().nullish(),
  title: z.string().trim().max(LONGEST_TITLE).default(''),
  description: z.string().trim().max(LONGEST_DESCRIPTION).default(''),
  /** Absent for the patient of the document. */
  patientId: z.number().int().positive().nullish(),
  boardUuid: uuid.optional(),
  columnUuid: uuid.optional(),
  labels: z.array(uuid).max(200).default([]),
  dueAt: time.nullish(),
  showAt: time.nullish(),
  repeat: repeatInput.nullish(),
  linkedFromUuid: uuid.nullish(),
  scanFiledPages: z.array(z.number().int().min(1).max(10_000)).max(10_000).optional(),
  assignee: assignee.optional(),
  /** For a task that an AI makes from a colleague's: who gave it that one. */
  giverUuid: uuid.nullish(),
  /** What the task was made from outside, such as a mail. It is made into a task once. */
  sourceRef: z.string().trim().max(200).nullish(),
};
/**
 * This is the task after parsing, with defaults filled in; `NewTaskInput` is what may be passed
 * before.
 */
export type NewTask = z.output<z.ZodObject<typeof newTask>>;
export type NewTaskInput = z.input<z.ZodObject<typeof newTask>>;

/** Fills in what a task made by the back end itself leaves out. */
export const newTaskOf = (given: NewTaskInput): NewTask => z.object(newTask).parse(given);

/** A document has one task: a second one for it completes the first. */
export function createTask(
  changes: TaskChanges,
  given: NewTask,
  around: Surroundings,
): { task: TaskRow; existing?: true } {
  const { db, author } = changes;
  const file = given.fileId ? getFileData(db, given.fileId) : null;
  // Only a document without a parent can have a task made for it, so the id of one of its parts is
  // refused like an unknown id.
  if (given.fileId && (!file || file.parent_id !== null)) refuse('File not found');
  if (!file && !given.title) refuse('task_title_missing');

  // An AI's tasks count as `ai` whatever source it gave. The lookup below uses this value, so the
  // same reference under another source doesn't match.
  const source = author.kind === 'ai' ? 'ai' : given.source;
  const known =
    given.sourceRef &&
    db.get<TaskRow>`SELECT * FROM tasks WHERE source = ${source} AND source_ref = ${given.sourceRef}`;
  // Nothing else that was given is applied to a live match.
  if (known && !known.deleted_at) return { task: known, existing: true };
  // A deleted task gives up its reference, so that the new one can carry it and later lookups find
  // only that.
  if (known) changes.update(known, { source_ref: null });

  const fields = fieldsOf(given, around);
  // Absent means the document's patient, null means none on purpose. For a document of patient 7,
  // leaving it out gives 7, and null gives null.
  const patientId = given.patientId === undefined ? (file?.patient_id ?? null) : given.patientId;
  const present =
    file &&
    db.get<TaskRow>`SELECT * FROM tasks WHERE file_id = ${file.id} AND deleted_at IS NULL ORDER BY id LIMIT 1`;
  if (present) changes.requireSettled(present);
  // A present task is reopened before it takes the given fields. A new one for a document starts
  // with the document's own patient, even if another was given, so that the difference shows
  // below.
  let task = present
    ? changes.update(reopenTask(changes, present), { ...fields, source })
    : changes.insert({
        ...placeColumns(around, given.boardUuid, given.columnUuid),
        ...fields,
        title: given.title || null,
        description: file ? null : given.description || null,
        patient_id: file ? file.patient_id : patientId,
        file_id: file?.id ?? null,
        doc_name: file?.name ?? null,
        doc_ref: file?.regibox_reference ?? null,
        source,
        source_ref: given.sourceRef || null,
        created_by_uuid: author.uuid,
        created_by_name: author.name,
      });
  if (file && (given.title || given.description))
    updateFileData(changes.data, file.id, {
      title: given.title || undefined,
      description: given.description || undefined,
    });
  // With a document of patient 7 and a given patient 9, the row was inserted with 7 and is moved
  // here to 9, by the same way as a later change of patient.
  if (patientId !== task.patient_id) task = moveTaskToPatient(changes, task, patientId);
  const isAssigned = task.assignee_uuid !== null || task.assignee_ai === 1;
  // A named assignee wins. For an AI, absent and null both lead to the giver. For others null
  // stays null and unassigns, while absent picks the receiver of results only for a scan that
  // nobody has.
  const assignee =
    given.assignee ??
    (author.kind === 'ai'
      ? giverOf(db, given)
      : given.assignee === undefined && source === 'scan' && !isAssigned
        ? receiverOfScans(db)
        : given.assignee);
  // Only undefined ends here and leaves the assignee alone; null goes on to be applied.
  if (assignee === undefined) return { task };
  // The task is read again, as the steps above may have inserted, reopened or moved it.
  const shown = readTask({ ...changes.data, boards: [], mayReadRecords: true }, task.uuid)!;
  const patch = applyTaskChange(
    shown,
    { kind: 'assignee', assignee },
    { ...around, author, now: changes.now },
  );
  if (patch === 'ai') refuse('permission_denied');
  if (typeof patch === 'string') refuse('task_part_gone', { part: patch });
  return { task: changes.update(task, columnsOf(patch)) };
}

/** What an AI makes goes to the person for whom it works, unless it names somebody. */
function giverOf(db: Database, { linkedFromUuid, giverUuid }: NewTask): Assignee {
  // If the linked task isn't found or names no giver, `giverUuid` is used instead.
  const giver = db.value<string | null>`SELECT assigned_by_uuid FROM tasks WHERE uuid = ${linkedFromUuid}`;
  const person = receiverOfReturned(db, giver ?? giverUuid);
  return person ? { person } : null;
}

/** Unless somebody is chosen, a scan goes where the doctor's new results go. */
function receiverOfScans(db: Database): Assignee | undefined {
  const person = resultRecipient(db, readRouting(db));
  // Without a receiver the result is undefined, so the scan stays unassigned.
  return person ? { person: person.uuid } : undefined;
}

/** Only what was given, so that a task that is there keeps the rest. */
function fieldsOf(given: NewTask, around: Surroundings): TaskFields {
  const { boardUuid, columnUuid, labels, dueAt, showAt, repeat, linkedFromUuid, scanFiledPages } = given;
  const known = new Set(around.settings.labels.map((label) => label.uuid));
  // An empty list of labels changes nothing, and unknown or repeated labels are dropped. A
  // repetition needs `showAt`: giving `showAt` without `repeat` clears the old repetition, and
  // `repeat` alone is ignored. Pages are sorted as numbers, so 10, 9, 10 is stored as 9, 10.
  return {
    ...(boardUuid && placeColumns(around, boardUuid, columnUuid)),
    ...(labels.length && {
      labels: JSON.stringify([...new Set(labels.filter((label) => known.has(label)))]),
    }),
    ...(dueAt !== undefined && { due_at: dueAt && inFull(dueAt) }),
    ...(showAt !== undefined && {
      show_at: showAt && inFull(showAt),
      repeat: showAt && repeat ? JSON.stringify(withDay(repeat, showAt)) : null,
    }),
    ...(linkedFromUuid !== undefined && { linked_from_uuid: linkedFromUuid }),
    ...(scanFiledPages && {
      scan_filed_pages: JSON.stringify([...new Set(scanFiledPages)].sort((one, other) => one - other)),
    }),
  };
}

/**
 * In `fieldsOf` this runs only when a board was given, so a column alone doesn't move a present
 * task. For a new task it runs in any case, and `placeOf` gets null for what is left out.
 */
function placeColumns({ settings }: Surroundings, board?: string, column?: string): TaskFields {
  const place = placeOf(settings.boards, board ?? null, column ?? null);
  return { board_uuid: place.boardUuid, column_uuid: place.columnUuid };
}
