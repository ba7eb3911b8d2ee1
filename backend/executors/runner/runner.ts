import type { AiRun } from '#shared/tasks/ai-run.ts';
import type { ApiExecutor, PracticeTaskSettings } from '#shared/tasks/settings.ts';
import { keyHint } from '../../ai/ai.ts';
import { practiceOf } from '../../core/data/demo-practice.ts';
import type { DoctorCode } from '../../core/data/doctor-code.ts';
import { getIsClient, heldDoctors, isDoctorArchived } from '../../core/data/installation.ts';
import type { DoctorData } from '../../core/database.ts';
import { announce } from '../../core/events.ts';
import type { Call } from '../../core/operation.ts';
import { databaseOf } from '../../db/doctor-databases.ts';
import { changeTaskSettings, findTaskSettings } from '../../files/files.ts';
import { aiOperations, countAiRunsSince, trimOldAiRunSteps } from '../../tasks/tasks.ts';
import { asExecutor } from '../executor-call.ts';
import { type HelperStop, helperKey, keptHelpers, setAiHelper, stopOf } from './keys.ts';
import { type Outcome, TaskRun, type WorkedTask } from './task-run.ts';

const FAILURES_UNTIL_PAUSE = 3;
const SKIP_MS = 2 * 60_000;
const STOP_MS = 10_000;

/** What the runner knows of an executor while it works. A restart forgets it. */
interface Working {
  run: TaskRun | null;
  /** Resolves when the run has ended. */
  busy: Promise<unknown> | null;
  /** The doctors whose waiting tasks somebody wants done now, although the executor works only on request. */
  queue: ReadonlySet<DoctorCode>;
  isPicking: boolean;
  failures: number;
  nextTryAt: number;
}
const working = new Map<string, Working>();

function stateOf(executor: string): Working {
  if (!working.has(executor))
    working.set(executor, {
      run: null,
      busy: null,
      queue: new Set(),
      isPicking: false,
      failures: 0,
      nextTryAt: 0,
    });
  return working.get(executor)!;
}

/** Tasks whose claim has failed, and until when they are left alone. */
const skipped = new Map<string, number>();
const idOf = ({ doctor, uuid }: WorkedTask) => `${doctor}.${uuid}`;

/** The databases of this computer whose tasks the executors work at. */
const localDoctors = (): DoctorData[] =>
  getIsClient()
    ? []
    : practiceOf(heldDoctors()).flatMap((doctor) => {
        if (isDoctorArchived(doctor)) return [];
        try {
          return { doctor, db: databaseOf(doctor) };
        } catch {
          // One that can't be opened must not keep the others' tasks waiting.
          return [];
        }
      });

export const apiExecutors = ({ executors }: PracticeTaskSettings): ApiExecutor[] =>
  executors.filter((executor) => executor.kind === 'api');

const currentSettings = () => {
  const [data] = localDoctors();
  return data && findTaskSettings(data);
};

let ticking: Promise<void> | null = null;
let isWanted = false;

/** Looks at the waiting tasks once: now, or again after the present look. */
export async function lookAtQueue(): Promise<void> {
  if (ticking) {
    isWanted = true;
    return ticking;
  }
  ticking = pickAll()
    .catch((error) => console.error('[ai helpers] queue not looked at:', error))
    .finally(() => {
      ticking = null;
      if (isWanted) lookSoon();
      isWanted = false;
    });
  return ticking;
}

let soon: NodeJS.Timeout | undefined;
let isStarted = false;

/** Waits a moment, because tasks are often written several at once. */
export function lookSoon(afterMs = 1000): void {
  if (!isStarted || soon) return;
  soon = setTimeout(() => {
    soon = undefined;
    void lookAtQueue();
  }, afterMs);
  soon.unref();
}

export function startRunner(): void {
  isStarted = !getIsClient();
  // The practice's first windows come before the AI.
  lookSoon(20_000);
}

/** Gives the tasks in work back before the databases close. */
export async function stopRunner(): Promise<void> {
  isStarted = false;
  clearTimeout(soon);
  soon = undefined;
  // What is just being claimed must be given back too.
  await ticking;
  for (const { run } of working.values()) run?.stop('closing');
  await Promise.all([...working.values()].map(({ busy }) => busy));
  working.clear();
}

