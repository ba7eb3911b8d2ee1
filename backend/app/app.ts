import { setTimeout as wait } from 'node:timers/promises';
import { NO_BROWSER, UNDRIVEN_BROWSER } from '#desktop/browser.ts';
import type { Desktop } from '#desktop/desktop.ts';
import type { Transfer } from '#desktop/file-answer.ts';
import { flushActivityLog } from '../core/calls/activity-log.ts';
import { reportError } from '../core/calls/reports.ts';
import { getIsClient, getIsMulti, getIsServer, getLang, getSingleDbPath } from '../core/data/installation.ts';
import { onChange } from '../core/events.ts';
import { type Feature, installFeatures, type Lifecycle } from '../core/feature.ts';
import { schedule, stopJobs } from '../core/processes/jobs.ts';
import { isService } from '../core/processes/service-mode.ts';
import { stopWorks } from '../core/processes/work.ts';
import { asColleaguesRefusal } from '../core/refusal.ts';
import { detectAndSetDbUsbDrive } from '../db/data-folder.ts';
import { closeAllDatabases } from '../db/doctor-databases.ts';
import { resumeOutboxes, stopOutboxes } from '../db/outbox.ts';
import { answerFirstQuestions, createDemoPractice, isReadyForDemo } from '../demo/demo.ts';
import { features } from '../features.ts';
import { practiceClient } from '../network/practice-client.ts';
import { trustSystemAuthorities } from '../network/system-authorities.ts';
import { countOtherComputers } from '../server/other-computers.ts';
import { practiceServer, startPracticeServer } from '../server/practice-server.ts';
import { windowChannel } from '../server/window-channel.ts';
import { passwordsSettled, sessionKeyOf, sessionOf } from '../sessions/sessions.ts';
import { checkFirstStart, confirmFirstStart } from '../updates/updates.ts';
import { leaveToService } from '../windows-service/hand-over/leave.ts';
import { changeHandOver } from '../windows-service/hand-over/record.ts';
import { saveAllWindows } from '../workstation/save-before-close.ts';
import { getOpenAtLogin } from '../workstation/settings.ts';
import { dispatch, findPasswordAt, runCall, runOperation } from './dispatch.ts';
import { resolveDoctorOfCall } from './doctor-of-call.ts';
import { exit } from './exit.ts';
import { showAfterCrash, showAgain, showMainWindow } from './main-window.ts';
import type { InstanceLock } from './one-instance.ts';
import { operations, operationsForWindows } from './operations.ts';
import { withStartNotice } from './start-notice.ts';

