/*
 * Builds the child program once, then starts real processes from it to check answers, reuse,
 * limits and restarts. Most tests go through `askProcess` or `keepProcess`; one plays the back end
 * itself, in a process that it can kill. The tasks pass their pid to a callback or return it, and
 * `isGone` then tells whether that process still exists. The build must come first, since each
 * test runs its output.
 */
import { spawn } from 'node:child_process';
import { once } from 'node:events';
import { mkdirSync, mkdtempSync, rmSync } from 'node:fs';
import { join, relative } from 'node:path';
import { setTimeout as wait } from 'node:timers/promises';
import { build } from 'vite';
import { afterAll, beforeAll, expect, onTestFinished, test, vi } from 'vitest';
import { askProcess, keepProcess, type ProcessOptions } from './process.ts';
import type { testTasks } from './testing-process.ts';

const top = join(import.meta.dirname, '../../..');
mkdirSync(join(top, '.data'), { recursive: true });
const outDir = mkdtempSync(join(top, '.data', 'child-'));
/**
 * Without the ending, because the process code appends `.child.mjs` to the name. The build
 * therefore has to call its output `testing.child.mjs`.
 */
const program = join(relative(import.meta.dirname, outDir), 'testing');

beforeAll(async () => {
  const entry = join(import.meta.dirname, 'testing-process.ts');
  const rolldownOptions = { output: { entryFileNames: 'testing.child.mjs' } };
  await build({
    configFile: false,
    root: top,
    logLevel: 'error',
    build: { ssr: entry, outDir, rolldownOptions },
  });
});
afterAll(() => rmSync(outDir, { recursive: true }));

const ask = (options: ProcessOptions) => askProcess<typeof testTasks>(program, options);
const isGone = (pid: number) => {
  try {
    // Signal 0 delivers nothing and only checks that the process exists. A live pid gives true,
    // hence false here; a missing one throws.
    return !process.kill(pid, 0);
  } catch {
    return true;
  }
};

test('a task calls back, refuses, and sees none of the back end’s secrets', async () => {
  vi.stubEnv('CLIENT_SECRET', 'secret');
  onTestFinished(() => void vi.unstubAllEnvs());
  const tasks = ask({ env: { GIVEN: 'yes' }, spareMs: 1000 });
  expect(await tasks.ask({ started: async () => 41 })).toBe(42);
  // Only message, stack, code and detail of an error cross the channel, so the code must survive
  // both directions: thrown in the callback here, rethrown in the child, and rejected here again.
  const failure = Object.assign(new Error('no'), { code: 'ENOSPC' });
  await expect(tasks.ask({ started: () => Promise.reject(failure) })).rejects.toMatchObject(failure);
  await expect(tasks.refuse()).rejects.toMatchObject({
    name: 'Refusal',
    code: 'too_large',
    detail: { maxBytes: 5 },
  });
  expect([await tasks.variable('GIVEN'), await tasks.variable('CLIENT_SECRET')]).toEqual(['yes', null]);
});

test('a process is used again until a task fails in it or spends it', async () => {
  const tasks = ask({ spareMs: 1000, isReused: true });
  const first = await tasks.pid(false);
  // The task reports itself spent before it answers, so this answer still comes from the first
  // process, which is then ended instead of kept.
  expect(await tasks.pid(true)).toBe(first);
  const second = await tasks.pid(false);
  expect(second).not.toBe(first);
  await expect(tasks.refuse()).rejects.toThrow();
  expect(await tasks.pid(false)).not.toBe(second);
  expect([isGone(first), isGone(second)]).toEqual([true, true]);
});

test('a task that computes without end, falls silent or takes all memory is killed', async () => {
  const pids: number[] = [];
  const started = async (pid: number) => pids.push(pid);
  const late = { code: 'ETIMEDOUT' };
  await expect(ask({ timeoutMs: 2000 }).spin({ started })).rejects.toMatchObject(late);
  // Neither work that gets on nor waiting for the back end counts as silence.
  const slowly = vi.fn(async (pid: number) => {
    await wait(3500);
    return started(pid);
  });
  // Both phases last 3500 ms, longer than the 3000 ms limit. Signs of life restart the timer in
  // the first, the running callback in the second; only the endless wait afterwards uses it up.
  await expect(ask({ silenceMs: 3000 }).workThenHang(3500, { started: slowly })).rejects.toMatchObject(late);
  expect(slowly).toHaveResolved();
  vi.spyOn(console, 'warn').mockImplementation(() => {});
  await expect(ask({ heapMb: 64 }).fillMemory()).rejects.toThrow('ended');
  expect(pids).toHaveLength(2);
  // Ending a process doesn't wait for its exit, so the pids are polled.
  await vi.waitUntil(() => pids.every(isGone), { timeout: 60_000 });
});

test('a task that computes without end ends with the back end', async () => {
  const program = join(outDir, 'testing.child.mjs');
  const question = { id: 1, task: 'spin', input: [], hasCallbacks: true };
  // The task calls back before it computes.
  const backEnd = spawn(process.execPath, [
    '-e',
    `const child = require('node:child_process').fork(${JSON.stringify(program)}, { serialization: 'advanced' });
    child.send(${JSON.stringify(question)});
    child.on('message', ({ of, id, input }) => of && child.send({ id, value: 0 }, () => console.log(input[0])));`,
  ]);
  const [pid] = await once(backEnd.stdout, 'data');
  // Gives the child time to receive the answer and enter the loop, where it can't handle a
  // disconnection any more. Only its watching thread can then end it.
  await wait(1500);
  backEnd.kill('SIGKILL');
  await vi.waitUntil(() => isGone(Number(pid)), { timeout: 60_000 });
});

test('a process that stays is started again after a crash, until it is stopped', async () => {
  vi.spyOn(console, 'error').mockImplementation(() => {});
  const pids: number[] = [];
  const started = async (pid: number) => pids.push(pid);
  // The first two runs crash and the third spins, so three pids mean two restarts, after pauses of
  // 1000 and 2000 ms.
  const stop = keepProcess<typeof testTasks>(program, {}, (tasks) =>
    pids.length < 2 ? tasks.crash({ started }) : tasks.spin({ started }),
  );
  await vi.waitUntil(() => pids.length === 3, { timeout: 60_000 });
  expect(isGone(pids[2]!)).toBe(false);
  stop();
  await vi.waitUntil(() => pids.every(isGone), { timeout: 60_000 });
  await wait(1500);
  expect(pids).toHaveLength(3);
});
