import { type ChildProcess, spawn } from 'node:child_process';
import type { Socket } from 'node:net';
import { constants, setPriority } from 'node:os';
import { setTimeout as wait } from 'node:timers/promises';
import { Worker } from 'node:worker_threads';
import { type Asked, answerTasks, askedTasks, type FromTasks, TaskChannel, type Tasks } from './tasks.ts';
import { programFile } from './worker.ts';

export interface ProcessOptions {
  /** Kills a task that takes longer. */
  timeoutMs?: number;
  /** Kills a task that has neither called back nor called `reportAlive` for so long. */
  silenceMs?: number;
  heapMb?: number;
  /** Added to the system's own variables. The back end's environment holds the secrets of outside services. */
  env?: NodeJS.ProcessEnv;
  /** Kills the running tasks, and refuses further ones. */
  signal?: AbortSignal;
  /** Keeps a process ready for the next task, until none has come for so long. */
  spareMs?: number;
  /** That is the same process, warmed up by its earlier tasks, unless one has failed or called `reportSpent`. */
  isReused?: boolean;
}

/**
 * Runs each task of "backend/FEATURE/…/NAME.child.ts" in a process of its own, for what may hang, crash or take all
 * memory: `const display = askProcess<typeof tasks>('mail-display', { timeoutMs: 15_000 })`. The process is killed
 * after its answer. One that is killed at a limit rejects with the code "ETIMEDOUT". The last input may be an object of
 * functions, which the task calls back.
 */
export function askProcess<Program extends Tasks>(
  name: string,
  options: ProcessOptions,
): Asked<Program> & { warmUp(): void } {
  let spare: TaskProcess | undefined;
  let idle: NodeJS.Timeout | undefined;

  const warmUp = () => {
    clearTimeout(idle);
    // Not at once: the present answer leaves first.
    idle = setTimeout(() => {
      if (!spare?.isRunning) spare = new TaskProcess(name, options);
      spare.keepsAlive(false);
      idle = setTimeout(() => spare?.end(), options.spareMs).unref();
    }).unref();
  };
  const ask = async (task: string, input: unknown[]) => {
    options.signal?.throwIfAborted();
    const process = spare?.isRunning ? spare : new TaskProcess(name, options);
    spare = undefined;
    process.keepsAlive(true);
    let isFit = false;
    try {
      const answer = await process.ask(task, input);
      isFit = options.isReused === true && !process.isSpent;
      return answer;
    } finally {
      if (isFit && !spare) spare = process;
      else process.end();
      if (options.spareMs) warmUp();
    }
  };
  return Object.assign(askedTasks<Program>(ask), { warmUp });
}

const RESTART_MS = 1000;
const LONGEST_PAUSE_MS = 60_000;

/**
 * Keeps a task running that has no end, such as a receiver's, and starts it again after a crash:
 * `keepProcess<typeof tasks>('imaging-receiver', {}, (receiver) => receiver.listen(port, { received }))`. It ends with
 * the application, or when the returned function is called.
 */
export function keepProcess<Program extends Tasks>(
  name: string,
  options: ProcessOptions,
  run: (asked: Asked<Program>) => Promise<unknown>,
): () => void {
  const stopped = new AbortController();
  const { signal } = stopped;
  async function keep() {
    let pause = RESTART_MS;
    while (!signal.aborted) {
      const startedAt = performance.now();
      await run(askProcess<Program>(name, { ...options, signal })).catch(
        (error) => signal.aborted || console.error(`[${name}] starts again:`, error),
      );
      if (performance.now() - startedAt > LONGEST_PAUSE_MS) pause = RESTART_MS;
      await wait(pause, null, { signal, ref: false }).catch(() => {});
      pause = Math.min(pause * 2, LONGEST_PAUSE_MS);
    }
  }
  void keep();
  return () => stopped.abort();
}

/** Called in the child: serves the calls of `askProcess`. */
export function serveProcess<Program extends Tasks>(tasks: Program): Program {
  isServing = true;
  endWithParent();
  process.on(
    'message',
    answerTasks(tasks, (message) => process.send!(message)),
  );
  process.send?.('alive');
  return tasks;
}

/** Called in a child: it never outlives the back end, since the next one would write beside this process. */
export function endWithParent(): void {
  process.on('disconnect', () => process.kill(process.pid, 'SIGKILL'));
  new Worker(parentWatch, { eval: true, workerData: process.ppid }).unref();
}

/** In a thread of its own, because a task that computes without end never hears of the disconnection. */
const parentWatch = `const { workerData: parent } = require('node:worker_threads');
setInterval(() => {
  try {
    if (process.ppid === parent && process.kill(parent, 0)) return;
  } catch ({ code }) {
    if (code !== 'ESRCH') return;
  }
  process.kill(process.pid, 'SIGKILL');
}, 1000);`;