export function trimJournals(): void {
  for (const { db } of localDoctors()) trimOldAiRunSteps(db);
}

async function pickAll(): Promise<void> {
  const settings = currentSettings();
  if (!settings) return;
  const helpers = apiExecutors(settings);
  for (const uuid of new Set([...working.keys(), ...keptHelpers()]))
    if (!helpers.some((helper) => helper.uuid === uuid)) forgetHelper(uuid);
  if (!settings.enabled) return;
  await Promise.all(
    helpers.map(async (helper) => {
      const state = stateOf(helper.uuid);
      if (state.run || state.isPicking || !(helper.mode === 'auto' || state.queue.size)) return;
      if (Date.now() < state.nextTryAt) return lookSoon(state.nextTryAt - Date.now() + 50);
      if (!helper.model || !helperKey(helper.uuid) || runsToday(helper.uuid) >= helper.limits.perDay) {
        state.queue = new Set();
        return;
      }
      state.isPicking = true;
      const { queue } = state;
      try {
        const next = await nextTask(helper.uuid, helper.mode === 'auto' ? null : queue);
        if (next) await startTask(helper, next, next.title);
        // Somebody may have asked for further doctors meanwhile.
        else if (state.queue === queue) state.queue = new Set();
      } catch (error) {
        console.error('[ai helpers] next task not started:', (error as { code?: string }).code ?? error);
      } finally {
        state.isPicking = false;
      }
    }),
  );
}

/** The oldest task that waits for an executor, of these doctors or of all. */
async function nextTask(executor: string, doctors: ReadonlySet<DoctorCode> | null) {
  const asked = localDoctors().filter(({ doctor }) => !doctors || doctors.has(doctor));
  const waiting = await Promise.all(
    asked.map(({ doctor }) =>
      asExecutor(executor, doctor, (call) =>
        call.ask(aiOperations['list-waiting-ai-tasks'], { limit: 5 }),
      ).then(({ tasks }) => tasks.map(({ uuid, title, createdAt }) => ({ doctor, uuid, title, createdAt }))),
    ),
  );
  const now = Date.now();
  for (const [task, until] of skipped) if (until <= now) skipped.delete(task);
  return waiting
    .flat()
    .filter((task) => !skipped.has(idOf(task)))
    .sort((one, other) => one.createdAt.localeCompare(other.createdAt))[0];
}

/** Resolves once the task is claimed, with whether it was. The work goes on by itself. */
export function startTask(helper: ApiExecutor, task: WorkedTask, title = ''): Promise<boolean> {
  const state = stateOf(helper.uuid);
  const key = helperKey(helper.uuid);
  if (!key || !helper.model || state.busy) return Promise.resolve(false);
  return new Promise((resolve) => {
    const busy = asExecutor(helper.uuid, null, async (call) => {
      const run = new TaskRun(helper, key, task, title, call);
      state.run = run;
      announceHelpers();
      const claimed = await run.claim(() => resolve(true));
      if (!claimed) skipped.set(idOf(task), Date.now() + SKIP_MS);
      if (claimed) countOutcome(helper, await run.work(claimed));
    })
      .catch((error) => console.error('[ai helpers] run failed:', (error as { code?: string }).code ?? error))
      .finally(() => {
        resolve(false);
        Object.assign(state, { run: null, busy: null });
        announceHelpers();
        lookSoon();
      });
    state.busy = busy;
  });
}

/** After three failures in a row, somebody has to look at it. */
function countOutcome({ uuid }: ApiExecutor, outcome: Outcome): void {
  const state = stateOf(uuid);
  if (outcome.kind === 'finished') {
    Object.assign(state, { failures: 0, nextTryAt: 0 });
    if (stopOf(uuid)) setAiHelper(uuid, { stop: null });
  } else if (outcome.kind === 'failed') {
    state.failures++;
    state.nextTryAt = Date.now() + 5000 * state.failures;
    if (state.failures < FAILURES_UNTIL_PAUSE) return;
    Object.assign(state, { failures: 0, queue: new Set() });
    pause(uuid, { reason: 'errors', detail: outcome.error });
  }
}

