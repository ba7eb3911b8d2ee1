import { refuse } from '#backend/core/refusal.ts';
import type { Desktop, HiddenPages } from '#desktop/desktop.ts';
import { mkdirSync, readFileSync, writeFileSync } from './node/fs.ts';
import { basename } from './node/path.ts';
import type { Page } from './page.ts';
import { secure } from './secure.ts';

/** The desktop toolkit of a page: it saves files as downloads, and prints by the browser's own dialog. */
export function toolkit(page: Page): Desktop {
  const unavailable = () => refuse('unavailable');
  const show = (path: string) => page.saveFile(basename(path), new Uint8Array(readFileSync(path) as Buffer));
  return {
    hasDisplay: false,
    address: () => '',
    send: (_, event, payload) => void page.receive(JSON.stringify({ event, payload })),
    close: async () => {},
    secure,
    windows: { open: unavailable, list: () => [], onAllClosed() {} },
    sites: { open: unavailable },
    hidden: {
      prepare() {},
      pdf: (html, options) => page.renderPdf(html, options ?? {}),
      images: (html, options) => page.renderImages(html, options ?? {}),
      evaluate: ((html, expression) => page.evaluate(html, expression)) as HiddenPages['evaluate'],
    },
    dialogs: {
      async open({ filters = [], many = false }) {
        const files = await page.chooseFiles(
          filters.flatMap(({ extensions }) => extensions),
          many,
        );
        return files.map(({ name, bytes }) => {
          const path = `/tmp/chosen/${name}`;
          mkdirSync('/tmp/chosen', { recursive: true });
          writeFileSync(path, bytes);
          return path;
        });
      },
      folder: async () => null,
      async save({ name = 'document' }) {
        const path = `/tmp/saved/${name}`;
        mkdirSync('/tmp/saved', { recursive: true });
        return path;
      },
    },
    shell: {
      openAddress: async (address) => void page.openAddress(address),
      openSettings: async () => {},
      openPath: show,
      showInFolder: show,
    },
    printers: { list: async () => [], print: unavailable },
    system: {
      isDark: async () => false,
      onThemeChange: () => () => {},
      removableDrives: async () => [],
      findProgram: async () => ({ running: false, found: false, focused: false, exePath: null }),
      openAtLogin: async () => false,
      showTray: async () => {},
      onSessionEnd() {},
    },
  };
}
