import type { ProcessOptions } from '#backend/core/processes/process.ts';
import { type Asked, askedTasks, type Tasks } from '#backend/core/processes/tasks.ts';
import { RawJson } from '#desktop/raw-json.ts';

/*
 * In place of backend/core/processes/worker.ts and process.ts: a page's worker runs the tasks itself. Each program is a
 * file of its own, loaded on first use.
 */

const programs = import.meta.glob<Record<string, unknown>>('../backend/**/*.{worker,child}.ts');
const byName = new Map(
  Object.entries(programs).map(([path, load]) => {
    const [, name = ''] = /^\.\.\/backend\/(.*)\.(worker|child)\.ts$/.exec(path) ?? [];
    return [name.replace(/\/(.*\/)?/, '-'), load];
  }),
);

const served = new WeakSet<object>();

export function serveTasks<Program extends Tasks>(tasks: Program): Program {
  served.add(tasks);
  return tasks;
}

export function askWorker<Program extends Tasks>(name: string): Asked<Program> {
  return askedTasks<Program>(async (task, input) => {
    const load = byName.get(name);
    if (!load) throw new Error(`the web demo has no program ${name}`);
    const tasks = Object.values(await load()).find((value) => served.has(Object(value))) as Tasks;
    return tasks[task]!(...(input as never[]));
  });
}

export const serveProcess = serveTasks;
export function askProcess<Program extends Tasks>(name: string, { env }: ProcessOptions) {
  // The program reads them when it loads.
  Object.assign(process.env, env);
  return Object.assign(askWorker<Program>(name), { warmUp() {} });
}

/** Receivers and watchers wait for devices and programs, which a page can't reach. */
export const keepProcess = () => () => {};
export const reportAlive = () => {};
export const reportSpent = () => {};

export const encodeJson = (answer: unknown): Uint8Array => new TextEncoder().encode(JSON.stringify(answer));
export const rawJsonAnswer = <Answer>(json: Uint8Array): Answer => new RawJson(json) as Answer;
export const programFile = (file: string) => file;
