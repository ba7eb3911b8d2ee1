import type { TaskAuthor, TaskPerson } from '#shared/tasks/task.ts';
import { type Database, type DoctorData, sql } from '../core/database.ts';
import type { Call } from '../core/operation.ts';
import { listUsers } from '../users/users.ts';
import { changeTasks } from './store/change-tasks.ts';
import type { TaskRow } from './store/rows.ts';

export const listPeople = (db: Database): TaskPerson[] =>
  listUsers(db).flatMap(({ id, name, practiceUserUuid: uuid }) => (uuid ? { uuid, userId: id, name } : []));

/** An AI works in nobody's name. From a workstation, its calls carry the password of whoever works there. */
export const authorOf = ({ user, executor }: Pick<Call, 'user' | 'executor'>): TaskAuthor =>
  executor
    ? { kind: 'ai', uuid: null, name: null }
    : { kind: 'person', uuid: user?.userUuid ?? null, name: user?.userName ?? null };

const personColumns = ['assignee_uuid', 'assigned_by_uuid', 'created_by_uuid', 'done_by_uuid'] as const;

/** One person got another id, at one doctor or at several. Tasks that are done follow without a word. */
export function rewriteTaskUserUuid(data: DoctorData, from: string, to: string): void {
  const { db } = data;
  const isOfPerson = sql.join(
    personColumns.map((column) => sql`${sql.named(column)} = ${from}`),
    ' OR ',
  );
  const open = db.all<TaskRow>`SELECT * FROM tasks
    WHERE (${isOfPerson}) AND done_at IS NULL AND deleted_at IS NULL`;
  changeTasks(data, { kind: 'person', uuid: null, name: null }, (changes) => {
    for (const task of open) {
      const held = personColumns.filter((column) => task[column] === from);
      changes.update(task, Object.fromEntries(held.map((column) => [column, to])));
    }
    for (const column of personColumns)
      db.run`UPDATE tasks SET ${sql.named(column)} = ${to} WHERE ${sql.named(column)} = ${from}`;
    db.run`UPDATE task_comments SET author_uuid = ${to} WHERE author_uuid = ${from}`;
    db.run`UPDATE task_attachments SET added_by_uuid = ${to} WHERE added_by_uuid = ${from}`;
  });
}
