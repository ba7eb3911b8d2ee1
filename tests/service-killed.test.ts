import { type ChildProcess, spawn } from 'node:child_process';
import { once } from 'node:events';
import { existsSync, mkdtempSync, readdirSync, readFileSync, readlinkSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { setTimeout as wait } from 'node:timers/promises';
import { afterAll, beforeAll, expect, test, vi } from 'vitest';
import { companion } from '#backend/core/companion.ts';
import { writeFileAtomic, writeJson } from '#backend/core/files.ts';
import { freePort } from '#backend/server/testing-ports.ts';
import { addressIn } from './application.ts';
import { addPractice, served } from './practice.ts';

/** Set KILLS for a longer run. */
const kills = Number(process.env.KILLS ?? 6);
const program = join(import.meta.dirname, '..', 'dist', 'backend', 'main.mjs');

let top: string;
let data: string;
let port: number;
let application: ChildProcess;
let ask: (call: string, input?: object) => Promise<Record<string, unknown>>;

beforeAll(async () => {
  top = mkdtempSync(join(tmpdir(), 'vuzo-killed-'));
  data = join(top, 'vuzo');
  vi.stubEnv('VUZO_COMPANION', join(import.meta.dirname, '../stand-ins/companion/companion.ts'));
  vi.stubEnv('VUZO_COMPANION_STATE', join(top, 'companion'));
  port = await freePort();
  addPractice(data);
  writeJson(join(data, 'isServer.json'), { isServer: true });
  writeJson(join(data, 'multiPorts.json'), {
    [port]: { port, codePrestataire: served.code, serverToken: served.token },
  });
  writeFileAtomic(join(data, 'windows', 'Default', 'Local Storage', 'keys'), 'the key of an open payment');
});
afterAll(async () => {
  application.kill('SIGKILL');
  await companion(['service-control', 'stop'], null, 30_000);
  rmSync(top, { recursive: true, force: true });
});

/** Starts the application as a person would, and enters as a browser does. */
async function start(): Promise<void> {
  application = spawn(process.execPath, [program, '--headless', '--data', data], {
    env: { ...process.env, IS_TEST: '1' },
    stdio: ['ignore', 'pipe', 'inherit'],
  });
  const entrance = new URL(await addressIn(application.stdout!));
  const entered = await fetch(entrance);
  const cookie = entered.headers.get('set-cookie')!.split(';')[0]!;
  const [, window = ''] = /'vuzo-window', "([^"]+)"/.exec(await entered.text())!;
  ask = async (call, input = {}) => {
    const query = new URLSearchParams({ window, input: JSON.stringify(input) });
    return (await fetch(`${entrance.origin}/call/${call}?${query}`, { headers: { cookie } })).json();
  };
}

const serviceProcesses = (): number[] => {
  const file = join(top, 'companion', 'host.json');
  if (!existsSync(file)) return [];
  const { pid, backEnd } = JSON.parse(readFileSync(file, 'utf8'));
  return [pid, backEnd].filter(Boolean);
};

/** The processes that have a database open. */
const owners = () =>
  [application.pid!, ...serviceProcesses()].filter((pid) => {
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

const isAnswered = () =>
  fetch(`http://127.0.0.1:${port}/api/doctor/name`, { signal: AbortSignal.timeout(2000) }).then(
    async (answer) => (await answer.json()).code_prestataire === served.code,
    () => false,
  );

test.runIf(process.platform === 'linux')(
  'whenever a hand-over or the way back is killed, the next start has exactly one server',
  async () => {
    await start();
    const watch = setInterval(() => {
      if (owners().length > 1) twice.push(owners());
    }, 20);
    const twice: number[][] = [];
    const seen = { server: 0, serviceClient: 0 };
    for (let turn = 0; turn < kills; turn++) {
      const { role, state } = await ask('get-service-state');
      const isClient = role === 'serviceClient';
      const change = isClient
        ? ask('return-to-server')
        : ask('hand-over-to-service', { password: state === 'off' ? 'x' : null });
      const answered = change.catch(() => null);
      const moment = Math.random() * 6000;
      // The whole of it is done, or it is killed before.
      await Promise.race([wait(moment), once(application, 'exit')]);
      const isPowerCut = Math.random() < 0.3;
      application.kill('SIGKILL');
      if (isPowerCut) for (const pid of serviceProcesses()) tryKill(pid);
      await answered;
      await wait(Math.random() * 300);
      // Windows starts the service by itself.
      if (isPowerCut) await companion(['service-control', 'start'], null, 30_000);
      await start();
      const now = await ask('get-service-state');
      const label = `turn ${turn}: ${role} killed after ${Math.round(moment)} ms, ${isPowerCut ? 'all' : 'alone'}`;
      await vi.waitUntil(isAnswered, { timeout: 60_000, interval: 50 }).catch(() => {
        throw new Error(`${label}: nobody serves; ${JSON.stringify(now)}`);
      });
      expect(owners(), label).toHaveLength(1);
      const folder = now.role === 'server' ? data : `${data}-windows`;
      const keys = join(folder, 'windows', 'Default', 'Local Storage', 'keys');
      expect(readFileSync(keys, 'utf8'), label).toBe('the key of an open payment');
      seen[now.role as keyof typeof seen]++;
    }
    clearInterval(watch);
    expect(twice).toEqual([]);
    console.log(seen);
  },
);

function tryKill(pid: number): void {
  try {
    process.kill(pid, 'SIGKILL');
  } catch {}
}
