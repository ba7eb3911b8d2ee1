/*
 * Follows a folder of Gecamed files through both ways of loading it: by its path on this computer,
 * and file by file through an upload. Both must end in the same staged list, with three persons
 * and one unreadable file. In between, the test checks that a list waiting for its review is
 * replaced or interrupted by nobody unless that was agreed to.
 */
import { mkdtempSync, readdirSync, readFileSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { Readable } from 'node:stream';
import { expect, test } from 'vitest';
import { dispatch } from '../../app/dispatch.ts';
import { testPractice } from '../../app/testing.ts';
import { writeGecamedSample } from '../sample/gecamed.ts';

test('a folder of patients is read by its path, or comes in parts from a workstation', async () => {
  const { doctor, ask } = testPractice();
  const folder = mkdtempSync(join(tmpdir(), 'vuzo-list-folder-'));
  writeGecamedSample(folder, 'xml', {
    doctors: [{ firstName: 'Anna', lastName: 'Weber', providerCode: '10000001' }],
    people: ['Pol', 'Léa', 'Tom'].map((name) => ({
      card: { surname: 'Ries', name, birthDate: '1949-08-30' },
      doctor: 0,
    })),
  });
  // An element that is not closed makes this fourth file unreadable, so it is counted and not
  // listed.
  writeFileSync(join(folder, 'damaged.xml'), '<patient>');
  const listed = async () => {
    const { rows, leftOut } = (await ask('review-person-list')) as { rows: unknown[]; leftOut: object };
    return [rows.length, leftOut];
  };
  expect(await ask('read-person-folder', { folder })).toBe(3);
  expect(await listed()).toEqual([3, { unreadable: 1 }]);
  const { id } = (await ask('review-person-list'))!;
  // The refusal names the waiting list by its id, which the next call can send back as "replaces".
  const reviewed = { code: 'import_list_reviewed', detail: { id } };
  await expect(ask('read-person-folder', { folder })).rejects.toMatchObject(reviewed);
  expect(await ask('review-person-list')).toMatchObject({ id });
  expect(await ask('read-person-folder', { folder, replaces: id })).toBe(3);
  // Agreed to for the list that was there then, not for a colleague's next one.
  await expect(ask('read-person-folder', { folder, replaces: id })).rejects.toThrow('import_list_reviewed');
  expect(await ask('is-list-reviewed')).toBe(true);
  await ask('discard-person-list');
  expect(await ask('is-list-reviewed')).toBe(false);

  const names = readdirSync(folder).filter((name) => name.endsWith('.xml'));
  // Sends one file as one part of an upload. The id ties the parts together, and isLast is true
  // for index 3 of the four files.
  const send = (id: string, index: number) => {
    const bytes = readFileSync(join(folder, names[index]!));
    const input = {
      kind: 'gecamed',
      files: [{ name: names[index], size: bytes.length }],
      part: { id, index, isLast: index === names.length - 1 },
    };
    const caller = { window: 'test', address: null, doctor, password: null };
    return dispatch('read-person-list', input, { ...caller, transfer: { upload: Readable.from([bytes]) } });
  };
  // The question comes before each part, so it proves that nothing can be reviewed until the last
  // part has arrived.
  for (const index of names.keys()) {
    expect(await ask('review-person-list')).toBeNull();
    await send('first', index);
  }
  expect(await listed()).toEqual([3, { unreadable: 1 }]);
  await expect(send('second', 0)).rejects.toThrow('import_list_reviewed');
  await ask('discard-person-list');
  // Somebody else has begun to send another folder meanwhile.
  await send('second', 0);
  await expect(send('first', 1)).rejects.toMatchObject({ code: 'changed_meanwhile' });
});