function pause(uuid: string, why: Pick<HelperStop, 'reason' | 'detail'>): void {
  setAiHelper(uuid, { stop: { ...why, at: new Date().toISOString() } });
  const [data] = localDoctors();
  const settings = currentSettings();
  const helper = settings && apiExecutors(settings).find((each) => each.uuid === uuid);
  if (data && helper?.mode === 'auto')
    changeTaskSettings(data, { kind: 'executor-update', executorUuid: uuid, mode: 'manual' }, 'not_found');
}

/** Works through what waits at these doctors, although the executor works only on request. */
export async function workThroughQueue({ uuid }: ApiExecutor, doctors: readonly DoctorCode[]): Promise<void> {
  const state = stateOf(uuid);
  Object.assign(state, { queue: new Set([...state.queue, ...doctors]), nextTryAt: 0 });
  await lookAtQueue();
}

export const isBusy = ({ uuid }: ApiExecutor): boolean => {
  const { busy, isPicking } = stateOf(uuid);
  return !!busy || isPicking;
};

export const forgetSkipped = (task: WorkedTask): void => void skipped.delete(idOf(task));

/** Stops an executor. A task that was named only stops the work at that one. */
export async function stopHelper({ uuid }: ApiExecutor, task?: WorkedTask): Promise<void> {
  const state = stateOf(uuid);
  if (task && (!state.run || idOf(state.run.task) !== idOf(task))) return;
  state.queue = new Set();
  state.run?.stop('person');
  await Promise.race([state.busy, new Promise((resolve) => setTimeout(resolve, STOP_MS).unref())]);
  pause(uuid, { reason: 'stopped', detail: null });
}

/** The executor was deleted: its run ends, and its key goes. */
export function forgetHelper(uuid: string): void {
  const state = working.get(uuid);
  state?.run?.stop('person');
  if (!state?.busy) working.delete(uuid);
  if (keptHelpers().includes(uuid)) setAiHelper(uuid, null);
}

/** Somebody has switched an executor on or off in the settings. */
export function followMode({ uuid, mode }: ApiExecutor): void {
  const state = stateOf(uuid);
  if (mode === 'manual') state.queue = new Set();
  else {
    Object.assign(state, { failures: 0, nextTryAt: 0 });
    if (stopOf(uuid)) setAiHelper(uuid, { stop: null });
  }
}

export const announceHelpers = (): void => announce('aiHelpers', null);

export interface AiHelperState {
  executorUuid: string;
  keyHint: string | null;
  /** The title is only for those who may see the doctor's tasks. */
  working: { doctorCode: string; uuid: string; title: string | null; startedAt: string } | null;
  queue: boolean;
  stop: HelperStop | null;
  today: number;
  waiting: number;
  /** The newest runs at the doctors whose tasks the caller may see. */
  journal: AiRun[];
}

export async function helperState({ uuid }: ApiExecutor, call: Call): Promise<AiHelperState> {
  const journals = (await call.ofPractice(aiOperations['list-ai-runs'], { executor: uuid })).answers;
  const { run, queue } = stateOf(uuid);
  const key = helperKey(uuid);
  const waiting = await Promise.all(
    localDoctors().map(({ doctor }) =>
      asExecutor(uuid, doctor, (call) => call.ask(aiOperations['list-waiting-ai-tasks'], { limit: 1 })).then(
        (answer) => answer.waiting,
        () => 0,
      ),
    ),
  );
  return {
    executorUuid: uuid,
    keyHint: key && keyHint(key),
    working: run && {
      ...{ doctorCode: run.task.doctor, uuid: run.task.uuid },
      title: journals.some(({ doctor }) => doctor === run.task.doctor) ? run.title : null,
      startedAt: run.startedAt,
    },
    queue: queue.size > 0,
    stop: stopOf(uuid),
    today: runsToday(uuid),
    waiting: waiting.reduce((sum, count) => sum + count, 0),
    journal: journals
      .flatMap(({ answer }) => answer.runs)
      .sort((one, other) => other.startedAt.localeCompare(one.startedAt) || other.id - one.id)
      .slice(0, 10),
  };
}

export function runsToday(executor: string): number {
  const midnight = new Date(new Date().setHours(0, 0, 0, 0)).toISOString();
  return localDoctors().reduce((sum, { db }) => sum + countAiRunsSince(db, executor, midnight), 0);
}
