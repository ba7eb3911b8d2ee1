import { setTimeout as wait } from 'node:timers/promises';
import type { DoctorCode } from './doctor-code.ts';
import { announce } from './events.ts';
import { Refusal } from './refusal.ts';

/** The state of long work, which any window can query. */
export interface WorkState {
  key: string;
  state: 'running' | 'done' | 'failed' | 'cancelled';
  /** The progress from 0 to 1, or null while the length is unknown. */
  part: number | null;
  /** The current step, as a code that the screen translates. */
  step: string | null;
  result: unknown;
  error: string | null;
}

interface Work {
  state: WorkState;
  abort: AbortController;
  done: Promise<unknown>;
}
const works = new Map<string, Work>();
const idOf = (key: string, doctor: DoctorCode | null) => `${doctor ?? ''} ${key}`;

/**
 * Runs long work once per key and doctor: a second call joins the running one. The progress and result stay available
 * to windows that ask later.
 */
export function work<Result>(
  key: string,
  doctor: DoctorCode | null,
  run: (tools: {
    progress(part: number | null, step?: string): void;
    signal: AbortSignal;
  }) => Promise<Result>,
): Promise<Result> {
  const running = works.get(idOf(key, doctor));
  if (running?.state.state === 'running') return running.done as Promise<Result>;

  const abort = new AbortController();
  const state: WorkState = { key, state: 'running', part: null, step: null, result: null, error: null };
  const update = (change: Partial<WorkState>) => {
    const shown = shownOf(state);
    Object.assign(state, change);
    if (shownOf(state) !== shown) announce('work', doctor, { key });
  };
  const done = run({
    progress: (part, step) => update({ part, step: step ?? state.step }),
    signal: abort.signal,
  }).then(
    (result) => {
      update({ state: 'done', part: 1, result });
      return result;
    },
    (error: Error) => {
      update({
        state: abort.signal.aborted ? 'cancelled' : 'failed',
        error: error instanceof Refusal ? error.code : error.message,
      });
      throw error;
    },
  );
  works.set(idOf(key, doctor), { state, abort, done });
  announce('work', doctor, { key });
  return done;
}

/** Progress is announced in whole percent, so that windows don't refetch for nothing. */
const shownOf = ({ state, part, step }: WorkState) => `${state} ${part && Math.round(part * 100)} ${step}`;

/** A doctor's work is visible only to that doctor; the installation's work is visible to all. */
function workOf(key: string, doctor: DoctorCode | null): Work | undefined {
  return works.get(idOf(key, doctor)) ?? works.get(idOf(key, null));
}

export const workState = (key: string, doctor: DoctorCode | null): WorkState | null =>
  workOf(key, doctor)?.state ?? null;

export function cancelWork(key: string, doctor: DoctorCode | null): void {
  workOf(key, doctor)?.abort.abort();
}

/** Cancels all work at shutdown, before the databases close. */
export async function stopWorks(): Promise<void> {
  const running = [...works.values()].filter(({ state }) => state.state === 'running');
  for (const { abort } of running) abort.abort();
  const ended = Promise.allSettled(running.map(({ done }) => done));
  // Work that ignores the signal must not block the shutdown.
  await Promise.race([ended, wait(5000)]);
}
