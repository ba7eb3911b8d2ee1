import { execFile, spawn } from 'node:child_process';
import { win32 } from 'node:path';
import { promisify } from 'node:util';
import { z } from 'zod';
import { defineSetting } from '../../core/data/installation.ts';
import { isThere } from '../../core/files/disk-answers.ts';

const DEFAULT_REGIBOX_EXE_PATH = 'C:\\Program Files\\Regibox\\Regibox.exe';

export const [getRegiboxLaunchConfig, setRegiboxLaunchConfig] = defineSetting(
  'regiboxLaunch',
  z.object({ enabled: z.boolean(), exePath: z.string() }),
  { enabled: false, exePath: DEFAULT_REGIBOX_EXE_PATH },
);

/** On Windows, starts the laboratories' delivery program with the application, unless it is running. */
export async function launchRegiboxProgram(): Promise<void> {
  const { enabled, exePath } = getRegiboxLaunchConfig();
  if (!enabled || process.platform !== 'win32') return;
  const log = (result: string) => console.log('[regibox] start with Vendaliss:', result, exePath);
  if (!(await isThere(exePath))) return log('missing');
  if (isProgramRunningInSession(await listTasks(), win32.basename(exePath))) return log('running');
  spawn(exePath, [], { cwd: win32.dirname(exePath), detached: true, stdio: 'ignore' })
    .on('spawn', () => log('started'))
    .on('error', (error) => log(error.message))
    .unref();
}

/** A failure gives an empty list: starting the program twice does less harm than not at all. */
function listTasks(): Promise<string> {
  const program = win32.join(process.env.SystemRoot ?? 'C:\\Windows', 'System32', 'tasklist.exe');
  const options = { windowsHide: true, timeout: 15_000, maxBuffer: 8 * 1024 ** 2 };
  return promisify(execFile)(program, ['/FO', 'CSV', '/NH'], options).then(
    ({ stdout }) => stdout,
    () => '',
  );
}

/** Reads the output of `tasklist`. Another user's copy of the program doesn't deliver to this one. */
export function isProgramRunningInSession(
  taskList: string,
  executable: string,
  ownId = process.pid,
): boolean {
  const tasks = taskList.split('\n').map((line) => line.trim().replace(/^"|"$/g, '').split('","'));
  const ownSession = tasks.find(([, id]) => id === String(ownId))?.[3];
  return tasks.some(
    ([image, , , session]) =>
      image?.toLowerCase() === executable.toLowerCase() && (ownSession ?? session) === session,
  );
}
