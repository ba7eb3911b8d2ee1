import { spawn } from 'node:child_process';
import { constants, setPriority } from 'node:os';
import { join } from 'node:path';
import { UpdateError } from './release.ts';

/** What a version on trial tells the one that tries it. */
export type TrialMessage = { alive: true } | { passed: true } | { failed: string };

/** Migrating one large database takes minutes, in which the process can't report. */
const SILENCE_MS = 15 * 60_000;

/** Lets an unpacked version open the copied data and show its first page. Throws if it doesn't manage that. */
export async function tryVersion(
  versionFolder: string,
  data: string,
  signal: AbortSignal,
  silenceMs = SILENCE_MS,
): Promise<void> {
  const [program, main] = programOf(versionFolder);
  const child = spawn(program, [main, '--trial', '--data', data], {
    // Without the addresses of outside services it can reach none.
    env: Object.fromEntries(
      Object.entries(process.env).filter(([name]) => !/^(VUZO_(?!BROWSER)|E2E_)/.test(name)),
    ),
    stdio: ['ignore', 'ignore', 'pipe', 'ipc'],
    windowsHide: true,
  });
  let complaint = '';
  child.stderr!.setEncoding('utf8').on('data', (text) => {
    complaint = (complaint + text).slice(-2000);
  });
  try {
    // The practice's own calls go first.
    if (child.pid) setPriority(child.pid, constants.priority.PRIORITY_LOW);
  } catch {
    // It works at any priority.
  }
  const outcome = await new Promise<string | null>((resolve) => {
    const silence = setTimeout(() => resolve('it does not answer'), silenceMs);
    child.on('message', (message: TrialMessage) => {
      silence.refresh();
      if ('passed' in message) resolve(null);
      if ('failed' in message) resolve(message.failed);
    });
    child.on('error', (error) => resolve(error.message));
    signal.addEventListener('abort', () => resolve('the application ends'), { once: true });
    child.on('close', (code, signal) => resolve(`it ended (${signal ?? code}) ${complaint.trim()}`.trim()));
    child.on('close', () => clearTimeout(silence));
  });
  await endOf(child);
  if (outcome) throw new UpdateError('trial', outcome);
}

/** The Node.js of an unpacked version, and the file that it runs. */
export const programOf = (folder: string): [program: string, main: string] => [
  join(folder, process.platform === 'win32' ? 'node.exe' : 'node'),
  join(folder, 'dist', 'backend', 'main.mjs'),
];

function endOf(child: ReturnType<typeof spawn>): Promise<void> {
  return new Promise((resolve) => {
    if (child.exitCode !== null || child.signalCode !== null || !child.pid) return resolve();
    child.on('exit', () => resolve());
    child.kill('SIGKILL');
  });
}
