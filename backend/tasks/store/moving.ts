import type { DoctorCode } from '../../core/data/doctor-code.ts';
import type { Database, DoctorData } from '../../core/database.ts';
import { refuse } from '../../core/refusal.ts';
import { otherDoctors } from '../../db/doctor-databases.ts';
import type { TaskRow } from './rows.ts';

/**
 * Whether a colleague has received the task, or pages of its scan, and the order to remove them here hasn't run yet.
 * What is written here meanwhile would be lost.
 */
export const isMoving = (data: DoctorData, { uuid }: Pick<TaskRow, 'uuid'>): boolean =>
  listMoving(data).has(uuid);

/** The uuids of all such tasks: hardly ever any. The receiver can work on his already. */
export const listMoving = ({ db, doctor }: DoctorData): ReadonlySet<string> =>
  new Set(
    [{ db }, ...otherDoctors(doctor)].flatMap((each) =>
      each.db.all<{ uuid: string }>`SELECT entry ->> 'uuid' AS uuid FROM outbox
        WHERE kind IN ('task-moved', 'task-split') AND entry ->> 'from' = ${doctor}`.map(({ uuid }) => uuid),
    ),
  );

/** The task that a colleague has received in place of this one, until the removal here has run. */
export const findReceivedTask = (to: Database, from: DoctorCode, uuid: string): string | undefined =>
  to.value`SELECT entry ->> 'into' FROM outbox
    WHERE kind = 'task-moved' AND entry ->> 'from' = ${from} AND entry ->> 'uuid' = ${uuid} ORDER BY id DESC`;

export function requireSettled(data: DoctorData, task: Pick<TaskRow, 'uuid'>): void {
  if (isMoving(data, task)) refuse('task_moving');
}
