/*
 * Turns calls for remote control into requests to the helper process, adapting the values on the
 * way: coordinates become whole numbers, and button names and key codes become what the platform
 * understands.
 */
import type { RemoteInput } from '../desktop.ts';
import type { Helper } from './helper.ts';
import { keys } from './keys.ts';

const buttons = { left: 1, middle: 2, right: 3 };
/**
 * The position of this platform's entry in each row of the key table; other platforms use the
 * first.
 */
const column = { linux: 0, win32: 1, darwin: 2 }[process.platform as string] ?? 0;

export function remoteInput(helper: Helper): RemoteInput {
  const isMac = process.platform === 'darwin';
  return {
    primaryScreen: () => helper.request('primaryScreen', {}),
    pointer: () => helper.request('pointer', {}),
    moveMouse: (x, y) => helper.request('moveMouse', { x: Math.round(x), y: Math.round(y) }),
    mouseButton: (button, down) => helper.request('mouseButton', { button: buttons[button] ?? 1, down }),
    scroll: (dx, dy) => helper.request('scroll', { dx, dy }),
    async key(code, down) {
      // An unknown code gives false. The check below has to be exact, because 0 is a valid key:
      // KeyA on macOS.
      const key = Object.hasOwn(keys, code) && keys[code]![column];
      if (key === false) throw new Error('no key has this code');
      await helper.request('key', { key: key!, down });
    },
    typeText: (text) => helper.request('typeText', { text }),
    readClipboard: () => helper.request('readClipboard', {}),
    writeClipboard: (text) => helper.request('writeClipboard', { text }),
    permissions: async () => (isMac ? helper.request('permissions', {}) : null),
    requestPermission: async (kind) => (isMac ? helper.request('requestPermission', { kind }) : null),
  };
}
