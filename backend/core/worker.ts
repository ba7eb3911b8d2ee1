import { existsSync } from 'node:fs';
import { join } from 'node:path';
import { parentPort, Worker } from 'node:worker_threads';
import { RawJson } from '#desktop/raw-json.ts';
import { Refusal } from './refusal.ts';
import { resourcesFolder } from './resources.ts';

/** The functions that a worker offers, by name. */
type Tasks = Record<string, (...input: never[]) => unknown>;
type Asked<Program extends Tasks> = {
  [Task in keyof Program]: (
    ...input: Parameters<Program[Task]>
  ) => Promise<Awaited<ReturnType<Program[Task]>>>;
};

interface Question {
  id: number;
  task: string;
  input: never[];
}
interface Answer {
  id: number;
  value?: unknown;
  error?: { code?: Refusal['code']; detail?: Refusal['detail']; message: string; stack?: string };
}

const IDLE_MS = 60_000;

/**
 * Runs the tasks of "backend/FEATURE/…/NAME.worker.ts" in a worker thread, so that the back end stays responsive:
 * `const history = askWorker<typeof tasks>('billing-history')`. The thread starts on first use and ends after an idle
 * minute.
 */
export function askWorker<Program extends Tasks>(name: string): Asked<Program> {
  const waiting = new Map<number, { resolve(value: unknown): void; reject(error: Error): void }>();
  let thread: Worker | undefined;
  let idle: NodeJS.Timeout | undefined;
  let asked = 0;

  const fail = (error: Error) => {
    thread = undefined;
    for (const { reject } of waiting.values()) reject(error);
    waiting.clear();
  };
  const start = () => {
    const started = new Worker(programFile(`${name}.worker.mjs`));
    started.on('message', ({ id, value, error }: Answer) => {
      const question = waiting.get(id);
      waiting.delete(id);
      if (error) question?.reject(errorOf(error));
      else question?.resolve(value);
      if (waiting.size) return;
      // An idle thread must not keep the process alive.
      started.unref();
      idle = setTimeout(() => {
        // A call that arrives while it terminates starts a new thread.
        thread = undefined;
        void started.terminate();
      }, IDLE_MS).unref();
    });
    started.on('error', fail);
    started.on('exit', () => started === thread && fail(new Error(`the worker ${name} ended`)));
    return started;
  };

  const ask = (task: string, input: unknown[]) =>
    new Promise((resolve, reject) => {
      clearTimeout(idle);
      thread ??= start();
      thread.ref();
      waiting.set(++asked, { resolve, reject });
      thread.postMessage({ id: asked, task, input });
    });
  return new Proxy({} as Asked<Program>, {
    get:
      (_, task: string) =>
      (...input: unknown[]) =>
        ask(task, input),
  });
}

/** Encodes a worker's large answer as JSON bytes, which the main thread passes on without parsing or copying. */
export const encodeJson = (answer: unknown): Uint8Array => new TextEncoder().encode(JSON.stringify(answer));

/** Wraps the bytes of `encodeJson` as an operation's answer. */
export const rawJsonAnswer = <Answer>(json: Uint8Array): Answer => new RawJson(json) as Answer;

/** Called in the worker: serves the calls of `askWorker`. */
export function serveTasks<Program extends Tasks>(tasks: Program): Program {
  parentPort?.on('message', async ({ id, task, input }: Question) => {
    try {
      const value = await tasks[task]!(...input);
      parentPort?.postMessage(
        { id, value },
        value instanceof Uint8Array ? [value.buffer as ArrayBuffer] : [],
      );
    } catch (thrown) {
      const { message, stack } = thrown as Error;
      const refusal = thrown instanceof Refusal ? { code: thrown.code, detail: thrown.detail } : undefined;
      parentPort?.postMessage({ id, error: { ...refusal, message, stack } });
    }
  });
  return tasks;
}

function errorOf({ code, detail, message, stack }: NonNullable<Answer['error']>): Error {
  return code ? new Refusal(code, detail) : Object.assign(new Error(message), { stack });
}

/** The bundle of a worker or child process is beside the built back end, or in dist/ when running from the sources. */
export function programFile(file: string): string {
  const beside = join(import.meta.dirname, file);
  return existsSync(beside) ? beside : join(resourcesFolder, '..', 'dist', 'backend', file);
}
