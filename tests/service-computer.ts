/*
 * Builds a practice in a temporary folder, runs the built application on it as a child process and
 * talks to its back end over HTTP. `start` must have finished before `ask` is of use, because
 * until then `call` answers null. Another `start` replaces both the child process and the session
 * that later calls go through. The companion's settings are put into `process.env`, from which the
 * child process takes its own environment.
 */
import { type ChildProcess, spawn } from 'node:child_process';
import { once } from 'node:events';
import { existsSync, mkdtempSync, readFileSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { writeJson } from '#backend/core/files/files.ts';
import { companion } from '#backend/core/processes/companion.ts';
import { freePort } from '#backend/server/testing-ports.ts';
import { addressIn } from './application.ts';
import { addPractice, served } from './practice.ts';

const top = join(import.meta.dirname, '..');

/** A practice server whose companion is the stand-in, for what needs no browser. */
export async function serviceComputer() {
  const folder = mkdtempSync(join(tmpdir(), 'vuzo-service-'));
  const data = join(folder, 'vuzo');
  const companionState = join(folder, 'companion');
  process.env.VUZO_COMPANION = join(top, 'stand-ins', 'companion', 'companion.ts');
  process.env.VUZO_COMPANION_STATE = companionState;
  const port = await freePort();
  addPractice(data);
  writeJson(join(data, 'isServer.json'), { isServer: true });
  writeJson(join(data, 'multiPorts.json'), {
    [port]: { port, codePrestataire: served.code, serverToken: served.token },
  });

  let application: ChildProcess;
  let call = async (_name: string, _input: object): Promise<unknown> => null;
  return {
    data,
    application: () => application,
    /** Starts the application as a person would, and enters as a browser does. */
    async start(): Promise<void> {
      const program = join(top, 'dist', 'backend', 'main.mjs');
      application = spawn(process.execPath, [program, '--headless', '--data', data], {
        env: { ...process.env, IS_TEST: '1' },
        stdio: ['ignore', 'pipe', 'inherit'],
      });
      // The address appears on the child's standard output, which is why that stream is piped
      // while errors go straight to the terminal.
      const entrance = new URL(await addressIn(application.stdout!));
      const entered = await fetch(entrance);
      const cookie = entered.headers.get('set-cookie')!.split(';')[0]!;
      // The page's text carries the id of its window, which goes back with the cookie in later
      // calls. Without a match `exec` gives null, and the start fails here.
      const [, window = ''] = /'vuzo-window', "([^"]+)"/.exec(await entered.text())!;
      call = async (name, input) => {
        const query = new URLSearchParams({ window, input: JSON.stringify(input) });
        const answer = await fetch(`${entrance.origin}/call/${name}?${query}`, { headers: { cookie } });
        // An empty body is read as null, since `JSON.parse` throws on an empty string.
        return JSON.parse((await answer.text()) || 'null');
      };
    },
    ask: (name: string, input: object = {}) => call(name, input) as Promise<Record<string, unknown>>,
    async ended(): Promise<void> {
      // A child that is already gone doesn't emit `exit` again, so waiting for it would never end.
      if (application.exitCode === null && application.signalCode === null) await once(application, 'exit');
    },
    /** Of the service: its host, and its back end. */
    serviceProcesses(): number[] {
      const file = join(companionState, 'host.json');
      if (!existsSync(file)) return [];
      const { pid, backEnd } = JSON.parse(readFileSync(file, 'utf8'));
      // A pid that isn't set is dropped, so callers can pass the rest to `process.kill`.
      return [pid, backEnd].filter(Boolean);
    },
    isAnswered: () =>
      fetch(`http://127.0.0.1:${port}/api/doctor/name`, { signal: AbortSignal.timeout(2000) }).then(
        async (answer) => (await answer.json()).code_prestataire === served.code,
        () => false,
      ),
    async stop(): Promise<void> {
      application.kill('SIGKILL');
      // The service outlives the application, so it is stopped separately, and before the folder
      // with its state is removed.
      await companion(['service-control', 'stop'], null, 30_000);
      rmSync(folder, { recursive: true, force: true });
    },
  };
}