/** Starts the features, shows the first window, and stops them all in order at the end. */
export async function run(desktop: Desktop, only: InstanceLock, wantsDemo: boolean): Promise<void> {
  await attempt('trust the system’s authorities', trustSystemAuthorities);
  installFeatures(features);
  const services: Lifecycle[] = [
    { stop: flushActivityLog },
    ...features,
    { start: resumeOutboxes, stop: stopOutboxes },
    practiceServer(operations, runOperation),
    practiceClient(),
    ...(isService() ? [windowChannel(operationsForWindows, runOperation)] : []),
  ];
  onChange((change) => desktop.send('all', 'change', change));

  let isEnding = false;
  const stop = once(async () => {
    isEnding = true;
    only.leave();
    stopJobs();
    // Long work needs the features until it has ended.
    await stopWorks();
    for (const service of services.toReversed()) await attempt('stop', () => service.stop?.());
    await attempt('close the windows', () => desktop.close());
    await attempt('close the databases', closeAllDatabases);
    if (isService()) console.log('[service] everything has stopped; databases closed');
    leaveToService();
    only.release();
  });
  const quit = () => void stop().finally(() => exit(isService() ? process.exitCode : 0));
  for (const signal of ['SIGINT', 'SIGTERM', 'SIGHUP'] as const) {
    process.on(signal, quit);
  }

  // An uncaught error must not stop the whole practice.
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
  for (const service of services) await attempt('prepare', () => service.prepare?.());
  for (const service of services) await attempt('start', () => service.start?.({ runCall }));
  for (const job of features.flatMap(({ jobs = [] }: Feature) => jobs)) schedule(job);

  checkFirstStart();
  const isNewDemo = wantsDemo && isReadyForDemo();
  if (isNewDemo) answerFirstQuestions();
  // With a window, the first page creates the demo practice and shows the progress.
  if (isNewDemo && !desktop.hasDisplay) await attempt('create the demo practice', createDemoPractice);
  if (isService()) {
    await startPracticeServer();
    changeHandOver({ phase: 'complete' });
    return confirmFirstStart();
  }
  if (!desktop.hasDisplay) {
    // Not through `console`, which is copied to the log file: this address grants access to whoever has it.
    process.stdout.write(`Vuzo runs. Open it in a browser: ${desktop.address()}\n`);
    return confirmFirstStart();
  }
  const quitFromTray = async () => {
    const others = countOtherComputers();
    // Only a window can ask whether they may be cut off.
    if (others && !desktop.windows.list().length) {
      await attempt('open a window', showMainWindow);
      // Its page doesn't hear the question before it is connected.
      while (desktop.windows.list().some(({ key }) => !connected.has(key))) await wait(50);
    }
    if (await saveAllWindows(others)) quit();
  };
  desktop.windows.onAllClosed((hasCrashed) => {
    if (isEnding) return;
    // On macOS an application keeps running in the Dock until the user quits it.
    const quitUnlessInDock = () => process.platform !== 'darwin' && quit();
    if (!hasCrashed) quitUnlessInDock();
    // Workstations may be at work with a server. Its icon, or a second start, opens a window later.
    else void showAfterCrash().then((isShown) => isShown || getIsServer() || quitUnlessInDock());
  });
  desktop.system.onSessionEnd(async () => {
    isEnding = true;
    await saveAllWindows();
    await stop();
  });
  try {
    await withStartNotice(showMainWindow(isNewDemo ? '/demo/new' : '/'), 'window');
  } catch (error) {
    await stop();
    // Its own message says what to do.
    if ([NO_BROWSER, UNDRIVEN_BROWSER].includes(Object(error).code)) throw error;
    const hint = 'With the option --headless, Vuzo prints an address for any browser instead.';
    throw new Error(`No window could be opened. ${hint}\n${(error as Error).message}`, { cause: error });
  }
  confirmFirstStart();
  // The path of the application or of Node.js may have changed since the option was set.
  if (getOpenAtLogin()) await attempt('open at login', () => desktop.system.openAtLogin(true));
  await attempt('show the tray icon', () =>
    desktop.system.showTray([
      { label: 'Vuzo', run: showAgain },
      { label: quitWord[getLang() ?? 'fr'], run: quitFromTray },
    ]),
  );
}

/** The tray menu is built before any page has loaded its translations. */
const quitWord = { fr: 'Quitter', de: 'Beenden', en: 'Quit', lb: 'Zoumaachen' };

/** The windows whose pages have called. */
const connected = new Set<string>();

export async function answerWindow(
  window: string,
  call: string,
  input: unknown,
  doctor?: string,
  transfer?: Transfer,
  key?: string,
  signal?: AbortSignal,
) {
  connected.add(window);
  await passwordsSettled();
  const { doctor: own, password: typed, account } = sessionOf(window);
  const asked = resolveDoctorOfCall(own, doctor);
  const session = sessionKeyOf(window);
  const caller = { window, address: null, doctor: own, password: typed, session, account, signal };
  const password = asked ? await findPasswordAt(asked, caller) : typed;
  return dispatch(call, input, { ...caller, doctor: asked, password, typed, transfer, key }).catch(
    (error) => {
      throw own && asked && asked !== own ? asColleaguesRefusal(error, asked) : error;
    },
  );
}

export function leaveWindow(window: string): void {
  connected.delete(window);
  for (const feature of features as readonly Feature[]) feature.windowClosed?.(window);
}

/** Logs a failed step and goes on, so that one feature can't keep the others from starting or stopping. */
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
