import { type ChildProcess, fork } from 'node:child_process';
import { availableParallelism, constants, setPriority } from 'node:os';
import type { RenderedContent } from '#shared/mail/mail.ts';
import { programFile } from '../../core/worker.ts';
import { MailError } from '../mail-error.ts';
import type { Segment } from '../mailboxes/mailbox.ts';

export type DisplayAnswer = { ok: true; content: RenderedContent } | { ok: false; error: string };

const MOST_RUNNING = Math.max(2, Math.min(4, availableParallelism() - 1));
const TIMEOUT_MS = 15_000;
const SPARE_IDLE_MS = 600_000;

let running = 0;
const waiting: (() => void)[] = [];
let spare: DisplayProcess | undefined;
let idle: NodeJS.Timeout | undefined;

/** Decodes and sanitises a message in a process that serves only this one, so that no message can stall the back end. */
export async function renderMessageContent(segments: Segment[]): Promise<RenderedContent> {
  if (!segments.length) return { body: '', css: '', links: [], text: '' };
  if (running < MOST_RUNNING) running++;
  else await new Promise<void>((resolve) => waiting.push(resolve));
  try {
    const display = spare?.child.connected ? spare : new DisplayProcess();
    spare = undefined;
    return await display.render(segments);
  } finally {
    const next = waiting.shift();
    if (next) next();
    else running--;
    warmUpDisplay();
  }
}

/** Keeps a process ready for the next message. It starts after the present answer has left. */
export function warmUpDisplay(): void {
  clearTimeout(idle);
  idle = setTimeout(() => {
    if (!spare?.child.connected) spare = new DisplayProcess();
    idle = setTimeout(stopSpareDisplay, SPARE_IDLE_MS).unref();
  }).unref();
}

export function stopSpareDisplay(): void {
  clearTimeout(idle);
  spare?.child.kill('SIGKILL');
  spare = undefined;
}

class DisplayProcess {
  readonly child: ChildProcess;
  /** Resolves with the reason when the process is gone. */
  readonly #ended: Promise<string>;

  constructor() {
    this.child = fork(programFile('mail-display.child.mjs'), {
      execArgv: ['--max-old-space-size=256'],
      // The environment holds the secrets of outside services.
      env: { SystemRoot: process.env.SystemRoot },
      serialization: 'advanced',
      stdio: ['ignore', 'ignore', 'pipe', 'ipc'],
    });
    let errors = '';
    this.child.stderr?.on('data', (chunk) => {
      errors = (errors + chunk).slice(0, 4096);
    });
    this.#ended = new Promise((resolve) => {
      this.child.on('error', ({ message }) =>
        resolve(`The message display process did not start: ${message}`),
      );
      this.child.on('close', (code, signal) => {
        const end = signal ? `was stopped (${signal})` : `ended (exit code ${code})`;
        const line = /^\s*((?:\w*Error\b|FATAL ERROR).{0,280})/m.exec(errors)?.[1];
        resolve(line ?? `The message display process ${end}`);
      });
    });
    try {
      if (this.child.pid) setPriority(this.child.pid, constants.priority.PRIORITY_BELOW_NORMAL);
    } catch {
      // It works at any priority.
    }
  }

  render(segments: Segment[]): Promise<RenderedContent> {
    let timer: NodeJS.Timeout;
    return new Promise<RenderedContent>((resolve, reject) => {
      const stop = (reason: string) => reject(new MailError('display', reason));
      timer = setTimeout(stop, TIMEOUT_MS, 'The message takes too long to display');
      void this.#ended.then(stop);
      this.child.once('message', (answer: DisplayAnswer) =>
        answer.ok ? resolve(answer.content) : stop(`The message could not be displayed (${answer.error})`),
      );
      // A failed send shows as the end of the process.
      this.child.send(segments, () => {});
    }).finally(() => {
      clearTimeout(timer);
      this.child.kill('SIGKILL');
    });
  }
}
