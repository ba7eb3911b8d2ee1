import { randomUUID } from 'node:crypto';
import type { TaskAuthor, TaskEvent } from '#shared/tasks/task.ts';
import type { TaskPatch } from '#shared/tasks/task-changes.ts';
import { runHooks } from '../../core/data/hooks.ts';
import { type Database, type DoctorData, insert, sql } from '../../core/database.ts';
import { announce } from '../../core/events.ts';
import { refuse } from '../../core/refusal.ts';
import { endAiRuns } from './ai-runs.ts';
import { listMoving } from './moving.ts';
import type { TaskRow } from './rows.ts';

/** The columns that a caller may write. The rest is counted and stamped here. */
export type TaskFields = Partial<
  Omit<TaskRow, 'id' | 'change_no' | 'comments_count' | 'attachments_count' | 'updated_at'>
>;

/**
 * The one way to write tasks. All changes of the transaction share a change number, by which windows ask for what is
 * new, and are announced after the commit. A change that writes nothing takes no number.
 */
export function changeTasks<Result>(
  data: DoctorData,
  author: TaskAuthor,
  work: (changes: TaskChanges) => Result,
): Result {
  return data.db.transaction(() => {
    const changes = new TaskChanges(data, author);
    const result = work(changes);
    changes.announce();
    return result;
  });
}

/** A change that touches more tasks makes each window read them all at once. */
const MOST_NAMED = 20;

export class TaskChanges {
  readonly db: Database;
  readonly data: DoctorData;
  /** The moment of all its changes. */
  readonly now = taskTime();
  readonly #changed = new Set<string>();
  #changeNo: number | undefined;
  #moving: ReadonlySet<string> | undefined;

  constructor(
    { doctor, db }: DoctorData,
    readonly author: TaskAuthor,
  ) {
    this.db = db;
    this.data = { doctor, db };
  }

  get changeNo(): number {
    this.#changeNo ??= this.db
      .value<number>`UPDATE tasks_state SET change_no = change_no + 1 RETURNING change_no`!;
    return this.#changeNo;
  }

  /** A task that is inserted as done takes no number: no open list needs to hear of it. */
  insert(fields: TaskFields): TaskRow {
    const isOver = !!(fields.done_at || fields.deleted_at);
    const uuid = fields.uuid ?? randomUUID();
    insert(this.db, 'tasks', {
      created_at: this.now,
      ...fields,
      uuid,
      change_no: isOver ? 0 : this.changeNo,
    });
    return this.#changedTo(null, this.db.get<TaskRow>`SELECT * FROM tasks WHERE uuid = ${uuid}`!);
  }

  /** Writes the given fields, and returns the row with them. */
  update(task: TaskRow, fields: TaskFields): TaskRow {
    const values = { updated_at: this.now, ...fields, change_no: this.changeNo };
    this.db.run`UPDATE tasks SET ${sql.set(values)} WHERE id = ${task.id}`;
    return this.#changedTo(task, { ...task, ...values });
  }

  /** Whether this transaction has changed the task, so that a row that was read before is out of date. */
  hasChanged(uuid: string): boolean {
    return this.#changed.has(uuid);
  }

