/*
 * Plays several starts within one process against a real folder, lock and socket: first two at
 * once, then one during a shutdown.
 */
import { mkdtempSync, rmSync, symlinkSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { expect, test, vi } from 'vitest';
import { acquireInstanceLock } from './one-instance.ts';

test('a second start shows the running window; one that meets the end of the first takes over', async () => {
  const folder = mkdtempSync(join(tmpdir(), 'vuzo-one-'));
  // A second name for the same folder: both starts must resolve it to one real path to compete for
  // one lock.
  const otherName = `${folder}-link`;
  symlinkSync(folder, otherName, 'junction');
  const show = vi.fn(() => 'its window is shown');
  // Two clicks on the icon.
  const starts = await Promise.all([
    acquireInstanceLock(() => folder, show),
    acquireInstanceLock(() => otherName, show),
  ]);
  const [first, ...others] = starts.filter((one) => one !== null);
  expect(others).toEqual([]);
  expect(show).toHaveBeenCalledTimes(1);

  first!.leave();
  const next = acquireInstanceLock(() => folder, show);
  // After leave the socket is closed but the lock still held, so the new start gets neither and
  // retries every 200 ms until release.
  await new Promise((settle) => setTimeout(settle, 300));
  first!.release();
  expect(await next).not.toBe(null);
  expect(show).toHaveBeenCalledTimes(1);
  (await next)!.leave();
  (await next)!.release();
  rmSync(otherName);
  rmSync(folder, { recursive: true });
});
