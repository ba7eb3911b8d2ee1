/*
 * Kills the application at random moments of a hand-over or of the way back, sometimes together
 * with the service, and starts it again. After each turn the practice must answer, exactly one
 * process may have its database open, and the file of the windows must be where the new role looks
 * for it. The direction of a turn follows from the role that the previous one left, so the turns
 * build on each other.
 */
import { readdirSync, readFileSync, readlinkSync } from 'node:fs';
import { join } from 'node:path';
import { setTimeout as wait } from 'node:timers/promises';
import { afterAll, beforeAll, expect, test, vi } from 'vitest';
import { writeFileAtomic } from '#backend/core/files/files.ts';
import { companion } from '#backend/core/processes/companion.ts';
import { serviceComputer } from './service-computer.ts';

/** Set KILLS for a longer run. */
const kills = Number(process.env.KILLS ?? 6);

let computer: Awaited<ReturnType<typeof serviceComputer>>;
beforeAll(async () => {
  computer = await serviceComputer();
  const storage = join(computer.data, 'windows', 'Default', 'Local Storage');
  // A marker in the windows' storage, written before the first start. Each turn looks for it in
  // the folder of the current role, which shows that the windows' data moved along or stayed.
  writeFileAtomic(join(storage, 'keys'), 'the key of an open payment');
});
afterAll(() => computer.stop());

/** The processes that have a database open. */
const owners = () =>
  [computer.application().pid!, ...computer.serviceProcesses()].filter((pid) => {
    // A process can end between the listing and the reading, and a descriptor can be closed in the
    // meantime. Both count as not having the database open.
    try {
      return readdirSync(`/proc/${pid}/fd`).some((fd) => {
        try {
          return readlinkSync(`/proc/${pid}/fd/${fd}`).endsWith('/db.db');
        } catch {
          return false;
        }
      });
    } catch {
      return false;
    }
  });

test.runIf(process.platform === 'linux')(
  'whenever a hand-over or the way back is killed, the next start has exactly one server',
  async () => {
    await computer.start();
    // Looks every 20 ms for two owners at the same time, also in the middle of a change. The
    // callback can't run before `twice` is set, since a timer waits for the current code to
    // finish.
    const watch = setInterval(() => {
      if (owners().length > 1) twice.push(owners());
    }, 20);
    const twice: number[][] = [];
    const seen = { server: 0, serviceClient: 0 };
    for (let turn = 0; turn < kills; turn++) {
      const { role, state } = await computer.ask('get-service-state');
      const isClient = role === 'serviceClient';
      const change = isClient
        ? computer.ask('return-to-server')
        : computer.ask('hand-over-to-service', { password: state === 'off' ? 'x' : null });
      // The kill cuts the connection and makes the request fail. The handler is attached before
      // the wait, so that this failure is never an unhandled rejection.
      const answered = change.catch(() => null);
      const moment = Math.random() * 9000;
      // The whole of it is done, or it is killed before.
      await Promise.race([wait(moment), computer.ended()]);
      // In about three turns of ten the service's processes are killed too, as when the computer
      // loses power.
      const isPowerCut = Math.random() < 0.3;
      computer.application().kill('SIGKILL');
      if (isPowerCut) for (const pid of computer.serviceProcesses()) tryKill(pid);
      await answered;
      // A killed process takes a moment to be gone, and Windows to start.
      if (isPowerCut) await vi.waitUntil(() => !computer.serviceProcesses().some(isAlive), 10_000);
      else await wait(Math.random() * 300);
      // Windows starts the service by itself.
      if (isPowerCut) await companion(['service-control', 'start'], null, 30_000);
      await computer.start();
      const now = await computer.ask('get-service-state');
      const label = `turn ${turn}: ${role} killed after ${Math.round(moment)} ms, ${isPowerCut ? 'all' : 'alone'}`;
      await vi.waitUntil(computer.isAnswered, { timeout: 60_000, interval: 50 }).catch(() => {
        throw new Error(`${label}: nobody serves; ${JSON.stringify(now)}`);
      });
      expect(owners(), label).toHaveLength(1);
      // A server works in the data folder, a client of the service in its sibling that ends in
      // `-windows`.
      const folder = now.role === 'server' ? computer.data : `${computer.data}-windows`;
      const keys = join(folder, 'windows', 'Default', 'Local Storage', 'keys');
      expect(readFileSync(keys, 'utf8'), label).toBe('the key of an open payment');
      seen[now.role as keyof typeof seen]++;
    }
    clearInterval(watch);
    expect(twice).toEqual([]);
    console.log(seen);
  },
  kills * 60_000,
);

function tryKill(pid: number): void {
  try {
    process.kill(pid, 'SIGKILL');
  } catch {}
}

function isAlive(pid: number): boolean {
  try {
    // Signal 0 sends nothing: it throws when there is no such process, and gives true otherwise.
    return process.kill(pid, 0);
  } catch {
    return false;
  }
}
