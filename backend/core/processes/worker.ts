import { existsSync } from 'node:fs';
import { join } from 'node:path';
import { parentPort, Worker } from 'node:worker_threads';
import { RawJson } from '#desktop/raw-json.ts';
import { resourcesFolder } from '../files/resources.ts';
import { type Asked, answerTasks, askedTasks, TaskChannel, type Tasks } from './tasks.ts';

const IDLE_MS = 60_000;

/**
 * Runs the tasks of "backend/FEATURE/…/NAME.worker.ts" in a worker thread, so that the back end stays responsive:
 * `const history = askWorker<typeof tasks>('billing-history')`. The thread starts on first use and ends after an idle
 * minute.
 */
export function askWorker<Program extends Tasks>(name: string): Asked<Program> {
  let thread: Worker | undefined;
  let idle: NodeJS.Timeout | undefined;
  const channel = new TaskChannel((message) => thread?.postMessage(message));

  const fail = (error: Error) => {
    thread = undefined;
    channel.fail(error);
  };
  const start = () => {
    const started = new Worker(programFile(`${name}.worker.mjs`));
    started.on('message', (message) => {
      channel.receive(message);
      if (!channel.isIdle) return;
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

  return askedTasks((task, input) => {
    clearTimeout(idle);
    thread ??= start();
    thread.ref();
    return channel.ask(task, input);
  });
}

/** Encodes a worker's large answer as JSON bytes, which the main thread passes on without parsing or copying. */
export const encodeJson = (answer: unknown): Uint8Array => new TextEncoder().encode(JSON.stringify(answer));

/** Wraps the bytes of `encodeJson` as an operation's answer. */
export const rawJsonAnswer = <Answer>(json: Uint8Array): Answer => new RawJson(json) as Answer;

/** Called in the worker: serves the calls of `askWorker`. */
export function serveTasks<Program extends Tasks>(tasks: Program): Program {
  parentPort?.on(
    'message',
    answerTasks(tasks, (message, transfer) => parentPort?.postMessage(message, transfer ?? [])),
  );
  return tasks;
}

/** The bundle of a worker or child process is beside the built back end, or in dist/ when running from the sources. */
export function programFile(file: string): string {
  const beside = join(import.meta.dirname, file);
  return existsSync(beside) ? beside : join(resourcesFolder, '..', 'dist', 'backend', file);
}
