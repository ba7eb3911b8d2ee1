import { join } from 'node:path';
import type { Desktop } from '../desktop.ts';
import { applicationIdentity } from '../program.ts';
import { Helper } from './helper.ts';
import { remoteInput } from './input.ts';
import { systemKeyring } from './keyring.ts';
import { systemPrinters } from './printers.ts';
import { openSecureStorage } from './secure.ts';
import { systemShell } from './shell.ts';
import { systemLinks } from './system.ts';

export type Native = Pick<Desktop, 'dialogs' | 'shell' | 'printers' | 'secure' | 'system' | 'input'> & {
  /** Groups the windows of a browser apart from the user's own ones in the taskbar. */
  identifyWindows(browser: number): void;
  close(): Promise<void>;
};

/** The system's own services: dialogs, default programs, printers, keyring, theme, start at login. */
export async function openNative(options: {
  dataFolder: string;
  startFolder?: string;
  applicationName: string;
}): Promise<Native> {
  const { dataFolder, startFolder = dataFolder, applicationName } = options;
  const closing = new AbortController();
  const helper = new Helper();
  const printers = systemPrinters();
  return {
    dialogs: {
      open: (options) => helper.request('openFiles', options),
      folder: (options) => helper.request('chooseFolder', options),
      save: ({ name, ...options }) =>
        helper.request('saveFile', { ...options, name: name && asFileName(name) }),
    },
    shell: systemShell(helper),
    printers,
    secure: await openSecureStorage({
      keyFile: join(dataFolder, 'secure-storage.json'),
      keyring: systemKeyring(applicationName, closing.signal),
    }),
    system: systemLinks(helper, applicationName, startFolder),
    input: remoteInput(helper),
    identifyWindows(browser) {
      if (process.platform !== 'win32') return;
      helper
        .request('identifyWindows', { process: browser, identity: applicationIdentity })
        .catch((error) => console.warn('[desktop] the taskbar shows the browser’s name:', error.message));
    },
    async close() {
      closing.abort();
      await Promise.all([helper.close(), printers.close()]);
    },
  };
}

/** A proposed name such as "2025/117" would otherwise point into a folder, or be refused by the dialog. */
function asFileName(name: string): string {
  // biome-ignore lint/suspicious/noControlCharactersInRegex: no system takes them in a proposed name
  return name.replace(/[\\/:*?"<>|\u0000-\u001f]/g, '-');
}
