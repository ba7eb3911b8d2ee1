import { spawn } from 'node:child_process';
import { existsSync, readFileSync } from 'node:fs';
import { basename, join } from 'node:path';
import { parseEnv } from 'node:util';

const startScripts: Partial<Record<NodeJS.Platform, string>> = {
  win32: 'Vuzo.cmd',
  darwin: join('MacOS', 'vuzo'),
};

/** The folder of the installed package, which holds one folder for each version. Null when started from the sources. */
export const programFolder: string | null = findProgramFolder();

function findProgramFolder(): string | null {
  // From "versions/0.1.0/dist/backend".
  const versions = join(import.meta.dirname, '..', '..', '..');
  const folder = join(versions, '..');
  return basename(versions) === 'versions' && existsSync(join(folder, 'current')) ? folder : null;
}

/** Under this name the system groups our windows in its taskbar, apart from the browser's own. */
export const applicationIdentity: string = /folvane/i.test(process.execPath)
  ? 'com.folvane.kestradolvan.app'
  : 'com.billing.kestradolvan.app';

/** The program that starts the application, with its first options. */
export const startCommand = (): string[] =>
  programFolder
    ? [join(programFolder, startScripts[process.platform] ?? 'vuzo')]
    : [process.execPath, ...process.argv.slice(1, 2)];

/** Starts the application again with the same options. The new process waits until this one has ended. */
export function startAgain(): void {
  const [program = '', ...rest] = startCommand();
  const detached = {
    detached: true,
    stdio: 'ignore',
    windowsHide: true,
    env: ownEnvironment(),
  } as const;
  const options = ownOptions(process.argv.slice(2));
  // Windows runs a script only through its shell, which takes the whole line as one text.
  const started = program.endsWith('.cmd')
    ? spawn([program, ...options].map((part) => `"${part}"`).join(' '), { ...detached, shell: true })
    : spawn(program, [...(programFolder ? [] : process.execArgv), ...rest, ...options], detached);
  started.unref();
}

/** Without the service addresses of this version's package: they would hide those of another one. */
export function ownEnvironment(): NodeJS.ProcessEnv {
  if (!programFolder) return process.env;
  const packaged = parseEnv(readFileSync(join(import.meta.dirname, '..', '..', 'services.env'), 'utf8'));
  return Object.fromEntries(Object.entries(process.env).filter(([name, value]) => packaged[name] !== value));
}

/** Without what the start script added. */
export function ownOptions(options: readonly string[]): string[] {
  const added = options.indexOf(AFTER_UPDATE);
  return added < 0 ? [...options] : options.toSpliced(added, 2);
}

/** The start script's option after an update: the new version's number. */
export const AFTER_UPDATE = '--after-update';

/** The exit code of a start that came while another one, still busy, held the data folder. */
export const DATA_HELD = 75;

export interface CurrentVersion {
  version: string;
  /** After an update, until the new version has started once. */
  earlier?: string;
}

/** What the start script will run. */
export function readCurrentVersion(folder: string): CurrentVersion {
  const [version = '', earlier] = readFileSync(join(folder, 'current'), 'utf8').trim().split(/\s+/);
  return { version, earlier };
}
