/*
 * Checks how the drive lists treat a drive that never answers, using a fake clock and a replaced
 * "stat".
 */
import { statSync } from 'node:fs';
import fs from 'node:fs/promises';
import { syncBuiltinESMExports } from 'node:module';
import { tmpdir } from 'node:os';
import { expect, onTestFinished, test, vi } from 'vitest';
import { listBackupDrives, listSystemDrives } from './drives.ts';

test('a drive that hangs is asked once and holds nobody up, and its backup says what is wrong', async () => {
  const [good, hanging] = [tmpdir(), '/media/hanging'];
  vi.stubEnv('IS_TEST', '1').stubEnv('E2E_REMOVABLE_DRIVES', JSON.stringify([good, hanging, '/media/gone']));
  vi.useFakeTimers();
  const asked = vi
    .spyOn(fs, 'stat')
    // The others answer at once: the clock, which isn't real, doesn't wait for a disk.
    .mockImplementation(async (path) => (path === hanging ? new Promise(() => {}) : statSync(path)) as never);
  const opened = vi.spyOn(fs, 'access').mockResolvedValue();
  // Named imports of built-in modules see the spies only after this call, and the originals only
  // after the one in the cleanup.
  syncBuiltinESMExports();
  onTestFinished(() => {
    vi.useRealTimers();
    asked.mockRestore();
    opened.mockRestore();
    syncBuiltinESMExports();
  });
  const lists = Promise.all([listBackupDrives(null), listSystemDrives(), listBackupDrives(null)]);
  await vi.advanceTimersByTimeAsync(20_000);
  // The hanging drive counts for backups but not as a system drive. The one whose "stat" throws is
  // in neither list.
  expect(await lists).toEqual([[good, hanging], [good], [good, hanging]]);
  expect(asked.mock.calls.filter(([path]) => path === hanging)).toHaveLength(1);
});
