/*
 * Runs the asynchronous marking of a documents folder against real files, with a fresh temporary
 * folder for each test. Refusals arrive as rejected promises, so those expectations must be
 * awaited, or the test could end before they are checked.
 */
import { mkdtempSync, readdirSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterEach, beforeEach, expect, test } from 'vitest';
import { DOCUMENTS_DISK_MARK, documentsDiskId } from './documents-disk.ts';

let top: string;
beforeEach(() => {
  top = mkdtempSync(join(tmpdir(), 'documents-disk-'));
});
afterEach(() => rmSync(top, { recursive: true }));

test('a folder gets its mark once, and is then known by it', async () => {
  const folder = join(top, 'documents');
  const id = await documentsDiskId(folder, null);
  expect(id).toMatch(/^[0-9a-f]{32}$/);
  expect(await documentsDiskId(folder, null)).toBe(id);
  expect(await documentsDiskId(folder, id)).toBe(id);
  await expect(documentsDiskId(folder, '0'.repeat(32))).rejects.toThrow('documents_disk_mismatch');
});

test('a registered folder without its mark, or with another file in its place, is refused and left alone', async () => {
  await expect(documentsDiskId(top, '0'.repeat(32))).rejects.toThrow('documents_disk_mismatch');
  // A mark written here would make the wrong disk pass for a registered one later.
  expect(readdirSync(top)).toEqual([]);
  // Valid JSON but without an id, so it must be neither accepted nor overwritten.
  writeFileSync(join(top, DOCUMENTS_DISK_MARK), 'null');
  await expect(documentsDiskId(top, null)).rejects.toThrow(/: not a mark of a documents disk$/);
});
