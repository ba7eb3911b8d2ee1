/*
 * Checks which copy of the data wins by its time mark, and how an installation for one doctor
 * becomes one for several. Each test gets a fresh temporary folder as user data folder, with real
 * files in it. A switch is read back through getDbPath, because later calls find the data there.
 */
import { mkdirSync, mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterEach, beforeEach, expect, test } from 'vitest';
import { DoctorCode } from '#backend/core/data/doctor-code.ts';
import { getDbPath, getDoctorName, setUserDataFolder } from '#backend/core/data/installation.ts';
import {
  convertToSeveralDoctors,
  detectAndSetDbUsbDrive,
  findNewestFlashDriveBackup,
  markAsActive,
} from './data-folder.ts';
import { closeAllDatabases, ensureDoctorDatabase } from './doctor-databases.ts';
import { testMigrationContext } from './testing.ts';

const doctor = DoctorCode.from('90000112');
let top: string;
beforeEach(() => {
  top = mkdtempSync(join(tmpdir(), 'data-folder-'));
  setUserDataFolder(top);
});
afterEach(() => {
  closeAllDatabases();
  rmSync(top, { recursive: true });
});

function drive(name: string, mark: string): string {
  mkdirSync(join(top, name, 'corvan-tide'), { recursive: true });
  writeFileSync(join(top, name, 'corvan-tide', 'active-drive'), mark);
  return join(top, name);
}

test('the newest copy among the drives is found, the first of two alike', () => {
  const [old, first, second, blank] = [
    drive('a', '1600000000'),
    drive('b', '1700000000 UTC\n'),
    drive('c', '1700000000'),
    drive('d', 'none'),
  ];
  // Parsing stops at the space, so the second mark is 1700000000 too, and of equal marks the
  // earlier path stays. A missing mark, or one without a number, counts as no copy.
  expect(findNewestFlashDriveBackup([old, join(top, 'absent'), first, second, blank])).toEqual({
    maxUnixtime: 1700000000,
    selectedDrivePath: first,
  });
  expect(findNewestFlashDriveBackup(null)).toEqual({ maxUnixtime: null, selectedDrivePath: null });
});

test('a drive takes over only with a newer copy than the one in use', () => {
  const current = getDbPath(doctor);
  const old = drive('old', '1600000000');
  // The current folder has no mark yet and counts as 0, so even 1600000000 is newer.
  expect(detectAndSetDbUsbDrive(current, [old])).toBe(join(old, 'corvan-tide'));
  expect(getDbPath(doctor)).toBe(join(old, 'corvan-tide'));
  markAsActive(current);
  expect(detectAndSetDbUsbDrive(current, [old])).toBe(current);
});

test('an installation for one doctor becomes one for several, with all its data', async () => {
  const db = ensureDoctorDatabase(doctor, getDbPath(doctor), testMigrationContext);
  // The doctors table is still empty. The refusal comes before anything is written, so the
  // conversion can be repeated below.
  expect(() => convertToSeveralDoctors(doctor)).toThrow('No doctor found');
  db.run`INSERT INTO doctors (title, name, surname, health_id, code_prestataire)
    VALUES ('Dr', 'Anne', 'Weber', '', ${doctor})`;
  convertToSeveralDoctors(doctor);

  const folder = getDbPath(doctor);
  expect(folder).toBe(join(top, 'multi-corvan-tide', doctor));
  // Ten digits are seconds; milliseconds would have thirteen.
  expect(readFileSync(join(folder, 'active-drive'), 'utf8')).toMatch(/^\d{10}$/);
  expect(getDoctorName(doctor)).toBe('Dr Anne Weber');
  // The conversion closed the old connection. Were it still open, it would be returned whatever
  // the folder, and the copy would go unread.
  expect(ensureDoctorDatabase(doctor, folder, testMigrationContext).value`SELECT surname FROM doctors`).toBe(
    'Weber',
  );
  expect(() => convertToSeveralDoctors(doctor)).toThrow('Already Multi');
});
