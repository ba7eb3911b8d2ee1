import type { Desktop } from '../desktop.ts';

export type Native = Pick<Desktop, 'dialogs' | 'shell' | 'printers' | 'secure' | 'system'> & {
  close(): Promise<void>;
};

/** What the system itself does for us: dialogs, default programs, printers, keyring, theme, log-in. */
export async function openNative(_options: { dataFolder: string; applicationName: string }): Promise<Native> {
  const comes = (): never => {
    throw new Error('this part of the desktop toolkit is being built');
  };
  return {
    dialogs: { open: comes, folder: comes, save: comes },
    shell: { openAddress: comes, openPath: comes, showInFolder: comes },
    printers: { list: comes, print: comes },
    secure: { kind: 'file', encrypt: comes, decrypt: comes },
    system: {
      isDark: async () => false,
      onThemeChange: () => () => {},
      openAtLogin: comes,
      showTray: comes,
      onSessionEnd: () => {},
    },
    close: async () => {},
  };
}
