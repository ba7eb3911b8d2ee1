/*
 * Checks the order of flushes when a JSON file is written: the content before the rename, the
 * folder after it.
 */
import { fstatSync, fsyncSync, mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { expect, onTestFinished, test, vi } from 'vitest';
import { writeJson } from './files.ts';

// Replaces only the flush; files are still really written and renamed.
vi.mock('node:fs', async (original) => ({ ...(await original<object>()), fsyncSync: vi.fn() }));

test.skipIf(process.platform === 'win32')('a JSON file is flushed, and then its folder', () => {
  const folder = mkdtempSync(join(tmpdir(), 'vuzo-files-'));
  onTestFinished(() => rmSync(folder, { recursive: true }));
  const flushed: string[] = [];
  vi.mocked(fsyncSync).mockImplementation((handle) => {
    // The handle is still open during the flush, so its kind can be looked up.
    flushed.push(fstatSync(handle).isDirectory() ? 'folder' : 'file');
  });
  writeJson(join(folder, 'setting.json'), {});
  expect(flushed).toEqual(['file', 'folder']);
});
