import type { DoctorData } from '../../core/database.ts';
import { refuse } from '../../core/refusal.ts';
import { otherDoctors } from '../../db/doctor-databases.ts';
import type { TaskRow } from './rows.ts';

/**
 * Whether a colleague has received the task, or pages of its scan, and the order to remove them here hasn't run yet.
 * What is written here meanwhile would be lost.
 */
export const isMoving = ({ db, doctor }: DoctorData, { uuid }: Pick<TaskRow, 'uuid'>): boolean =>
  [{ db }, ...otherDoctors(doctor)].some(
    (each) =>
      each.db.value`SELECT 1 FROM outbox WHERE key IN (${`task-move ${uuid}`}, ${`task-split ${uuid}`})` ===
      1,
  );

export function requireSettled(data: DoctorData, task: Pick<TaskRow, 'uuid'>): void {
  if (isMoving(data, task)) refuse('task_moving');
}