const SIGN_INTERVAL_MS = 1000;
let isServing = false;
let signedAt = 0;

/** Called in the child while a long task gets on, so that it isn't taken for one that hangs. Elsewhere it does nothing. */
export function reportAlive(): void {
  if (!isServing || performance.now() - signedAt < SIGN_INTERVAL_MS) return;
  signedAt = performance.now();
  process.send?.('alive');
}

/** Called in the child: another task should get a new process. */
export function reportSpent(): void {
  if (isServing) process.send?.('spent');
}

const systemVariables = ['SystemRoot', 'TEMP', 'TMP', 'TMPDIR', 'TZ'];

const LONGEST_START_MS = 60_000;

const running = new Set<ChildProcess>();
process.on('exit', () => {
  for (const child of running) child.kill('SIGKILL');
});

class TaskProcess {
  isRunning = true;
  isSpent = false;
  readonly #child: ChildProcess;
  readonly #channel: TaskChannel;
  /** Resolves when the program is loaded. On a busy computer that takes seconds, which are no task's fault. */
  readonly #loaded: Promise<unknown>;
  #silence: NodeJS.Timeout | undefined;

  constructor(
    readonly name: string,
    readonly options: ProcessOptions,
  ) {
    const { heapMb, env, signal } = options;
    const heap = heapMb ? [`--max-old-space-size=${heapMb}`] : [];
    const child = spawn(process.execPath, [...heap, programFile(`${name}.child.mjs`)], {
      env: {
        ...Object.fromEntries(systemVariables.map((variable) => [variable, process.env[variable]])),
        ...env,
      },
      serialization: 'advanced',
      stdio: ['ignore', 'ignore', 'pipe', 'ipc'],
      windowsHide: true,
    });
    this.#child = child;
    // A failed send shows as the end of the process.
    this.#channel = new TaskChannel((message) => child.connected && child.send(message, () => {}));
    this.#loaded = new Promise((resolve) => child.once('message', resolve));
    running.add(child);
    child.stderr!.on('data', (text) => console.warn(`[${name}]`, String(text).trimEnd()));
    child.on('message', (message: FromTasks | 'alive' | 'spent') => {
      this.#silence?.refresh();
      if (message === 'spent') this.isSpent = true;
      else if (message !== 'alive') this.#channel.receive(message);
    });
    child.on('error', (error) => this.end(error));
    child.on('exit', (exitCode, endedBy) => {
      running.delete(child);
      this.end(new Error(`the process ${name} ended (${endedBy ?? exitCode})`));
    });
    const abort = () => this.end(signal!.reason);
    signal?.addEventListener('abort', abort);
    child.on('exit', () => signal?.removeEventListener('abort', abort));
    try {
      // The practice's own calls go first.
      if (child.pid) setPriority(child.pid, constants.priority.PRIORITY_BELOW_NORMAL);
    } catch {
      // It works at any priority.
    }
  }

  /** Whether this process keeps the back end alive. */
  keepsAlive(isNeeded: boolean): void {
    const change = isNeeded ? 'ref' : 'unref';
    for (const handle of [this.#child, this.#child.channel, this.#child.stderr as Socket | null])
      handle?.[change]();
  }

  async ask(task: string, input: unknown[]): Promise<unknown> {
    const { timeoutMs, silenceMs } = this.options;
    const stop = (limit: string) =>
      this.end(
        Object.assign(new Error(`${this.name}: ${task} was stopped after ${limit}`), { code: 'ETIMEDOUT' }),
      );
    const checkSilence = () => {
      // While the back end answers a callback, the task can only wait.
      if (this.#channel.runningCallbacks) this.#silence!.refresh();
      else stop(`${silenceMs} ms of silence`);
    };
    const answer = this.#channel.ask(task, input);
    let timeout = setTimeout(stop, LONGEST_START_MS, 'a start without end');
    await Promise.race([this.#loaded, answer]).finally(() => clearTimeout(timeout));
    if (timeoutMs) timeout = setTimeout(stop, timeoutMs, `${timeoutMs} ms`);
    if (silenceMs) this.#silence = setTimeout(checkSilence, silenceMs);
    return answer.finally(() => {
      clearTimeout(timeout);
      clearTimeout(this.#silence);
    });
  }

  /** Doesn't wait for the exit: a process that waits for a broken disk only ends once the disk answers. */
  end(reason: Error = new Error('ended')): void {
    this.isRunning = false;
    this.#child.kill('SIGKILL');
    this.keepsAlive(false);
    this.#channel.fail(reason);
  }
}
