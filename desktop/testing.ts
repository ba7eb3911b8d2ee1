import { type ChildProcess, spawn, spawnSync } from 'node:child_process';
import { once } from 'node:events';
import koffi from 'koffi';

/** The tools for tests of real windows that this machine lacks. */
export const missingTools = ['Xvfb', 'openbox', 'xdotool', 'xrandr', 'xclip'].filter(
  (tool) => spawnSync(tool, ['--version']).error !== undefined,
);

/** Starts a virtual display with a window manager. Returns a function that stops it. */
export async function startScreen(): Promise<() => void> {
  const size = ['-screen', '0', '1200x800x24'];
  const screen = spawn('Xvfb', ['-displayfd', '1', '-nolisten', 'tcp', ...size], {
    stdio: ['ignore', 'pipe', 'ignore'],
  });
  const [display] = await once(screen.stdout, 'data');
  const before = process.env.DISPLAY;
  process.env.DISPLAY = `:${String(display).trim()}`;
  const manager: ChildProcess = spawn('openbox', { stdio: 'ignore' });
  return () => {
    manager.kill();
    screen.kill();
    if (before === undefined) delete process.env.DISPLAY;
    else process.env.DISPLAY = before;
  };
}

/** How many keys and mouse buttons are held down on the display. */
export function heldKeys(): number {
  const x = koffi.load('libX11.so.6');
  const display = x.func('void *XOpenDisplay(const char *name)')(null);
  const keys = Buffer.alloc(32);
  x.func('int XQueryKeymap(void *display, void *keys)')(display, keys);
  const values = Array.from({ length: 6 }, () => [0]);
  const mask = [0];
  x.func(
    `int XQueryPointer(void *display, unsigned long window, _Out_ unsigned long *root, _Out_ unsigned long *child,
      _Out_ int *rootX, _Out_ int *rootY, _Out_ int *x, _Out_ int *y, _Out_ unsigned int *mask)`,
  )(display, x.func('unsigned long XDefaultRootWindow(void *display)')(display), ...values, mask);
  x.func('int XCloseDisplay(void *display)')(display);
  const bits = (byte: number) => byte.toString(2).replaceAll('0', '').length;
  return keys.reduce((sum, byte) => sum + bits(byte), 0) + bits((mask[0]! >> 8) & 0x1f);
}
