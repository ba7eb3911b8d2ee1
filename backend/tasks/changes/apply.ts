/*
 * Applies one requested change to a task that its caller has already read. Kinds listed in
 * `effects` run their own function, because they reach beyond the task's row; the others are
 * worked out as a patch by the shared `applyTaskChange` and written as columns. Both ways use the
 * same `TaskChanges`, so author and time are the same for all that one change writes. Functions
 * that call each other must pass on the newest row, as each update returns a new one.
 */
import type { PracticeTaskSettings } from '#shared/tasks/settings.ts';
import type { TaskPerson } from '#shared/tasks/task.ts';
import { applyTaskChange, type TaskChange, type TaskPatch } from '#shared/tasks/task-changes.ts';
import { mergeEdit } from '../../core/calls/edit.ts';
import { refuse } from '../../core/refusal.ts';
import { getFileData, updateFileData } from '../../files/files.ts';
import { receiverOfReturned } from '../settings/routing.ts';
import { columnsOf, type TaskChanges } from '../store/change-tasks.ts';
import { readTask, type TaskRow } from '../store/rows.ts';
import { finishTask, reopenTask } from './finish.ts';
import { takeBackNote, writeNote } from './notes.ts';
import { moveTaskToPatient } from './patient.ts';

export interface Surroundings {
  settings: PracticeTaskSettings;
  people: readonly TaskPerson[];
}

/** Applies one change inside `changeTasks`, and returns the row as it is then. */
export function changeTask(
  changes: TaskChanges,
  task: TaskRow,
  change: TaskChange,
  around: Surroundings,
): TaskRow {
  changes.requireSettled(task);
  // A kind without an entry gives undefined and takes the patch below. The casts hold because
  // `Effects` ties each key to the change of the same kind.
  const effect = effects[change.kind] as Effect | undefined;
  if (effect) return effect(changes, task, change as never, around);
  return changes.update(task, columnsOf(patchOf(changes, task, change, around)));
}

/** What only the back end can do: these also change documents, notices or records. */
type Effect<Change = never> = (
  changes: TaskChanges,
  task: TaskRow,
  change: Change,
  around: Surroundings,
) => TaskRow;
type Effects = { [Kind in TaskChange['kind']]?: Effect<Extract<TaskChange, { kind: Kind }>> };

const effects: Effects = {
  /** The title and the description of a document are the document's own. */
  title(changes, task, { title, was }) {
    // The edit is merged against the title as shown, not against the task's column. Without `was`
    // there is no base to compare with.
    const stored = { title: shownTask(changes, task).title };
    const edit = mergeEdit(stored, { title, base: was === undefined ? null : { title: was } });
    if (edit.title === undefined) return task;
    if (task.file_id && getFileData(changes.db, task.file_id)) {
      // An empty title clears the document's own, whereas a task without a document must keep one
      // and refuses it.
      updateFileData(changes.data, task.file_id, { title: edit.title || null });
      return changes.update(task, {});
    }
    return changes.update(task, { title: edit.title || refuse('task_title_missing') });
  },

  description(changes, task, { description, was }) {
    const file = task.file_id ? getFileData(changes.db, task.file_id) : null;
    const stored = { description: (file ?? task).description ?? '' };
    const edit = mergeEdit(stored, { description, base: was === undefined ? null : { description: was } });
    if (edit.description === undefined) return task;
    const text = edit.description || null;
    // The text goes to one place only: to the document if there is one, else to the task's column.
    if (file) updateFileData(changes.data, file.id, { description: text });
    return changes.update(task, file ? {} : { description: text });
  },

  /** An AI that knows nobody to hand a task to gives it back. */
  assignee(changes, task, change, around) {
    const { assignee } = change;
    if (changes.author.kind !== 'ai' || (assignee && 'ai' in assignee))
      return changes.update(task, columnsOf(patchOf(changes, task, change, around)));
    // The state is written before the patch is made, since `patchOf` reads the task anew by its
    // uuid. Handing back with no assignee named leaves `ai_state` as it is.
    const finished =
      assignee && task.ai_state === 'running' ? changes.update(task, { ai_state: 'done' }) : task;
    // A named person comes first, then the receiver for whoever assigned the task. If there is
    // neither, the task is left with nobody.
    const person = assignee?.person ?? receiverOfReturned(changes.db, task.assigned_by_uuid);
    const handed = { kind: 'assignee', assignee: person ? { person } : null } as const;
    return changes.update(finished, columnsOf(patchOf(changes, finished, handed, around)));
  },

  done: finishTask,
  reopen: reopenTask,

  booked(changes, task, { at, with: person }) {
    changes.note(task, { key: 'appointmentBooked', params: { at, with: person } });
    return finishTask(changes, task);
  },

  patient: (changes, task, { patientId }) => moveTaskToPatient(changes, task, patientId),

  consultation: (changes, task, { on }) => (on ? writeNote : takeBackNote)(changes, task),
};

function patchOf(
  changes: TaskChanges,
  task: TaskRow,
  change: TaskChange,
  { settings, people }: Surroundings,
): TaskPatch {
  const { author } = changes;
  const patch = applyTaskChange(shownTask(changes, task), change, {
    settings,
    people,
    author,
    now: changes.now,
  });
  // The result is a patch or a word: `ai` means that the author may not do this, and any other
  // word names the part that is gone.
  if (patch === 'ai') refuse('permission_denied');
  return typeof patch === 'string' ? refuse('task_part_gone', { part: patch }) : patch;
}

/**
 * `mayReadRecords` follows the spread, so it holds here whatever the caller's data says. The task
 * must exist, which callers ensure by passing its row.
 */
const shownTask = ({ data }: TaskChanges, { uuid }: TaskRow) =>
  readTask({ ...data, boards: [], mayReadRecords: true }, uuid)!;
