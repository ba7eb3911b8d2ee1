/*
 * Sends expensive requests to a practice server in the test's own process, so a timer here stands
 * still while the server computes. longestStall measures that standstill, which must stay below
 * 500 ms. The last test instead counts the log lines of refused requests.
 */
import { setTimeout as wait } from 'node:timers/promises';
import { afterAll, beforeAll, expect, onTestFinished, test, vi } from 'vitest';
import { readActivityLog } from '../core/calls/activity-log.ts';
import { withoutPersonalData } from '../core/calls/reports.ts';
import { createUser } from '../users/users.ts';
import { startTestServer } from './testing.ts';
import { floods } from './testing-floods.ts';

let practice: Awaited<ReturnType<typeof startTestServer>>;
beforeAll(async () => {
  practice = await startTestServer();
  await createUser(practice.doctors[0], 'chef');
});
afterAll(() => practice.stop());

/**
 * How long the back end answered nobody, as the best of three tries. A gap between two timer ticks counts only as far
 * as this process was computing, so that a busy machine doesn't fail the test.
 */
async function longestStall(step: () => unknown): Promise<number> {
  const now = () => ({ clock: performance.now(), cpu: process.cpuUsage().user / 1000 });
  let best = Infinity;
  // Another try follows only a slow one: stalls of 700 and then 300 ms return 300 without a third
  // run. The step may therefore run three times and must be repeatable.
  for (let tries = 0; tries < 3 && best > 500; tries++) {
    let longest = 0;
    let last = now();
    const ticks = setInterval(() => {
      const tick = now();
      // A gap of 800 ms with 30 ms of computing counts as 30.
      longest = Math.max(longest, Math.min(tick.clock - last.clock, tick.cpu - last.cpu));
      last = tick;
    }, 1);
    try {
      await step();
      // Lets one more tick fire. A synchronous step leaves no room for ticks while it runs, so its
      // stall shows only here.
      await wait(20);
    } finally {
      clearInterval(ticks);
    }
    best = Math.min(best, longest);
  }
  return best;
}

test.each(floods)('%s holds nobody up for half a second', async (_, status, prepare) => {
  const send = prepare({ ...practice.doctors[0], password: 'chef' });
  const log = vi.spyOn(console, 'log');
  onTestFinished(() => log.mockRestore());
  expect(await longestStall(async () => expect(await send()).toBe(status))).toBeLessThan(500);
  expect(log.mock.calls.join().length).toBeLessThan(1000);
});

test('a long log line is cleaned of e-mail addresses in linear time', async () => {
  expect(await longestStall(() => withoutPersonalData('a.'.repeat(100_000)))).toBeLessThan(500);
});

test('refused requests write a few short lines, and the next line counts the others', async () => {
  const { port, doctor } = practice.doctors[1];
  const knock = () =>
    fetch(`http://127.0.0.1:${port}/api/${'a'.repeat(7000)}`, {
      headers: { 'user-agent': 'b'.repeat(7000) },
    });
  const log = () => readActivityLog(new Date().toISOString().slice(0, 10), doctor);
  for (let sent = 0; sent < 200; sent++) expect((await knock()).status).toBe(403);
  expect(await log()).toHaveLength(20);
  expect(JSON.stringify(await log()).length).toBeLessThan(20_000);

  // Only Date.now is moved, so log() still reads today's file. Of the 200 requests 20 were
  // written, which leaves 180 for the next line to report.
  const clock = vi.spyOn(Date, 'now').mockReturnValue(Date.now() + 61_000);
  onTestFinished(() => clock.mockRestore());
  await knock();
  expect((await log()).at(-1)?.details).toMatchObject({ skippedBefore: 180 });
});
