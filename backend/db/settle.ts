import { randomUUID } from 'node:crypto';
import { z } from 'zod';
import { FollowUp, mayHaveArrived } from '../core/calls/if-lost.ts';
import type { OutboxTask } from '../core/data/outbox-task.ts';
import type { DoctorData } from '../core/database.ts';
import { enqueue, finishOldest, isAnyWaiting } from './outbox.ts';

/** Without it, there was no first attempt. */
const attempted = z.object({ attempt: z.string().optional() });

/** A task that makes both sides agree, whatever the first attempt has done. */
export type SettlingTask<Entry> = OutboxTask<Entry & z.output<typeof attempted>, Promise<void>>;

/** Declares the task of `settle`. It runs only if the first attempt was cut off, or left something to do. */
export const settlingTask = <Entry>({
  entry,
  run,
  ...task
}: OutboxTask<Entry, Promise<void>>): SettlingTask<Entry> => ({
  ...task,
  entry: z.intersection(entry, attempted),
  async run(stored, here) {
    // After a restart there is no first attempt any more.
    if (!(await attempts.get(stored.attempt ?? ''))?.isSettled) await run(stored, here);
  },
});

/** The first attempts that still run. */
const attempts = new Map<string, Promise<{ isSettled: boolean }>>();

/** The `ifLost` of the first attempt's requests. */
export class Attempt extends FollowUp {
  isSettled = true;

  /** Lets the task run, although it is known what became of the request that failed. */
  leaveOpen(): void {
    this.isSettled = false;
  }
}

/**
 * Changes something at an outside service and here. The task is stored before the first request, and makes both sides
 * agree if an answer is lost or the application killed. What a later change must not overtake has the same `key`: while
 * an earlier one can't be finished, nothing is sent.
 */
export async function settle<Entry, Answer>(
  here: DoctorData,
  task: SettlingTask<Entry>,
  key: string,
  entry: Entry,
  first: (attempt: Attempt) => Promise<Answer>,
): Promise<Answer> {
  while (isAnyWaiting(here.db, key)) await finishOldest(here, key);
  const id = randomUUID();
  const attempt = new Attempt();
  const end = Promise.withResolvers<Attempt>();
  attempts.set(id, end.promise);
  try {
    enqueue(here, task, key, { ...entry, attempt: id });
    return await first(attempt);
  } catch (error) {
    if (mayHaveArrived(error)) attempt.leaveOpen();
    throw error;
  } finally {
    end.resolve(attempt);
    attempts.delete(id);
  }
}
