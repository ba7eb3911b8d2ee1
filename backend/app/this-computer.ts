import { spawn } from 'node:child_process';
import { statSync } from 'node:fs';
import { z } from 'zod';
import {
  type ExternalSystem,
  type ExternalSystemSettings,
  externalSystems,
} from '#shared/external-systems.ts';
import { desktop } from '../core/desktop.ts';
import {
  getExternalSystemName,
  getExternalSystemSettings,
  setExternalSystem,
} from '../core/external-systems.ts';
import { filled, flag, oneOf, text } from '../core/fields.ts';
import { writeWhole } from '../core/files.ts';
import { getIsClient, getOpenAtLogin, setIsFull, setOpenAtLogin } from '../core/installation.ts';
import { lanAddresses } from '../core/lan.ts';
import { operation } from '../core/operation.ts';
import { refuse } from '../core/refusal.ts';
import { reportError } from '../core/reports.ts';
import { convertToSeveralDoctors } from '../db/data-folder.ts';
import { serverOperations } from '../server/operations.ts';
import { getHandleStatistics, getMachineInformation } from './machine.ts';
import { answerSaveBeforeClose } from './save-before-close.ts';

/** What a window asks of the computer that it stands on. */
export const thisComputerOperations = {
  'get-lan-addresses': operation('here', { run: lanAddresses }),
  'get-machine-information': operation('here', { run: getMachineInformation }),
  'get-handle-stats': operation('here', { run: getHandleStatistics }),
  'get-secure-storage-kind': operation('here', { run: () => desktop().secure.kind }),
  'get-open-at-login': operation('here', { reads: 'installation', run: () => getOpenAtLogin() }),
  'set-open-at-login': operation('here', {
    input: { value: flag },
    run: async ({ value }) => {
      if (!(await desktop().system.openAtLogin(value))) refuse('open_at_login_refused');
      return setOpenAtLogin(value);
    },
  }),
  /** True shows the record-keeping edition, false the billing edition. */
  'set-is-full': operation('here', { input: { isFull: flag }, run: ({ isFull }) => setIsFull(isFull) }),
  /** Everything but the password, which no page needs to know again. */
  'get-external-system': operation('here', {
    reads: 'installation',
    run: () => {
      const name = getExternalSystemName();
      const { password, ...settings } = name ? getExternalSystemSettings(name) : {};
      return { name, settings: settings as ExternalSystemSettings, hasPassword: Boolean(password) };
    },
  }),
  'save-external-system': operation('here', {
    needs: 'settings.access',
    input: {
      name: z.enum(Object.keys(externalSystems) as ExternalSystem[]).nullable(),
      settings: z.record(z.string(), z.string()).default({}),
    },
    run: ({ name, settings }) => setExternalSystem(name, settings),
  }),
  'convert-to-several-doctors': operation('here', {
    needs: 'settings.access',
    run: (_, { doctor }) => convertToSeveralDoctors(doctor),
  }),
  'open-folder': operation('here', {
    input: { path: filled },
    run: ({ path }) => {
      // A program would be started by the same request of the system.
      if (!statSync(path, { throwIfNoEntry: false })?.isDirectory()) refuse('folder_missing', { path });
      return desktop().shell.openPath(path);
    },
  }),
  /** Answers the chosen file, or nothing when the user changed his mind. */
  'save-csv': operation('here', {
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
      // Other people of the practice may open it too.
      if (path) writeWhole(path, csvContent, 0o644);
      return path;
    },
  }),
  'report-error': operation('here', {
    input: { type: filled, message: text(), stack: text('') },
    run: async (fault, { doctorIfAny, ask }) => {
      // Whether a doctor allows reports is kept where his data are.
      if (getIsClient() && doctorIfAny)
        return void (await ask(serverOperations['report-error-of-workstation'], fault));
      reportError(Object.assign(new Error(fault.message), { stack: fault.stack }), fault.type, doctorIfAny);
    },
  }),
  'data-saved': operation('here', {
    input: { outcome: oneOf('saving', 'close', 'stay') },
    run: ({ outcome }, { window }) => answerSaveBeforeClose(window, outcome),
  }),
  /** Raises the window that asks, so that nobody misses its question. */
  'show-window': operation('here', {
    run: (_, { window }) =>
      desktop()
        .windows.list()
        .find(({ key }) => key === window)
        ?.show(),
  }),
  'quit-application': operation('here', {
    run: () => (desktop().hasDisplay ? quitApplication() : refuse('no_window')),
  }),
  'restart-application': operation('here', {
    run: () => {
      // The next one would tell its address to nobody.
      if (!desktop().hasDisplay) refuse('no_window');
      process.once('exit', () => {
        const again = spawn(process.execPath, [...process.execArgv, ...process.argv.slice(1)], {
          detached: true,
          stdio: 'ignore',
        });
        again.unref();
      });
      quitApplication();
    },
  }),
};

/** The same way out as a signal of the system: everything is stopped and closed in its order. */
function quitApplication(): void {
  setImmediate(() => process.emit('SIGTERM'));
}
