/*
 * Checks which doctor a call is resolved to, with one doctor as the window's own and a second one
 * registered on port 54382. A row gives the server flag, the target and the outcome; a refusal is
 * compared by its message.
 */
import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterAll, beforeAll, expect, test } from 'vitest';
import { DoctorCode } from '../core/data/doctor-code.ts';
import { setIsServer, setUserDataFolder } from '../core/data/installation.ts';
import { setMultiPortsConfig } from '../network/ports.ts';
import { resolveDoctorOfCall } from './doctor-of-call.ts';

const folder = mkdtempSync(join(tmpdir(), 'vuzo-doctor-'));
const own = DoctorCode.from('12345678');
const served = DoctorCode.from('23456789');
beforeAll(() => {
  setUserDataFolder(folder);
  setMultiPortsConfig([{ port: 54382, codePrestataire: served, serverToken: 'token' }]);
});
afterAll(() => rmSync(folder, { recursive: true }));

// The number 54382 means a port only while the server flag is set. As text, or without the flag,
// it is parsed as a provider code and comes back as '54382'.
test.each([
  [true, undefined, own],
  [true, '', own],
  [true, ' 12345678 ', own],
  [true, 54382, served],
  [true, 54383, 'Database is not initialized'],
  [true, '54382', '54382'],
  [false, 54382, '54382'],
  [true, 'Dr Weber', 'Invalid doctor code'],
  [true, { code: own }, 'Invalid doctor code'],
])('on a practice server (%s) a call for %o goes to %s', (isServer, target, expected) => {
  setIsServer(isServer);
  const outcome = () => {
    try {
      return resolveDoctorOfCall(own, target);
    } catch (error) {
      return (error as Error).message;
    }
  };
  expect(outcome()).toBe(expected);
});
