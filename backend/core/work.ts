import { setTimeout as wait } from 'node:timers/promises';
import type { DoctorCode } from './doctor-code.ts';
import { announce } from './events.ts';
import { Refusal } from './refusal.ts';

/** How a long work stands, as any window may ask and show it. */
export interface WorkState {
  key: string;
  state: 'running' | 'done' | 'failed' | 'cancelled';
  /** 0 to 1, or nothing while the length isn't known. */
  part: number | null;
  /** What is being done, as a code that the screen words. */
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
 * Runs a long work once per key and doctor: a second call finds the running one. Progress, end and result are kept for
 * windows that come later.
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
  const tell = (change: Partial<WorkState>) => {
    const shown = shownOf(state);
    Object.assign(state, change);
    if (shownOf(state) !== shown) announce('work', doctor, { key });
  };
  const done = run({
    progress: (part, step) => tell({ part, step: step ?? state.step }),
    signal: abort.signal,
  }).then(
    (result) => {
      tell({ state: 'done', part: 1, result });
      return result;
    },
    (error: Error) => {
      tell({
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

/** Steps of a thousandth would wake every window for nothing. */
const shownOf = ({ state, part, step }: WorkState) => `${state} ${part && Math.round(part * 100)} ${step}`;

/** A doctor's work is known to him alone; a work of the installation to everybody. */
function workOf(key: string, doctor: DoctorCode | null): Work | undefined {
  return works.get(idOf(key, doctor)) ?? works.get(idOf(key, null));
}

export const workState = (key: string, doctor: DoctorCode | null): WorkState | null =>
  workOf(key, doctor)?.state ?? null;

export function cancelWork(key: string, doctor: DoctorCode | null): void {
  workOf(key, doctor)?.abort.abort();
}

/** At the end of the back end: nothing goes on behind closed databases. */
export async function stopWorks(): Promise<void> {
  const running = [...works.values()].filter(({ state }) => state.state === 'running');
  for (const { abort } of running) abort.abort();
  const ended = Promise.allSettled(running.map(({ done }) => done));
  // One that doesn't hear of it must not keep the program, and with it the computer, from ending.
  await Promise.race([ended, wait(5000)]);
}
