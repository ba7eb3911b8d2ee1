import { setImmediate as nextTurn, setTimeout as wait } from 'node:timers/promises';
import type { DoctorCode } from '../data/doctor-code.ts';
import { announce } from '../events.ts';
import { Refusal } from '../refusal.ts';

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
  /** Of a refusal. */
  errorDetail?: Refusal['detail'];
}

interface Work {
  /** What it is about, such as a folder. */
  about: string;
  state: WorkState;
  abort: AbortController;
  done: Promise<unknown>;
}
const works = new Map<string, Work>();
const idOf = (key: string, doctor: DoctorCode | null) => `${doctor ?? ''} ${key}`;

/** What a piece of work may yield: the part that is done, from 0 to 1, and the name of a new step. */
type Progress = { part: number | null; step?: string } | number | undefined;
/** Work that yields after each piece. Once it is cancelled, its next `yield` throws the refusal "cancelled". */
export type Pieces<Result = void> =
  Generator<Progress, Result, void> | AsyncGenerator<Progress, Result, void>;

interface Tools {
  progress(part: number | null, step?: string): void;
  signal: AbortSignal;
}

/**
 * Runs long work once per key and doctor: a second call joins the running one, or waits for its end if that is `about`
 * something else. The progress and result stay available to windows that ask later. A loop is a generator, which
 * `inPieces` runs; what only waits may be a promise.
 */
export function work<Result>(
  key: string,
  doctor: DoctorCode | null,
  run: (tools: Tools) => Promise<Result> | Pieces<Result>,
  about = '',
): Promise<Result> {
  const known = works.get(idOf(key, doctor));
  if (known?.state.state === 'running') {
    if (known.about === about) return known.done as Promise<Result>;
    const next = () => work(key, doctor, run, about);
    return known.done.then(next, next);
  }

  const abort = new AbortController();
  const state: WorkState = { key, state: 'running', part: null, step: null, result: null, error: null };
  const update = (change: Partial<WorkState>) => {
    const shown = shownOf(state);
    Object.assign(state, change);
    if (shownOf(state) !== shown) announce('work', doctor, { key });
  };
  const tools: Tools = {
    progress: (part, step) => update({ part, step: step ?? state.step }),
    signal: abort.signal,
  };
  const running = run(tools);
  const done = ('next' in running ? inPieces(() => running, tools) : running).then(
    (result) => {
      update({ state: 'done', part: 1, result });
      return result;
    },
    (error: Error) => {
      update({
        state: abort.signal.aborted ? 'cancelled' : 'failed',
        error: error instanceof Refusal ? error.code : error.message,
        ...(error instanceof Refusal && { errorDetail: error.detail }),
      });
      throw error;
    },
  );
  works.set(idOf(key, doctor), { about, state, abort, done });
  announce('work', doctor, { key });
  return done;
}

const LONGEST_TURN_MS = 10;
let turnStarted: number | undefined;

/** Many short works one after the other, such as one for each patient, share a turn until it is over. */
function timeOfTurn(): number {
  if (turnStarted === undefined) {
    turnStarted = performance.now();
    void nextTurn().then(() => {
      turnStarted = undefined;
    });
  }
  return performance.now() - turnStarted;
}

/** Runs work that yields after each piece, and lets other calls in between. */
export async function inPieces<Result>(
  run: () => Pieces<Result>,
  { progress, signal }: Partial<Tools> = {},
): Promise<Result> {
  const pieces = run();
  timeOfTurn();
  let piece = await pieces.next();
  while (!piece.done) {
    const { value } = piece;
    if (value !== undefined) {
      const { part, step = undefined } = typeof value === 'number' ? { part: value } : value;
      progress?.(part, step);
    }
    if (timeOfTurn() > LONGEST_TURN_MS) await nextTurn();
    piece = await (signal?.aborted ? pieces.throw(new Refusal('cancelled')) : pieces.next());
  }
  return piece.value;
}

/** Progress is announced in whole percent, so that windows don't refetch for nothing. */
const shownOf = ({ state, part, step }: WorkState) => `${state} ${part && Math.round(part * 100)} ${step}`;

/** A doctor's work is visible only to that doctor; the installation's work is visible to all. */
function workOf(key: string, doctor: DoctorCode | null): Work | undefined {
  return works.get(idOf(key, doctor)) ?? works.get(idOf(key, null));
}

export const workState = (key: string, doctor: DoctorCode | null): WorkState | null =>
  workOf(key, doctor)?.state ?? null;

/** Whether somebody's import, export or other long work would be cut off by a restart. */
export const isWorkRunning = (): boolean =>
  [...works.values()].some(({ state }) => state.state === 'running');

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