  /** Refuses while the task is on its way to a colleague. */
  requireSettled({ uuid }: TaskRow): void {
    this.#moving ??= listMoving(this.data);
    if (this.#moving.has(uuid)) refuse('task_moving');
  }

  /** Makes every window read a task again, because something that it shows has changed elsewhere. */
  touch({ id, uuid }: Pick<TaskRow, 'id' | 'uuid'>): void {
    this.db.run`UPDATE tasks SET change_no = ${this.changeNo} WHERE id = ${id}`;
    this.#changed.add(uuid);
  }

  /** Returns the comment's id. */
  comment(task: TaskRow, text: string, createdAt = this.now): number {
    const { kind, uuid, name } = this.author;
    const id = this.#write(task, { kind: kind === 'ai' ? 'ai' : 'person', uuid, name, text, createdAt });
    this.#count(task, 'comments_count', 1);
    return id;
  }

  /** Adds an event to the task's history. */
  note(task: TaskRow, event: TaskEvent): number {
    const { uuid, name } = this.author;
    const id = this.#write(task, {
      kind: 'system',
      uuid,
      name,
      text: JSON.stringify(event),
      createdAt: this.now,
    });
    this.touch(task);
    return id;
  }

  /** Attaches a stored file to a task, or to one of its comments. Returns the attachment's id. */
  attach(task: TaskRow, fileId: number, commentId: number | null = null): number {
    const id = insert(this.db, 'task_attachments', {
      task_id: task.id,
      comment_id: commentId,
      file_id: fileId,
      added_by_uuid: this.author.uuid,
      added_by_name: this.author.name,
      created_at: this.now,
    });
    this.#count(task, 'attachments_count', 1);
    return id;
  }

  detach(task: TaskRow, attachmentId: number): void {
    this.db.run`DELETE FROM task_attachments WHERE id = ${attachmentId} AND task_id = ${task.id}`;
    this.#count(task, 'attachments_count', -1);
  }

  /** Takes over what people wrote to a task in another database. `files` maps the ids of its files to their copies. */
  copyHistory(from: Database, task: TaskRow, into: TaskRow, files: ReadonlyMap<number, number>): void {
    const comments = new Map<number, number>();
    const written = from.all<{ id: number; kind: string; deleted_at: string | null }>`
      SELECT id, author_uuid, author_name, kind, text, created_at, deleted_at FROM task_comments
      WHERE task_id = ${task.id} ORDER BY id`;
    for (const { id, ...comment } of written)
      comments.set(id, insert(this.db, 'task_comments', { ...comment, task_id: into.id }));
    const attached = from.all<{ comment_id: number | null; file_id: number }>`
      SELECT comment_id, file_id, added_by_uuid, added_by_name, created_at FROM task_attachments
      WHERE task_id = ${task.id} ORDER BY id`.filter(({ file_id }) => files.has(file_id));
    for (const { comment_id, file_id, ...attachment } of attached)
      insert(this.db, 'task_attachments', {
        ...attachment,
        task_id: into.id,
        comment_id: comments.get(comment_id ?? 0) ?? null,
        file_id: files.get(file_id)!,
      });
    const live = written.filter(({ kind, deleted_at }) => kind !== 'system' && !deleted_at);
    this.#count(into, 'comments_count', live.length);
    this.#count(into, 'attachments_count', attached.length);
  }

  /** Deletes a task with all that hangs on it. What remains is the word for other windows that it is gone. */
  remove(task: TaskRow, reason: 'deleted' | 'moved', toDoctor: string | null = null): void {
    this.db.run`DELETE FROM task_attachments WHERE task_id = ${task.id}`;
    this.db.run`DELETE FROM task_comments WHERE task_id = ${task.id}`;
    this.db.run`DELETE FROM task_roots WHERE task_id = ${task.id}`;
    this.db.run`DELETE FROM tasks WHERE id = ${task.id}`;
    endAiRuns(this.db, task.uuid, 'released');
    insert(this.db, 'task_tombstones', {
      uuid: task.uuid,
      change_no: this.changeNo,
      reason,
      to_doctor: toDoctor,
      created_at: this.now,
    });
    this.#changed.add(task.uuid);
    runHooks('task-changed', this.db, { doctor: this.data.doctor, before: task, after: null });
  }

  announce(): void {
    if (this.#changeNo === undefined) return;
    const { doctor } = this.data;
    if (this.#changed.size > MOST_NAMED) announce('tasks', doctor);
    else for (const uuid of this.#changed) announce('tasks', doctor, { uuid });
  }

  #write(
    task: TaskRow,
    {
      kind,
      uuid,
      name,
      text,
      createdAt,
    }: Record<'kind' | 'text' | 'createdAt', string> & Pick<TaskAuthor, 'uuid' | 'name'>,
  ): number {
    return insert(this.db, 'task_comments', {
      task_id: task.id,
      author_uuid: uuid,
      author_name: name,
      kind,
      text,
      created_at: createdAt,
    });
  }

  #count(task: TaskRow, column: 'comments_count' | 'attachments_count', by: number): void {
    const counter = sql.named(column);
    this.db.run`UPDATE tasks SET ${counter} = max(0, ${counter} + ${by}), change_no = ${this.changeNo},
      updated_at = ${this.now} WHERE id = ${task.id}`;
    this.#changed.add(task.uuid);
  }

  #changedTo(before: TaskRow | null, after: TaskRow): TaskRow {
    this.#changed.add(after.uuid);
    if (before && isInAiHands(before) && !isInAiHands(after))
      endAiRuns(this.db, after.uuid, this.author.kind === 'ai' ? 'done' : 'released');
    runHooks('task-changed', this.db, { doctor: this.data.doctor, before, after });
    return after;
  }
}

const isInAiHands = (task: TaskRow) =>
  task.assignee_ai === 1 && task.ai_state === 'running' && !task.done_at && !task.deleted_at;

/** Takes a task out of the hands of the AI that works, or worked, at it. Then it waits for the AI again. */
export const returnedToQueue = (task: Pick<TaskRow, 'assignee_ai' | 'ai_state'>): TaskFields =>
  task.assignee_ai === 1 && task.ai_state === 'running' ? { ai_state: 'queued', ai_claimed_at: null } : {};

/** The form in which tasks keep their times, which compare as texts. */
export const taskTime = (date = new Date()): string => date.toISOString();

/** A patch of the shared rules as columns. */
export const columnsOf = ({ title, description, ...patch }: TaskPatch): TaskFields =>
  Object.fromEntries(
    Object.entries(patch).map(([field, value]) => [
      field.replace(/[A-Z]/g, (letter) => `_${letter.toLowerCase()}`),
      typeof value === 'boolean'
        ? Number(value)
        : typeof value === 'object' && value
          ? JSON.stringify(value)
          : value,
    ]),
  ) as TaskFields;
