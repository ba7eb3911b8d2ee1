import type { Desktop } from '#desktop/desktop.ts';
import { onChange } from '../core/events.ts';
import {
  getIsClient,
  getIsMulti,
  getLang,
  getOpenAtLogin,
  getSingleDbPath,
  getStoredUserPassword,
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
import { showAgain, showMainWindow } from './main-window.ts';
import type { OnlyOne } from './one-instance.ts';
import { saveAllWindows } from './save-before-close.ts';
import { forgetWindow, passwordsSettled, sessionOf } from './sessions.ts';

/** Starts the features, shows the first window, and stops them all in order at the end. */
export async function run(desktop: Desktop, only: OnlyOne, wantsDemo: boolean): Promise<void> {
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

  const isNewDemo = wantsDemo && isReadyForDemo();
  if (isNewDemo) answerFirstQuestions();
  // With a window, its first page creates the practice and shows how far it is.
  if (isNewDemo && !desktop.hasDisplay) await attempt('create the demo practice', createDemoPractice);
  if (!desktop.hasDisplay) {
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
  try {
    await showMainWindow(isNewDemo ? '/demo/new' : '/');
  } catch (error) {
    await stop();
    const hint = 'With the option --headless, Vuzo prints an address for any browser instead.';
    throw new Error(`No window could be opened. ${hint}\n${(error as Error).message}`, { cause: error });
  }
  // The program or Node.js may lie elsewhere than when the wish was made.
  if (getOpenAtLogin()) await attempt('open at login', () => desktop.system.openAtLogin(true));
  await attempt('show the tray icon', () =>
    desktop.system.showTray([
      { label: 'Vuzo', run: showAgain },
      { label: quitWord[getLang() ?? 'fr'], run: async () => (await saveAllWindows()) && quit() },
    ]),
  );
}

/** The tray speaks before any page has loaded its texts. */
const quitWord = { fr: 'Quitter', de: 'Beenden', en: 'Quit', lb: 'Zoumaachen' };

export async function answerWindow(window: string, call: string, input: unknown, doctor?: string) {
  await passwordsSettled();
  const { doctor: own, password: typed } = sessionOf(window);
  const asked = resolveDoctorOfCall(own, doctor);
  const password = asked && asked !== own ? (getStoredUserPassword(asked) ?? typed) : typed;
  return dispatch(call, input, { window, address: null, doctor: asked, password });
}

export function leaveWindow(window: string): void {
  forgetWindow(window);
  setCurrentPatient(window, null);
}

/** A feature that fails to start or stop says so and leaves the others alone. */
async function attempt(what: string, step: () => unknown): Promise<void> {
  try {
    await step();
  } catch (error) {
    console.error(`[vuzo] could not ${what}:`, error);
  }
}

function once(step: () => Promise<void>): () => Promise<void> {
  let running: Promise<void> | undefined;
  return () => {
    running ??= step();
    return running;
  };
}
