/*
 * Closes and reopens tasks, and keeps their done state in step with the read state of their
 * documents' notices. Each change updates the task row first and marks its files second. Finishing
 * a task that repeats also inserts its successor: the new row names the old one in
 * linked_from_uuid, and the old one keeps the new uuid as nextUuid inside its repeat. That stored
 * uuid is how a task that is reopened and finished again is kept from producing a second
 * successor.
 */
import { randomUUID } from 'node:crypto';
import { PARTIAL_RESULT_LABEL } from '#shared/tasks/default-settings.ts';
import { moveByRule } from '#shared/tasks/repeat.ts';
import type { TaskAuthor } from '#shared/tasks/task.ts';
import { type DoctorData, sql } from '../../core/database.ts';
import { changeTasks, returnedToQueue, type TaskChanges } from '../store/change-tasks.ts';
import { listTaskRootFiles, listTasksOfFileRoot, markTaskFiles } from '../store/documents.ts';
import { parseRepeat, type TaskRow } from '../store/rows.ts';

/** Marks a task as done, with the notices of its documents. One that repeats comes back. */
export function finishTask(changes: TaskChanges, task: TaskRow): TaskRow {
  // A second call changes nothing: the first time and name stay, and no further occurrence is
  // considered.
  if (task.done_at) return task;
  const { uuid, name } = changes.author;
  // The AI's state is closed only when an AI finishes a task assigned to an AI. Otherwise the
  // spread adds no field and ai_state stays as it was.
  const done = changes.update(task, {
    done_at: changes.now,
    done_by_uuid: uuid,
    done_by_name: name,
    ...(changes.author.kind === 'ai' && task.assignee_ai && { ai_state: 'done' }),
  });
  // By now done_at is set, and followNotices picks only open tasks for read notices, so marking
  // these can't finish the task again.
  markTaskFiles(changes.data, done, true);
  return insertNextOccurrence(changes, done);
}

export function reopenTask(changes: TaskChanges, task: TaskRow): TaskRow {
  if (!task.done_at) return task;
  // returnedToQueue gets the row as it was before this update. The repeat is not among the fields
  // cleared here, so its nextUuid is still there for the next finish.
  const open = changes.update(task, {
    ...{ done_at: null, done_by_uuid: null, done_by_name: null },
    ...returnedToQueue(task),
  });
  markTaskFiles(changes.data, open, false);
  return open;
}

/** Follows notices that were marked: the task of a read document is done, unless another of its documents is unread. */
export function followNotices(
  data: DoctorData,
  { fileIds, isRead }: { fileIds: readonly number[]; isRead: boolean },
  by: TaskAuthor,
): void {
  const { db } = data;
  const isUnread = (task: TaskRow) =>
    db.value`SELECT 1 FROM notifications
      WHERE read_at IS NULL AND file_id IN ${sql.list(listTaskRootFiles(db, task))}` === 1;
  const found = fileIds.flatMap((id) => listTasksOfFileRoot(db, id));
  // Several files can lead to the same task, so the map keeps one row per id. Read notices then
  // select open tasks with nothing left unread, and unread notices select done ones.
  const tasks = [...new Map(found.map((task) => [task.id, task])).values()].filter(
    (task) => (task.done_at === null) === isRead && !(isRead && isUnread(task)),
  );
  if (!tasks.length) return;
  changeTasks(data, by, (changes) => {
    for (const task of tasks) (isRead ? finishTask : reopenTask)(changes, task);
  });
}

function insertNextOccurrence(changes: TaskChanges, task: TaskRow): TaskRow {
  const repeat = parseRepeat(task.repeat);
  if (!repeat || !task.show_at) return task;
  // The successor gets the rule without nextUuid, or it would seem to have a successor already.
  const { nextUuid, ...rule } = repeat;
  // The next one may have been deleted while this one was open again. Then nothing would follow.
  const isDeleted = sql`SELECT 1 FROM tasks WHERE uuid = ${nextUuid ?? null} AND deleted_at IS NOT NULL`;
  if (nextUuid && !changes.db.value`${isDeleted}`) return task;
  // A task that was done late comes back once, not once for each time that was missed.
  let steps = 1;
  // A monthly task shown on 1 March and done on 10 May tries 1 April and 1 May, both past, and
  // settles on 1 June with steps at 3. The bound ends the search at 1000.
  while (steps < 1000 && moveByRule(task.show_at, rule, steps) <= changes.now) steps++;
  const document = task.file_id
    ? changes.db.value<string | null>`SELECT title FROM files WHERE id = ${task.file_id}`
    : null;
  // The successor has no file, so it takes the document's name as its title, drops the description
  // and no longer counts as a result or scan.
  const next = changes.insert({
    uuid: randomUUID(),
    title: (document?.trim() && document) || (task.file_id && task.doc_name) || task.title,
    description: task.file_id ? null : task.description,
    source: task.source === 'regibox' || task.source === 'scan' ? 'manual' : task.source,
    board_uuid: task.board_uuid,
    column_uuid: task.column_uuid,
    patient_id: task.patient_id,
    assignee_uuid: task.assignee_uuid,
    assignee_name: task.assignee_name,
    assigned_by_uuid: task.assigned_by_uuid,
    assigned_by_name: task.assigned_by_name,
    assigned_at: task.assigned_at,
    assignee_ai: task.assignee_ai,
    instruction_uuid: task.instruction_uuid,
    ai_state: task.assignee_ai ? 'queued' : null,
    created_by_uuid: task.created_by_uuid,
    created_by_name: task.created_by_name,
    linked_from_uuid: task.uuid,
    labels: JSON.stringify(JSON.parse(task.labels).filter((label: string) => label !== PARTIAL_RESULT_LABEL)),
    due_at: task.due_at && moveByRule(task.due_at, { n: rule.n, unit: rule.unit }, steps),
    show_at: moveByRule(task.show_at, rule, steps),
    repeat: JSON.stringify(rule),
  });
  return changes.update(task, { repeat: JSON.stringify({ ...rule, nextUuid: next.uuid }) });
}
