/*
 * Checks how a closing window waits for its page's answer, with fake timers and a fake desktop
 * that only records what is sent. Before the test, saveBeforeClose hands its callback to
 * holdClose, which keeps it as `close` for the test to call.
 */
import { beforeEach, expect, test, vi } from 'vitest';
import type { Desktop, DesktopWindow } from '#desktop/desktop.ts';
import { setDesktop } from '../core/processes/desktop.ts';
import { answerSaveBeforeClose, saveBeforeClose } from './save-before-close.ts';

let close: () => Promise<boolean>;
const told: unknown[] = [];
const holdClose = (save: typeof close) => {
  close = save;
};

beforeEach(() => {
  vi.useFakeTimers();
  setDesktop({ send: (...words: unknown[]) => told.push(words) } as unknown as Desktop);
  saveBeforeClose({ key: 'w', holdClose } as DesktopWindow, () => 2);
});

test('a window closes when its page has saved, stays when the person wants it, and doesn’t wait for a silent page', async () => {
  const saved = close();
  expect(told).toEqual([['w', 'save-before-close', { cutOff: 2 }]]);
  answerSaveBeforeClose('w', 'saving');
  // A minute is far beyond the three seconds of silence, so the window waits only because "saving"
  // stopped the timer.
  await vi.advanceTimersByTimeAsync(60_000);
  answerSaveBeforeClose('w', 'close');
  expect(await saved).toBe(true);

  const kept = close();
  answerSaveBeforeClose('w', 'stay');
  expect(await kept).toBe(false);

  // The second request replaces the first in the map but passes its answer on, so one "stay"
  // settles both.
  const twice = [close(), close()];
  answerSaveBeforeClose('w', 'saving');
  answerSaveBeforeClose('w', 'stay');
  expect(await Promise.all(twice)).toEqual([false, false]);

  const silent = close();
  await vi.advanceTimersByTimeAsync(3_000);
  expect(await silent).toBe(true);
});
