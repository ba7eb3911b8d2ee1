import { type ChildProcess, spawn, spawnSync } from 'node:child_process';
import { once } from 'node:events';

/** What the tests of real windows need beside the browser, and this machine lacks. */
export const missingTools = ['Xvfb', 'openbox', 'xdotool'].filter(
  (tool) => spawnSync(tool, ['--version']).error !== undefined,
);

/** A screen in memory with a window manager, for the windows that this process opens. Answers how to end it. */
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
