/*
 * Checks that settings and doctors' names are read one by one from a temporary user data folder,
 * so that an unreadable file costs only its own value. The folder must be set before anything is
 * read.
 */
import { mkdirSync, mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { DoctorCode } from './doctor-code.ts';
import {
  getDoctorName,
  getIsServer,
  getWindowSize,
  knownDoctors,
  setUserDataFolder,
} from './installation.ts';

test('a damaged file counts as not set, and the other settings and doctors stay', () => {
  const folder = mkdtempSync(join(tmpdir(), 'vuzo-installation-'));
  setUserDataFolder(folder);
  const write = (file: string, content: string) => writeFileSync(join(folder, file), content);
  write('windowSize.json', '{"windowSize": {"wid');
  // A byte order mark before the JSON must not make the setting count as damaged.
  write('isServer.json', '\uFEFF{"isServer": true}');
  // "notes" isn't a doctor's code, so `knownDoctors` must leave it out.
  for (const code of ['1', '2', 'notes']) mkdirSync(join(folder, 'doctors', code), { recursive: true });
  write('doctors/1/name', '');
  write('doctors/2/name', '{"name": "Dr Klein"}');
  expect(getWindowSize()).toEqual({ width: 1280, height: 800 });
  expect(getIsServer()).toBe(true);
  expect(knownDoctors().map(getDoctorName)).toEqual([null, 'Dr Klein']);
  expect(getDoctorName(DoctorCode.from('3'))).toBe(null);
  rmSync(folder, { recursive: true });
});
