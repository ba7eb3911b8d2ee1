import { asObject, parseJson } from '#shared/json.ts';
import { afterCommit } from '../core/data/after-commit.ts';
import type { DoctorCode } from '../core/data/doctor-code.ts';
import { heldDoctors } from '../core/data/installation.ts';
import type { OutboxTask } from '../core/data/outbox-task.ts';
import type { Database, DoctorData } from '../core/database.ts';
import { announce } from '../core/events.ts';
import { installedFeatures } from '../core/feature.ts';
import { Refusal, type RefusalCode, refuse } from '../core/refusal.ts';
import { databaseOf } from './doctor-databases.ts';
import { heldUntil, nextHold, noteWrite } from './hold-writes.ts';

/** The outcome of the first attempt at a synchronous task. It is known once the caller's transaction has returned. */
export interface FirstAttempt<Result> {
  /** False if the attempt failed, or an earlier entry with the same key did. */
  done: boolean;
  result?: Result;
  error?: string;
}

interface Row {
  id: number;
  kind: string;
  entry: string;
  attempts: number;
}

const FIRST_RETRY_MS = 5_000;
const LONGEST_RETRY_MS = 300_000;
/** After this many failures the user is told. Retries go on. */
const STUCK_AFTER = 3;

/**
 * Stores an entry in the caller's transaction and runs it after the commit. Entries with the same key run in order:
 * one that fails holds the later ones back, and is retried with back-off, also after a restart.
 */
export function enqueue<Entry, Result>(
  { doctor, db }: DoctorData,
  task: OutboxTask<Entry, Result>,
  key: string,
  entry: Entry,
): FirstAttempt<Awaited<Result>> {
  const { id } =
    db.run`INSERT INTO outbox (kind, key, entry) VALUES (${task.kind}, ${key}, ${JSON.stringify(entry)})`;
  const first: FirstAttempt<Awaited<Result>> = { done: false };
  afterCommit(() =>
    drain({ doctor, db }, key, task, (row, outcome) => {
      if (row.id === id || !outcome.done) Object.assign(first, outcome);
    }),
  );
  return first;
}

/** Takes back the latest entry of a key. Call it in the transaction that undoes what the entry was to follow. */
export function withdrawLatest(db: Database, key: string): void {
  db.run`DELETE FROM outbox WHERE id = (SELECT max(id) FROM outbox WHERE key = ${key})`;
}

/** The entries of a task that still wait, the oldest first. */
export const waitingEntries = <Entry>(db: Database, { kind, entry }: OutboxTask<Entry>): Entry[] =>
  db.all<{ entry: string }>`SELECT entry FROM outbox WHERE kind = ${kind} ORDER BY id`.map((row) =>
    entry.parse(JSON.parse(row.entry)),
  );

/** Tries all of a doctor's entries now, without waiting for their back-off. */
export function retryOutbox(owner: DoctorData): void {
  for (const { key } of owner.db.all<{ key: string }>`SELECT key FROM outbox GROUP BY key ORDER BY min(id)`) {
    drain(owner, key);
  }
}

export const isAnyWaiting = (db: Database, key: string): boolean =>
  db.get`SELECT 1 FROM outbox WHERE key = ${key}` !== undefined;

/**
 * Tries the oldest entry of a key now, or waits for it if it is just running. If it fails, this refuses: nothing may
 * overtake it.
 */
export async function finishOldest(owner: DoctorData, key: string): Promise<void> {
  const { db } = owner;
  drain(owner, key);
  const hasSucceeded = await running.get(queueOf(owner, key));
  if (hasSucceeded ?? !isAnyWaiting(db, key)) return;
  const error = db.value<string>`SELECT last_error FROM outbox WHERE key = ${key} ORDER BY id LIMIT 1`;
  const { code, detail } = readRefusal(error ?? '') ?? {};
  if (!code || code === 'service_outcome_unknown')
    refuse('service_not_sent', { reason: 'an earlier change' });
  refuse(code, detail);
}

/** Picks up what the last run of the application left undone. */
export function resumeOutboxes(): void {
  for (const doctor of heldDoctors()) withDatabase(doctor, retryOutbox);
}

export function stopOutboxes(): void {
  for (const timer of timers.values()) clearTimeout(timer);
  timers.clear();
}

/** `error` is the code of a refusal with its `detail`, or the message of a fault. */
export const listStuckEntries = (db: Database) =>
  db.all<{ id: number; kind: string; createdAt: string; error: string }>`
    SELECT id, kind, created_at AS createdAt, last_error AS error FROM outbox
    WHERE attempts >= ${STUCK_AFTER} ORDER BY id`.map((entry) => {
    const refusal = readRefusal(entry.error);
    if (!refusal) return { ...entry, detail: {}, canBePutAside: false };
    const { code, detail } = refusal;
    return { ...entry, error: code, detail, canBePutAside: findTask(entry.kind)?.finalRefusal === code };
  });

function readRefusal(error: string): Pick<Refusal, 'code' | 'detail'> | null {
  const { code, ...detail } = asObject(parseJson(error));
  return typeof code === 'string' ? { code: code as RefusalCode, detail } : null;
}

