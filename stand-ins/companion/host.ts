import { type ChildProcess, spawn } from 'node:child_process';
import { closeSync, existsSync, openSync, readFileSync } from 'node:fs';
import { join } from 'node:path';
import { setTimeout as wait } from 'node:timers/promises';
import {
  type Host,
  type Registration,
  RUNNING,
  readState,
  removeState,
  STOP_PENDING,
  STOPPED,
  stateFile,
  writeState,
} from './state.ts';

/** The back end ends with this code to be started again. */
const RESTART = 76;
/** The waits after a first, second and later crash. */
const DELAYS_MS = [1000, 5000, 15_000, 60_000];
/** After so long a run, a crash counts as the first one again. */
const STEADY_MS = 600_000;

/** The service itself: runs the back end, starts it again after a crash, and ends it through its standard input. */
export async function runHost(): Promise<void> {
  const registration = readState<Registration>('service.json');
  if (!registration) return;
  noteHost({ state: RUNNING });
  let crashes = 0;
  for (;;) {
    const startedAt = Date.now();
    const code = await runBackEnd(registration);
    if (code === 0 || isStopping()) break;
    if (code === RESTART) continue;
    crashes = Date.now() - startedAt > STEADY_MS ? 1 : crashes + 1;
    const restartAt = Date.now() + DELAYS_MS[Math.min(crashes, DELAYS_MS.length) - 1]!;
    writeState('exit.json', { lastCrash: { at: Date.now(), restartAt } });
    noteHost({ state: STOPPED });
    removeState('start-now');
    while (Date.now() < restartAt && !isStopping() && !readState('start-now')) await wait(50);
    if (isStopping()) break;
    removeState('exit.json');
  }
  writeState('exit.json', { lastExit: { serviceError: 0, error: 0, message: '' } });
  removeState('host.json');
}

const noteHost = (host: Omit<Host, 'pid'>) => writeState('host.json', { pid: process.pid, ...host });
/** A service whose registration is gone serves nobody, such as one that a killed test has left. */
const isStopping = () => readState('stop') !== null || readState('service.json') === null;

async function runBackEnd({ app, data }: Registration): Promise<number | null> {
  const log = openSync(stateFile('service.log'), 'a');
  const [program, ...start] = startCommand(app);
  const child = spawn(program, [...start, '--service', '--data', data], { stdio: ['pipe', 'ignore', log] });
  closeSync(log);
  child.stdin?.on('error', () => {});
  const ended = new Promise<number | null>((resolve) => {
    child.once('error', () => resolve(null));
    child.once('exit', resolve);
  });
  noteHost({ state: RUNNING, backEnd: child.pid });
  const asking = askToQuit(child);
  const code = await ended;
  clearInterval(asking);
  return code;
}

function askToQuit(child: ChildProcess): NodeJS.Timeout {
  const timer = setInterval(() => {
    if (!isStopping()) return;
    clearInterval(timer);
    noteHost({ state: STOP_PENDING, backEnd: child.pid });
    child.stdin?.write('quit\n');
  }, 50);
  return timer;
}

/** As the package's start script: after an update the earlier version watches the new one. */
function startCommand(app: string): [string, ...string[]] {
  if (!existsSync(join(app, 'current'))) return [process.execPath, app];
  const [version = '', earlier] = readFileSync(join(app, 'current'), 'utf8').trim().split(/\s+/);
  const folder = join(app, 'versions', earlier ?? version);
  const program = join(folder, process.platform === 'win32' ? 'node.exe' : 'node');
  const main = join(folder, 'dist', 'backend', 'main.mjs');
  const update = earlier ? ['--after-update', version] : [];
  return [program, `--env-file=${join(folder, 'services.env')}`, main, ...update];
}
