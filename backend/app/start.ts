import { existsSync, mkdirSync } from 'node:fs';
import { homedir } from 'node:os';
import { join, resolve } from 'node:path';
import type { Desktop } from '#desktop/desktop.ts';
import { openDesktop } from '#desktop/open.ts';
import { setUserDataFolder } from '../core/data/installation.ts';
import { setDesktop } from '../core/processes/desktop.ts';
import { dueDataFolder, openDataFolder } from './data-folder.ts';
import { startLog } from './log.ts';
import { mainWindowBounds, showAgain } from './main-window.ts';

export interface StartOptions {
  data?: string;
  headless?: boolean;
  demo?: boolean;
  /** Started by the Windows service, to serve the practice without a window. */
  service?: boolean;
  /** The file in which a dental program hands a patient over. */
  patient?: string;
}

/** Starts the one process that owns the databases, and opens the first window. */
export async function startBackEnd(options: StartOptions): Promise<void> {
  const server = dataFolderOf(options);
  mkdirSync(server, { recursive: true });
  if (options.service) {
    const { startService } = await import('./service-start.ts');
    return startService(server, screensFolder());
  }
  setUserDataFolder(dueDataFolder(server));

  if (options.patient) {
    const { answerTransferFile } = await import('../imaging/imaging.ts');
    const { exitCode, isInfoOnly } = answerTransferFile(options.patient);
    process.exitCode = exitCode;
    if (isInfoOnly) return;
  }

  let running: Desktop | undefined;
  const only = await openDataFolder(server, () => {
    // The second start may have brought a patient.
    running?.send('all', 'started-again', null);
    return showAgain();
  });
  if (!only) return;
  const dataFolder = only.folder;
  setUserDataFolder(dataFolder);
  startLog();

  const desktop = await openDesktop({
    screens: screensFolder(),
    dataFolder,
    startFolder: server,
    headless: options.headless ?? false,
    firstWindow: mainWindowBounds(),
    answer: (...call) => app.answerWindow(...call),
    onGone: (window) => app.leaveWindow(window),
  });
  setDesktop(desktop);
  running = desktop;
  // Imported late, so that the features load while the window's browser starts.
  const app = await import('./app.ts');
  await app.run(desktop, only, options.demo ?? false);
}

export const dataFolderOf = ({ data }: StartOptions): string => resolve(data ?? usualDataFolder());

function usualDataFolder(): string {
  const home = homedir();
  const parent =
    {
      win32: process.env.APPDATA ?? join(home, 'AppData', 'Roaming'),
      darwin: join(home, 'Library', 'Application Support'),
    }[process.platform as string] ??
    (process.env.XDG_CONFIG_HOME || join(home, '.config'));
  return join(parent, 'vuzo');
}

export function screensFolder(): string {
  const built = join(import.meta.dirname, '..', 'screens');
  return existsSync(join(built, 'index.html'))
    ? built
    : join(import.meta.dirname, '..', '..', 'dist', 'screens');
}
