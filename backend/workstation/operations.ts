import { dirname } from 'node:path';
import { startAgain } from '#desktop/program.ts';
import { trainingVideo } from '#desktop/training-video.ts';
import { languages } from '#shared/languages.ts';
import { flag, oneOf, shortText, text } from '../core/calls/fields.ts';
import { setIsClient, setIsFull, setIsMulti, setLang } from '../core/data/installation.ts';
import { requireAnswer } from '../core/files/disk-answers.ts';
import { writeFileAtomic } from '../core/files/files.ts';
import { operation } from '../core/operation.ts';
import { callingWindow, desktop } from '../core/processes/desktop.ts';
import { isService } from '../core/processes/service-mode.ts';
import { isWorkRunning } from '../core/processes/work.ts';
import { refuse } from '../core/refusal.ts';
import { convertToSeveralDoctors } from '../db/data-folder.ts';
import { lanAddresses } from '../network/lan.ts';
import { getHandleStatistics, getMachineInformation } from './machine.ts';
import { answerSaveBeforeClose } from './save-before-close.ts';
import { getOpenAtLogin, setOpenAtLogin } from './settings.ts';

/** The operations that concern the user's own computer. */
export const workstationOperations = {
  'set-lang': operation('desktop', {
    needs: 'nothing',
    input: { lang: oneOf(...languages) },
    run: ({ lang }) => setLang(lang),
  }),
  'delete-lang': operation('desktop', { needs: 'nothing', run: () => setLang(null) }),
  /** A new installation always has one database per doctor. */
  'choose-role': operation('computer', {
    needs: 'first-start',
    input: { isClient: flag },
    run: ({ isClient }) => {
      if (isService()) refuse('runs_as_service');
      setIsMulti(true);
      setIsClient(isClient);
    },
  }),
  'get-lan-addresses': operation('computer', { needs: 'nothing', run: lanAddresses }),
  'get-machine-information': operation('computer', { needs: 'user', run: getMachineInformation }),
  'get-training-video': operation('desktop', { needs: 'nothing', run: () => trainingVideo()?.href ?? null }),
  'get-handle-stats': operation('computer', { needs: 'user', run: getHandleStatistics }),
  'get-secure-storage-kind': operation('computer', { needs: 'nothing', run: () => desktop().secure.kind }),
  'get-open-at-login': operation('desktop', {
    needs: 'nothing',
    reads: 'installation',
    run: () => getOpenAtLogin(),
  }),
  'set-open-at-login': operation('desktop', {
    needs: 'settings.access',
    input: { value: flag },
    run: async ({ value }) => {
      if (!(await desktop().system.openAtLogin(value))) refuse('open_at_login_refused');
      return setOpenAtLogin(value);
    },
  }),
  /** True shows the record-keeping edition, false the billing edition. */
  'set-is-full': operation('desktop', {
    needs: 'settings.access',
    input: { isFull: flag },
    run: ({ isFull }) => setIsFull(isFull),
  }),
  'convert-to-several-doctors': operation('computer', {
    needs: 'settings.access',
    run: (_, { doctor }) => convertToSeveralDoctors(doctor),
  }),
  /** Returns the program's path, or null if the user cancelled. */
  'choose-program': operation('desktop', {
    needs: 'settings.access',
    input: { title: shortText },
    async run({ title }) {
      const filters = [
        { name: 'Programmes', extensions: ['exe'] },
        { name: '*', extensions: ['*'] },
      ];
      const [path] = await desktop().dialogs.open({ title, filters });
      return path ?? null;
    },
  }),
  /** Returns the chosen path, or null if the user cancelled. */
  'save-csv': operation('desktop', {
    needs: 'user',
    largeInput: true,
    input: { csvContent: text(), fileName: text('report.csv') },
    run: async ({ csvContent, fileName }) => {
      const path = await desktop().dialogs.save({
        title: 'Save CSV Report',
        name: fileName,
        filters: [
          { name: 'CSV Files', extensions: ['csv'] },
          { name: 'All Files', extensions: ['*'] },
        ],
      });
      if (!path) return null;
      await requireAnswer(dirname(path));
      // Other people of the practice may open it too.
      writeFileAtomic(path, csvContent, 0o644);
      return path;
    },
  }),
  'data-saved': operation('desktop', {
    needs: 'nothing',
    input: { outcome: oneOf('saving', 'close', 'stay') },
    run: ({ outcome }, { window }) => answerSaveBeforeClose(window, outcome),
  }),
  /** Raises the calling window, so that its question is seen. */
  'show-window': operation('desktop', {
    needs: 'nothing',
    run: (_, call) => callingWindow(call)?.show(),
  }),
  'minimise-window': operation('desktop', {
    needs: 'nothing',
    run: (_, call) => callingWindow(call)?.setState('minimized'),
  }),
  'quit-application': operation('desktop', {
    needs: 'nothing',
    run: () => (desktop().hasDisplay ? quitApplication() : refuse('no_window')),
  }),
  /** Somebody's long work, which the end of the practice server would cut off. */
  'is-computer-working': operation('computer', { needs: 'nothing', run: isWorkRunning }),
  /** Restarts the practice server, where that is a service. */
  'restart-application': operation('computer', {
    needs: 'nothing',
    run: () => {
      if (!canRestart()) refuse('no_window');
      restartApplication();
    },
  }),
};

/** A headless restart would print its new address where nobody sees it. The service has a host that starts it again. */
export const canRestart = (): boolean => desktop().hasDisplay || isService();

/** With this exit code, the service's host starts the back end again at once. */
const RESTART = 76;

/** Without a window it only quits, for whoever has started it to start it again. */
export function restartApplication(): void {
  if (isService()) process.exitCode = RESTART;
  else if (desktop().hasDisplay) process.once('exit', startAgain);
  quitApplication();
}

/** Quits through the same orderly shutdown as a signal. */
function quitApplication(): void {
  setImmediate(() => process.emit('SIGTERM'));
}
