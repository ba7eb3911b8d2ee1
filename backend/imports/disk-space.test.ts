/*
 * Checks that the room for documents is counted per disk, by giving two doctors different disks
 * and asking too much of one at a time.
 */
import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { expect, onTestFinished, test } from 'vitest';
import { addDoctor, testPractice } from '../app/testing.ts';
import { userDataFile } from '../core/data/installation.ts';
import { setFilesBaseFolder } from '../files/files.ts';
import { findShortDisks } from './disk-space.ts';

test('each disk that is too small is named, with what its doctors’ documents and the reserve need', async () => {
  const { doctor } = testPractice();
  const colleague = addDoctor();
  const otherDisk = mkdtempSync(join(tmpdir(), 'vuzo-disk-'));
  onTestFinished(() => rmSync(otherDisk, { recursive: true }));
  await setFilesBaseFolder(colleague, otherDisk);
  const request = { doctors: [{ doctor }, colleague], documentsDisk: null };
  // In bytes. The test relies on no disk having that much free.
  const petabyte = 1024 ** 5;
  // In gigabytes: 1024 ** 2 for the documents, 5 for the reserve, and 1 because the single byte
  // above is rounded up.
  const short = (disk: string) => ({
    code: 'import_disk_short',
    detail: { disk, needed: 1024 ** 2 + 5 + 1 },
  });
  // The list must have exactly one entry, so the other disk, which needs just the reserve, must
  // have 5 GB free.
  expect(await findShortDisks(request, [petabyte + 1, 0])).toMatchObject([short(userDataFile())]);
  expect(await findShortDisks(request, [0, petabyte + 1])).toMatchObject([short(otherDisk)]);
});
