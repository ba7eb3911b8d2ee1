/*
 * Serves tasks that end badly on purpose, or show what the child sees, to the tests of the process
 * code. Those that take a `Parent` report their pid through it before they crash or hang.
 */
import { setTimeout as wait } from 'node:timers/promises';
import { refuse } from '../refusal.ts';
import { reportAlive, reportSpent, serveProcess } from './process.ts';

interface Parent {
  started(pid: number): Promise<number>;
}

/** A child process for tests that watch how it ends. */
export const testTasks = serveProcess({
  refuse: () => refuse('too_large', { maxBytes: 5 }),
  variable: (name: string) => process.env[name] ?? null,
  ask: async (parent: Parent) => (await parent.started(process.pid)) + 1,
  pid: (isSpent: boolean) => {
    // Sent ahead of the answer, so the asking end knows it when it decides whether to keep the
    // process.
    if (isSpent) reportSpent();
    return process.pid;
  },
  async spin(parent: Parent) {
    await parent.started(process.pid);
    // Blocks the event loop, so no message or disconnection is handled from here on.
    for (;;);
  },
  async crash(parent: Parent) {
    await parent.started(process.pid);
    process.exit(3);
  },
  async fillMemory() {
    for (const all: unknown[] = []; ; ) all.push(new Array(1_000_000).fill(1));
  },
  /** Gets on for as long, then hangs. */
  async workThenHang(workMs: number, parent: Parent) {
    for (const end = performance.now() + workMs; performance.now() < end; await wait(50)) reportAlive();
    await parent.started(process.pid);
    await new Promise(() => {});
  },
});
