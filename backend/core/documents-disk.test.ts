/*
 * Runs the marking of a documents folder against real files, in a temporary folder made before
 * each test and removed after it. The calls are synchronous, so a refusal arrives as a thrown
 * error.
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

test('a folder gets its mark once, and is then known by it', () => {
  const folder = join(top, 'documents');
  // The folder doesn't exist yet, so this first call has to create it as well as the mark.
  const id = documentsDiskId(folder, null);
  expect(id).toMatch(/^[0-9a-f]{32}$/);
  expect(documentsDiskId(folder, null)).toBe(id);
  expect(documentsDiskId(folder, id)).toBe(id);
  expect(() => documentsDiskId(folder, '0'.repeat(32))).toThrow('documents_disk_mismatch');
});

test('a registered folder without its mark, or with another file in its place, is refused and left alone', () => {
  expect(() => documentsDiskId(top, '0'.repeat(32))).toThrow('documents_disk_mismatch');
  // Still empty: the refusal must come before anything is written.
  expect(readdirSync(top)).toEqual([]);
  writeFileSync(join(top, DOCUMENTS_DISK_MARK), 'null');
  expect(() => documentsDiskId(top, null)).toThrow(/: not a mark of a documents disk$/);
});
