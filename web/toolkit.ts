import { refuse } from '#backend/core/refusal.ts';
import type { Desktop, HiddenPages } from '#desktop/desktop.ts';
import { randomUUID } from './node/crypto.ts';
import { existsSync, mkdirSync, readFileSync, statSync, writeFileSync } from './node/fs.ts';
import { basename } from './node/path.ts';
import { setTimeout } from './node/timers/promises.ts';
import type { Page } from './page.ts';
import { secure } from './secure.ts';

/** Ten minutes, after which whoever wanted to write a file has given up. */
const MOST_WAITS = 1200;

/** The desktop toolkit of a page: it saves files as downloads, and prints by the browser's own dialog. */
export function toolkit(page: Page): Desktop {
  const unavailable = () => refuse('not_in_web_demo');
  const give = (path: string) => page.saveFile(basename(path), new Uint8Array(readFileSync(path) as Buffer));
  const handedOver = new Set<string>();
  /** Gives a file to the visitor when it is written. Until then it has another name, or grows. */
  async function handOver(path: string): Promise<void> {
    handedOver.add(path);
    let size = 0;
    for (let waits = 0; waits < MOST_WAITS; waits++) {
      await setTimeout(500);
      const written = existsSync(path) ? statSync(path).size : 0;
      if (written && written === size) return give(path);
      size = written;
    }
  }
  async function show(path: string): Promise<void> {
    if (statSync(path).isDirectory()) unavailable();
    if (!handedOver.has(path)) await give(path);
  }
  return {
    hasDisplay: false,
    address: () => '',
    send: (_, event, payload) => void page.receive(JSON.stringify({ event, payload })),
    close: async () => {},
    secure,
    windows: { open: unavailable, list: () => [], onAllClosed() {} },
    sites: { open: unavailable },
    sharing: { open: unavailable },
    hidden: {
      prepare() {},
      pdf: (html, options) => page.renderPdf(html, options ?? {}),
      images: (html, options) => page.renderImages(html, options ?? {}),
      evaluate: ((html, expression) => page.evaluate(html, expression)) as HiddenPages['evaluate'],
    },
    input: {
      primaryScreen: unavailable,
      pointer: unavailable,
      moveMouse: unavailable,
      mouseButton: unavailable,
      scroll: unavailable,
      key: unavailable,
      typeText: unavailable,
      readClipboard: unavailable,
      writeClipboard: unavailable,
      permissions: async () => null,
      requestPermission: unavailable,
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
      folder: unavailable,
      async save({ name = 'document' }) {
        const folder = `/tmp/saved/${randomUUID()}`;
        const path = `${folder}/${name}`;
        mkdirSync(folder, { recursive: true });
        void handOver(path);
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
      keepAwake: async () => {},
    },
  };
}
