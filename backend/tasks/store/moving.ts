import type { Database } from '../../core/database.ts';
import { refuse } from '../../core/refusal.ts';
import type { TaskRow } from './rows.ts';

/** A task that is on its way to another doctor is locked: what is written here now would be lost there. */
export const isMoving = (db: Database, { uuid }: Pick<TaskRow, 'uuid'>): boolean =>
  db.value`SELECT 1 FROM task_moves WHERE task_uuid = ${uuid} AND kind IN ('task', 'split')` === 1;

export function requireSettled(db: Database, task: Pick<TaskRow, 'uuid'>): void {
  if (isMoving(db, task)) refuse('task_moving');
}
