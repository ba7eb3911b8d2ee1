import { expect, test } from 'vitest';
import { testPractice } from '../app/testing.ts';
import { userDataFile } from '../core/installation.ts';
import { findShortDisks } from './disk-space.ts';
import type { ImportRequest } from './review/request.ts';

test('a disk that is too small is named, with what the documents and the reserve need', async () => {
  const { doctor } = testPractice();
  const request = { doctors: [{ doctor }], documentsDisk: null } as unknown as ImportRequest;
  const petabyte = 1024 ** 5;
  expect(await findShortDisks(request, petabyte + 1)).toMatchObject([
    { code: 'import_disk_short', detail: { disk: userDataFile(), needed: 1024 ** 2 + 5 + 1 } },
  ]);
});
