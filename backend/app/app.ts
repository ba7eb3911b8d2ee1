import { existsSync, mkdirSync } from 'node:fs';
import { homedir } from 'node:os';
import { join, resolve } from 'node:path';
import type { Desktop } from '#desktop/desktop.ts';
import { openDesktop } from '#desktop/open.ts';
import { setDesktop } from '../core/desktop.ts';
import { onChange } from '../core/events.ts';
import {
  getIsClient,
  getIsMulti,
  getLang,
  getSingleDbPath,
  getStoredUserPassword,
  getWindowSize,
  setUserDataFolder,
  setWindowSize,
} from '../core/installation.ts';
import { stopJobs } from '../core/jobs.ts';
import { reportError } from '../core/reports.ts';
import { stopWorks } from '../core/work.ts';
import { detectAndSetDbUsbDrive } from '../db/data-folder.ts';
import { closeAllDatabases } from '../db/doctor-databases.ts';
import { answerFirstQuestions, createDemoPractice, isReadyForDemo } from '../demo/demo.ts';
import { features } from '../features.ts';
import { setCurrentPatient } from '../patients/patients.ts';
import { dispatch } from './dispatch.ts';
import { resolveDoctorOfCall } from './doctor-of-call.ts';
import { startLog } from './log.ts';
import { beTheOnlyOne } from './one-instance.ts';
import { saveAllWindows, saveBeforeClose } from './save-before-close.ts';
import { forgetWindow, passwordsSettled, sessionOf } from './sessions.ts';

export interface StartOptions {
  data?: string;
  headless?: boolean;
  demo?: boolean;
}

/** Starts the one process that owns the databases, and opens the first window. */
export async function startBackEnd(options: StartOptions): Promise<void> {
  const dataFolder = resolve(options.data ?? usualDataFolder());
  mkdirSync(dataFolder, { recursive: true });
  setUserDataFolder(dataFolder);

  let show = () => 'its window is about to open';
  const only = await beTheOnlyOne(dataFolder, () => show());
  if (!only) return;

  startLog();

  const desktop = await openDesktop({
    screens: screensFolder(),
    dataFolder,
    headless: options.headless ?? false,
    onGone: (window) => {
      forgetWindow(window);
      setCurrentPatient(window, null);
    },
    answer: async (window, call, input, doctor) => {
      await passwordsSettled();
      const { doctor: own, password: typed } = sessionOf(window);
      const asked = resolveDoctorOfCall(own, doctor);
      const password = asked && asked !== own ? (getStoredUserPassword(asked) ?? typed) : typed;
      return dispatch(call, input, { window, address: null, doctor: asked, password });
    },
  });
  setDesktop(desktop);
  onChange((change) => desktop.send('all', 'change', change));

  const stop = once(async () => {
    only.leave();
    stopJobs();
    for (const feature of [...features].reverse()) await attempt('stop', () => feature.stop?.());
    await stopWorks();
    await attempt('close the windows', () => desktop.close());
    await attempt('close the databases', closeAllDatabases);
    only.release();
  });
  const quit = () => void stop().finally(() => process.exit(0));
  for (const signal of ['SIGINT', 'SIGTERM', 'SIGHUP'] as const) {
    process.on(signal, quit);
  }

  // A fault that nobody caught must not take a whole practice's work down with it.
  for (const event of ['uncaughtException', 'unhandledRejection'] as const) {
    process.on(event, (error) => {
      console.error('[vuzo] an unexpected fault:', error);
      reportError(error, event);
    });
  }

  if (!getIsClient() && !getIsMulti()) {
    await attempt('look for the data on removable drives', async () =>
      detectAndSetDbUsbDrive(getSingleDbPath(), await desktop.system.removableDrives()),
    );
  }
  for (const feature of features) await attempt('start', () => feature.start?.());

  const isNewDemo = options.demo && isReadyForDemo();
  if (isNewDemo) answerFirstQuestions();
  // With a window, its first page creates the practice and shows how far it is.
  if (isNewDemo && !desktop.hasDisplay) await attempt('create the demo practice', createDemoPractice);
  if (!desktop.hasDisplay) {
    show = () => 'it has no window, and told the address for a browser when it started';
    // Not by the console, whose words are kept in the log: this address lets in whoever has it.
    process.stdout.write(`Vuzo runs. Open it in a browser: ${desktop.address()}\n`);
    return;
  }
  // On macOS a program stays in its bar until somebody ends it there.
  if (process.platform !== 'darwin') desktop.windows.onAllClosed(quit);
  desktop.system.onSessionEnd(async () => {
    await saveAllWindows();
    await stop();
  });
  show = () => {
    void showMainWindow(desktop);
    return 'its window is shown';
  };
  try {
    await showMainWindow(desktop, isNewDemo ? '/demo/new' : '/');
  } catch (error) {
    await stop();
    const hint = 'With the option --headless, Vuzo prints an address for any browser instead.';
    throw new Error(`No window could be opened. ${hint}\n${(error as Error).message}`, { cause: error });
  }
  await attempt('show the tray icon', () =>
    desktop.system.showTray([
      { label: 'Vuzo', run: show },
      { label: quitWord[getLang() ?? 'fr'], run: async () => (await saveAllWindows()) && quit() },
    ]),
  );
}

/** The tray speaks before any page has loaded its texts. */
const quitWord = { fr: 'Quitter', de: 'Beenden', en: 'Quit', lb: 'Zoumaachen' };

let opening: Promise<void> | undefined;

async function showMainWindow(desktop: Desktop, path = '/'): Promise<void> {
  const [open] = desktop.windows.list();
  if (open) return open.show();
  // An impatient user starts the program again before its window is there.
  opening ??= openMainWindow(desktop, path).finally(() => {
    opening = undefined;
  });
  return opening;
}

async function openMainWindow(desktop: Desktop, path: string): Promise<void> {
  const place = { left: numberOf(process.env.WINDOW_X), top: numberOf(process.env.WINDOW_Y) };
  const window = await desktop.windows.open({ path, ...getWindowSize(), ...place });
  saveBeforeClose(window);
  let resting: NodeJS.Timeout | undefined;
  window.onResize(({ width, height }) => {
    clearTimeout(resting);
    if (width > 640 && height > 480) resting = setTimeout(setWindowSize, 1000, { width, height }).unref();
  });
}

/** A feature that fails to start or stop says so and leaves the others alone. */
async function attempt(what: string, step: () => unknown): Promise<void> {
  try {
    await step();
  } catch (error) {
    console.error(`[vuzo] could not ${what}:`, error);
  }
}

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

function screensFolder(): string {
  const built = join(import.meta.dirname, '..', 'screens');
  return existsSync(join(built, 'index.html'))
    ? built
    : join(import.meta.dirname, '..', '..', 'dist', 'screens');
}

const numberOf = (text: string | undefined) =>
  text && Number.isFinite(Number(text)) ? Number(text) : undefined;

function once(step: () => Promise<void>): () => Promise<void> {
  let running: Promise<void> | undefined;
  return () => {
    running ??= step();
    return running;
  };
}
