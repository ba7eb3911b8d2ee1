import { type ChildProcess, spawn, spawnSync } from 'node:child_process';
import { once } from 'node:events';

/** The tools for tests of real windows that this machine lacks. */
export const missingTools = ['Xvfb', 'openbox', 'xdotool'].filter(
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
