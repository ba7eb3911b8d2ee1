import { once } from 'node:events';
import { mkdtempSync, rmSync } from 'node:fs';
import type { AddressInfo } from 'node:net';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterAll, beforeAll, expect, test, vi } from 'vitest';
import { doctorDirectories } from '#stand-ins/doctor-directories.ts';
import { setUserDataFolder } from '../core/installation.ts';
import { searchDoctorDirectory, syncDoctorDirectory } from './directory.ts';
import { lookupEsanteDirectoryId } from './health-id.ts';

const folder = mkdtempSync(join(tmpdir(), 'vuzo-directory-'));
const server = doctorDirectories([
  { id: 1, t: 'Dr', n: 'Anna', s: 'Weber', sp: ['Pédiatrie'], healthId: '1234567' },
  { id: 2, t: 'Dr', n: 'Wéber', s: 'Klein', sp: ['Cardiologie'], healthId: '7654321' },
  { id: 3, t: 'Dr', n: 'Marc', s: 'Weber-Roth' },
]);

beforeAll(async () => {
  setUserDataFolder(folder);
  await once(server.listen(0, '127.0.0.1'), 'listening');
  const address = `http://127.0.0.1:${(server.address() as AddressInfo).port}`;
  vi.stubEnv('VUZO_FILE_HOST', address);
  vi.stubEnv('VUZO_ESANTE_DIRECTORY', `${address}/search`);
});
afterAll(() => {
  server.close();
  rmSync(folder, { recursive: true });
});

test('the published directory is found by the beginnings of names and specialities', async () => {
  expect(searchDoctorDirectory('weber')).toEqual([]);
  await syncDoctorDirectory();
  const found = (typed: string) => searchDoctorDirectory(typed).map(({ id }) => id);
  expect(found('WEB')).toEqual([1, 3, 2]);
  expect(found('weber pedia')).toEqual([1]);
  expect(found('w')).toEqual([]);
});

test('a name gives the eHealth number, and nothing when nobody or no service answers', async () => {
  expect(await lookupEsanteDirectoryId('Anna Weber')).toBe('1234567');
  expect(await lookupEsanteDirectoryId('Jos Thill')).toBe(null);
  vi.stubEnv('VUZO_ESANTE_DIRECTORY', 'http://127.0.0.1:1/search');
  expect(await lookupEsanteDirectoryId('Anna Weber')).toBe(null);
});
