import { expect, test } from 'vitest';
import { esanteDirectory } from '#stand-ins/esante-directory.ts';
import { fileHost } from '#stand-ins/maker.ts';
import { testStandIn } from '#stand-ins/testing.ts';
import { testPractice } from '../app/testing.ts';
import { searchDoctorDirectory, syncDoctorDirectory } from './directory.ts';
import { lookupEsanteDirectoryId } from './health-id.ts';

const doctors = [
  { id: 1, t: 'Dr', n: 'Anna', s: 'Weber', sp: ['Pédiatrie'], healthId: '1234567' },
  { id: 2, t: 'Dr', n: 'Wéber', s: 'Klein', sp: ['Cardiologie'], healthId: '7654321' },
  { id: 3, t: 'Dr', n: 'Marc', s: 'Weber-Roth' },
];

test('the published directory is found by the beginnings of names and specialities', async () => {
  testPractice();
  await testStandIn('VUZO_FILE_HOST', fileHost({ 'doctors.json': doctors }));
  // Nothing has been downloaded yet, so the list is empty.
  expect(searchDoctorDirectory('weber')).toEqual([]);
  await syncDoctorDirectory();
  const found = (typed: string) => searchDoctorDirectory(typed).map(({ id }) => id);
  // Entries 1 and 3 match by surname and are sorted by it; 2 has the word only as a first name and
  // follows.
  expect(found('WEB')).toEqual([1, 3, 2]);
  expect(found('weber pedia')).toEqual([1]);
  // One letter is too short for a search.
  expect(found('w')).toEqual([]);
});

test('a name gives the eHealth number, and nothing when nobody or no service answers', async () => {
  const portal = await testStandIn('VUZO_ESANTE_DIRECTORY', esanteDirectory(doctors));
  expect(await lookupEsanteDirectoryId('Anna Weber')).toBe('1234567');
  expect(await lookupEsanteDirectoryId('Jos Thill')).toBe(null);
  // A broken connection gives null, like an unknown name.
  portal.next('cut');
  expect(await lookupEsanteDirectoryId('Anna Weber')).toBe(null);
});
