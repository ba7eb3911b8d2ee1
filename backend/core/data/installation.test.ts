/*
 * Exercises the settings on real files, with a fresh temporary folder per test. The folder and the
 * cache of read values are module state, so a test calls `setUserDataFolder` first, and again
 * wherever a changed file must be read anew.
 */
import { mkdirSync, mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import type { Desktop } from '#desktop/desktop.ts';
import { openSecureStorage } from '#desktop/native/secure.ts';
import { getWindowSize } from '../../workstation/settings.ts';
import { setDesktop } from '../processes/desktop.ts';
import { DoctorCode } from './doctor-code.ts';
import {
  getDoctorName,
  getIsServer,
  getMachineHash,
  getStoredUserPassword,
  heldDoctors,
  knownDoctors,
  setUserDataFolder,
} from './installation.ts';

test('a damaged file counts as not set, and the other settings and doctors stay', () => {
  const folder = mkdtempSync(join(tmpdir(), 'vuzo-installation-'));
  setUserDataFolder(folder);
  const write = (file: string, content: string) => writeFileSync(join(folder, file), content);
  write('windowSize.json', '{"windowSize": {"wid');
  write('isServer.json', '\uFEFF{"isServer": true}');
  for (const code of ['1', '2', 'notes']) mkdirSync(join(folder, 'doctors', code), { recursive: true });
  write('doctors/1/name', '');
  write('doctors/2/name', '{"name": "Dr Klein"}');
  // With this file empty, `getIsMulti` falls back to looking for a `db.db`. The one of doctor 2
  // makes it true, so `heldDoctors` lists that folder alone.
  write('isMulti.json', '');
  mkdirSync(join(folder, 'multi-corvan-tide', '2'), { recursive: true });
  write('multi-corvan-tide/2/db.db', '');
  expect(heldDoctors()).toEqual(['2']);
  expect(getWindowSize()).toEqual({ width: 1280, height: 800 });
  expect(getIsServer()).toBe(true);
  setUserDataFolder(folder);
  // Damaged, and with no `multiPorts.json` yet, so the fallback gives false. Below, the mere
  // presence of that file turns it to true.
  write('isServer.json', '{"isSer');
  expect(getIsServer()).toBe(false);
  setUserDataFolder(folder);
  write('multiPorts.json', '{}');
  expect(getIsServer()).toBe(true);
  expect(knownDoctors().map(getDoctorName)).toEqual([null, 'Dr Klein']);
  expect(getDoctorName(DoctorCode.from('3'))).toBe(null);
  rmSync(folder, { recursive: true });
});

test('a password that was remembered in the clear is sealed once it is read; another computer’s is none', async () => {
  const folder = mkdtempSync(join(tmpdir(), 'vuzo-installation-'));
  setUserDataFolder(folder);
  const storage = (name: string) =>
    openSecureStorage({ keyFile: join(folder, name), keyring: () => Promise.reject(new Error('none')) });
  setDesktop({ secure: await storage('here') } as Desktop);
  const doctor = DoctorCode.from('1');
  const file = join(folder, 'doctors', doctor, 'userPassword.json');
  mkdirSync(join(file, '..'), { recursive: true });
  writeFileSync(file, '{"password": "tilleul"}');

  // Decryption fails, and seven letters are no run of 55 or more Base64 characters, so the text
  // counts as clear, is sealed in place and returned.
  expect(getStoredUserPassword(doctor)).toBe('tilleul');
  expect(readFileSync(file, 'utf8')).not.toContain('tilleul');
  expect(getStoredUserPassword(doctor)).toBe('tilleul');
  setDesktop({ secure: await storage('elsewhere') } as Desktop);
  // Here the text that fails is a long Base64 run, so it is taken as sealed and not returned as
  // the password.
  expect(getStoredUserPassword(doctor)).toBe(null);
  rmSync(folder, { recursive: true });
});

test('a data folder that was copied from another computer gets an id of its own, and an older one keeps it', () => {
  const folder = mkdtempSync(join(tmpdir(), 'vuzo-installation-'));
  const opened = () => {
    setUserDataFolder(folder);
    return getMachineHash();
  };
  writeFileSync(join(folder, 'machineHash.json'), '{"machineHash": "from-an-earlier-version"}');
  expect(opened()).toBe('from-an-earlier-version');
  expect(opened()).toBe('from-an-earlier-version');
  writeFileSync(join(folder, 'hashedMachine.json'), '{"hashedMachine": "another computer"}');
  // A different stored digest marks the folder as copied. 16 random bytes give 32 hex digits, and
  // this computer's digest is stored, or the next opening would make yet another id.
  const own = opened();
  expect(own).toMatch(/^[\da-f]{32}$/);
  expect(opened()).toBe(own);
  rmSync(folder, { recursive: true });
});