/** Gives up a stuck entry that was refused for good, and goes on with those that it has held back. */
export function putEntryAside(owner: DoctorData, id: number): void {
  const { doctor, db } = owner;
  if (!listStuckEntries(db).some((entry) => entry.id === id && entry.canBePutAside)) return;
  const key = db.value<string>`SELECT key FROM outbox WHERE id = ${id}`!;
  db.run`DELETE FROM outbox WHERE id = ${id}`;
  announce('outbox', doctor);
  drain(owner, key);
}

const queueOf = ({ doctor }: DoctorData, key: string) => `${doctor} ${key}`;
/** The queues whose first entry is running, each with whether it will have succeeded. */
const running = new Map<string, Promise<boolean> | undefined>();
/** The queues that wait for a retry. */
const timers = new Map<string, NodeJS.Timeout>();

/** Runs a key's entries until one fails. It stays synchronous as long as the tasks are. */
function drain(
  owner: DoctorData,
  key: string,
  known?: OutboxTask,
  report?: (row: Row, outcome: FirstAttempt<unknown>) => void,
): void {
  const { doctor, db } = owner;
  const queue = queueOf(owner, key);
  if (running.has(queue)) return;
  const held = heldUntil(doctor);
  if (held) return void held.then(() => withDatabase(doctor, (now) => drain(now, key, known)));
  clearTimeout(timers.get(queue));
  timers.delete(queue);
  const row = db.get<Row>`SELECT id, kind, entry, attempts FROM outbox WHERE key = ${key} ORDER BY id LIMIT 1`;
  if (!row) return;

  let isSlow = false;
  const succeed = (result: unknown) => {
    running.delete(queue);
    db.run`DELETE FROM outbox WHERE id = ${row.id}`;
    if (row.attempts >= STUCK_AFTER) announce('outbox', doctor);
    report?.(row, { done: true, result });
    // A long queue must leave an import its turn.
    const hold = isSlow && nextHold(doctor);
    if (hold) void hold.then(() => withDatabase(doctor, (now) => drain(now, key, known)));
    else drain(owner, key, known, report);
    return true;
  };
  const fail = (thrown: unknown) => {
    running.delete(queue);
    const error = thrown instanceof Error ? thrown.message : String(thrown);
    console.error(`[outbox] ${row.kind} of doctor ${doctor} failed and will be retried:`, error);
    report?.(row, { done: false, error });
    const delay = Math.min(FIRST_RETRY_MS * 2 ** row.attempts, LONGEST_RETRY_MS);
    const nextKey = (row.attempts + 1 >= STUCK_AFTER && ownKeyOf(row, thrown)) || key;
    const nextQueue = queueOf(owner, nextKey);
    clearTimeout(timers.get(nextQueue));
    const retry = () => withDatabase(doctor, (now) => drain(now, nextKey, known));
    timers.set(nextQueue, setTimeout(retry, delay).unref());
    const stored =
      thrown instanceof Refusal ? JSON.stringify({ ...thrown.detail, code: thrown.code }) : error;
    db.run`UPDATE outbox SET attempts = attempts + 1, last_error = ${stored}, key = ${nextKey} WHERE id = ${row.id}`;
    if (row.attempts + 1 === STUCK_AFTER) announce('outbox', doctor);
    if (nextKey !== key) drain(owner, key, known);
    return false;
  };

  running.set(queue, undefined);
  let result: unknown;
  try {
    const task = known?.kind === row.kind ? known : taskOf(row.kind);
    result = task.run(task.entry.parse(JSON.parse(row.entry)), owner);
  } catch (error) {
    fail(error);
    return;
  }
  if (result instanceof Promise) {
    isSlow = true;
    const end = noteWrite({ name: row.kind, doctor });
    const hasSucceeded = result.then(succeed, fail).catch((error) => {
      retryLater(doctor, error);
      return false;
    });
    running.set(queue, hasSucceeded);
    void hasSucceeded.finally(end);
  } else succeed(result);
}

/** An entry of an unknown kind stays: a newer version of the application may have written it. */
function taskOf(kind: string): OutboxTask {
  const task = findTask(kind);
  if (!task) throw new Error(`no feature handles "${kind}"`);
  return task;
}

const findTask = (kind: string): OutboxTask | undefined =>
  installedFeatures()
    .flatMap(({ outbox = [] }) => outbox)
    .find((each) => each.kind === kind);

function ownKeyOf({ kind, entry }: Row, error: unknown): string | null {
  const task = findTask(kind);
  const read = task?.ownKey && task.entry.safeParse(parseJson(entry));
  return read?.success ? task!.ownKey!(read.data, error) : null;
}

function withDatabase(doctor: DoctorCode, run: (owner: DoctorData) => void): void {
  if (!heldDoctors().includes(doctor)) return;
  try {
    run({ doctor, db: databaseOf(doctor) });
  } catch (error) {
    retryLater(doctor, error);
  }
}

/** The database may not exist yet, or lie on a drive that will be reconnected. */
function retryLater(doctor: DoctorCode, error: unknown): void {
  const isMissing = error instanceof Refusal && error.code === 'database_missing';
  if (!isMissing) console.error(`[outbox] the entries of doctor ${doctor} wait for the database:`, error);
  clearTimeout(timers.get(doctor));
  timers.set(doctor, setTimeout(() => withDatabase(doctor, retryOutbox), LONGEST_RETRY_MS).unref());
}
