import { AsyncLocalStorage } from 'node:async_hooks';
import { setTimeout as wait } from 'node:timers/promises';
import type { DoctorCode } from '../core/data/doctor-code.ts';
import { refuse } from '../core/refusal.ts';
import { getDatabase } from './doctor-databases.ts';

/** How long an import waits for the writes that run. */
const LONGEST_WAIT_MS = 60_000;
/** As `Connection` sets it. */
const USUAL_TIMEOUT_MS = 5000;

/**
 * Runs work that writes to these doctors' databases from another process, in one long transaction. Meanwhile their
 * calls that write wait, without blocking anybody; reading goes on, and so do the other doctors. A second such work
 * for one of them begins when the first has ended.
 */
export async function holdWrites<Result>(
  doctors: readonly DoctorCode[],
  run: () => Promise<Result>,
  longestWaitMs = LONGEST_WAIT_MS,
): Promise<Result> {
  const released = Promise.withResolvers<void>();
  const hold: Hold = { doctors, released: released.promise, hasBegun: false };
  holds.add(hold);
  try {
    const deadline = performance.now() + longestWaitMs;
    for (;;) {
      const isTaken = doctors.some(heldUntil);
      const left = runningFor(hold);
      if (!isTaken && !left.length) break;
      if (performance.now() >= deadline) {
        if (isTaken) refuse('database_busy');
        refuse('writes_running', { running: left.map(({ name }) => name).join(', ') });
      }
      await wait(20);
    }
    hold.hasBegun = true;
    // What writes without a call fails at once, and is tried again: waiting for the lock would stop the whole back end.
    setTimeouts(doctors, 0);
    return await run();
  } finally {
    holds.delete(hold);
    if (hold.hasBegun) setTimeouts(doctors, USUAL_TIMEOUT_MS);
    released.resolve();
  }
}

/** Runs a call that may write, once no import holds its doctor's database. */
export async function runWrite<Result>(write: Writing, run: () => Promise<Result>): Promise<Result> {
  const caller = current.getStore();
  for (let hold = holdFor(write, caller); hold; hold = holdFor(write, caller)) await hold.released;
  const running = { ...write, first: caller && writes.has(caller) ? caller.first : {} };
  writes.add(running);
  try {
    return await current.run(running, run);
  } finally {
    writes.delete(running);
  }
}

/** Lets imports wait for work that will write. Returns a function to call when it has ended. */
export function noteWrite(write: Writing): () => void {
  const running = { ...write, first: {} };
  writes.add(running);
  return () => writes.delete(running);
}

/** Resolves when the import that writes to a doctor's database has ended. Undefined if there is none. */
export const heldUntil = (doctor: DoctorCode): Promise<void> | undefined =>
  [...holds].find(({ doctors, hasBegun }) => hasBegun && doctors.includes(doctor))?.released;

/** The same, also for one that still waits for the writes that run. */
export const nextHold = (doctor: DoctorCode): Promise<void> | undefined =>
  [...holds].find(({ doctors }) => doctors.includes(doctor))?.released;

interface Writing {
  name: string;
  doctor: DoctorCode | null;
  /** It may also write to colleagues' databases: itself or, if "asked", by inner writes that wait there. */
  others?: boolean | 'asked';
}
interface Write extends Writing {
  /** The same object for a call and all that it calls. */
  first: object;
}
interface Hold {
  doctors: readonly DoctorCode[];
  released: Promise<void>;
  hasBegun: boolean;
}

const holds = new Set<Hold>();
const writes = new Set<Write>();
const current = new AsyncLocalStorage<Write>();

const concerns = ({ doctors }: Hold, { doctor, others }: Writing): boolean =>
  others === true || (doctor !== null && doctors.includes(doctor));

const runningFor = (hold: Hold): Write[] => [...writes].filter((write) => concerns(hold, write));

/** An import that still waits for a call lets its inner calls pass, or both would wait for ever. */
const holdFor = (write: Writing, caller: Write | undefined): Hold | undefined =>
  [...holds].find(
    (hold) => concerns(hold, write) && !runningFor(hold).some(({ first }) => first === caller?.first),
  );

/** A database that was closed meanwhile opens again with the usual timeout, if it can be opened at all. */
function setTimeouts(doctors: readonly DoctorCode[], ms: number): void {
  for (const doctor of doctors) getDatabase(doctor)?.script(`PRAGMA busy_timeout = ${ms}`);
}
