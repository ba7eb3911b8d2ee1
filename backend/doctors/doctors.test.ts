/*
 * Follows a doctor's record through adding, correcting, removing and adding again, on a real
 * database in a temporary installation. Removal keeps the database, so many of the tests delete
 * the doctor and create him anew to see what he finds again. The secure storage is replaced by one
 * that marks each text with a computer's name, which lets a test move the same database between
 * computers.
 */
import { rmSync } from 'node:fs';
import { beforeEach, expect, onTestFinished, test } from 'vitest';
import { type Desktop, OtherComputerError } from '#desktop/desktop.ts';
import { openInstallation } from '../app/testing.ts';
import { DoctorCode } from '../core/data/doctor-code.ts';
import {
  getDoctorName,
  isDoctorArchived,
  knownDoctors,
  setIsMulti,
  userDataFile,
} from '../core/data/installation.ts';
import { insert, sql } from '../core/database.ts';
import { setDesktop } from '../core/processes/desktop.ts';
import { closeAllDatabases, databaseOf } from '../db/doctor-databases.ts';
import { readSetting } from '../db/settings.ts';
import { listHeldDoctors } from './doctor-list.ts';
import { createDoctor, deleteDoctor, getDoctorRow, updateDoctorDetails } from './doctors.ts';
import { getDoctorKeysAndCert, saveMachineKeys } from './keys.ts';

const doctor = DoctorCode.from('90000034');
const anna = { title: 'Dr', name: 'Anna', surname: 'Weber' };

/** The secure storage of one of several computers. */
function workAt(computer: string) {
  // Text sealed as "first:key" opens only while the test works at "first"; elsewhere it throws as
  // a foreign computer's would.
  const decrypt = (sealed: string) => {
    if (!sealed.startsWith(`${computer}:`)) throw new OtherComputerError();
    return sealed.slice(computer.length + 1);
  };
  setDesktop({ secure: { kind: 'file', encrypt: (text) => `${computer}:${text}`, decrypt } } as Desktop);
}

beforeEach(() => {
  onTestFinished(openInstallation().close);
  workAt('first');
});

test('a doctor is added once, with his own chat token, and his name follows what is written of him', () => {
  createDoctor(doctor, { ...anna, healthId: ' 1234567 ', specialty: 21 });
  const db = databaseOf(doctor);
  expect(getDoctorRow(db)).toMatchObject({
    title_name_surname: 'Dr Anna Weber',
    health_id: '1234567',
    specialty_v2: 21,
  });
  expect(db.value`SELECT chat_token FROM doctors`).toMatch(/^[0-9a-f]{64}$/);
  // The doctor's row isn't deleted, so a second one is refused.
  expect(() => createDoctor(doctor, anna)).toThrow('doctor_exists');

  // Only the surname is given; the first name and the eHealth ID have to stay.
  updateDoctorDetails({ doctor, db }, { surname: 'Weber-Klein' });
  expect(getDoctorName(doctor)).toBe('Dr Anna Weber-Klein');
  expect(getDoctorRow(db)).toMatchObject({ name: 'Anna', health_id: '1234567' });
});

test('a corrected eHealth ID leaves the letters of printed invoices as they are', () => {
  createDoctor(doctor, { ...anna, healthId: '1234567' });
  const db = databaseOf(doctor);
  // No invoice has letters in its number yet, so nothing is fixed and letters_key still follows
  // the new ID.
  updateDoctorDetails({ doctor, db }, { healthId: '7654321' });
  expect(getDoctorRow(db)?.letters_key).toBe('7654321');
  // From this invoice on, the letters depend on the ID 7654321.
  insert(db, 'invoices', {
    ...{ doctor_id: 1, patient_id: 1, created_at: '2026-03-05 10:00:00', data: '[]' },
    ...{ patient_amount: 0, cns_amount: 0, total_amount: 0, invoice_number_format: 'encrypted-number' },
  });
  // The first change stores 7654321 as letters_key. The second finds it set and must not replace
  // it with 7654322.
  for (const healthId of ['7654322', '7654323']) {
    updateDoctorDetails({ doctor, db }, { healthId });
    expect(getDoctorRow(db)).toMatchObject({ health_id: healthId, letters_key: '7654321' });
  }
});

test.each([
  [{ specialty: 21 }, '3.12,3.06a,3.06b,CP8'],
  [{ specialty_text: 'Diététique' }, null],
])('a new doctor has the codes of his profession: %j', (speciality, codes) => {
  createDoctor(doctor, { ...anna, ...speciality });
  // Without any rows group_concat gives null, so null means that no codes were added.
  expect(databaseOf(doctor).value`SELECT group_concat(code ORDER BY id) FROM cns_codes`).toBe(codes);
});

test('a new dietitian gets the record of her profession, unless she has arranged one or written in it', () => {
  const dietitian = { ...anna, specialty_text: 'Diététique' };
  createDoctor(doctor, { ...anna, specialty: 21 });
  const db = databaseOf(doctor);
  const layout = () => readSetting(db, 'patientLayoutConfig')!;
  // Removes the doctor and adds him with another card to the same database, then returns the
  // layout he finds.
  const addedAgain = (card: typeof anna) => {
    deleteDoctor({ doctor, db });
    createDoctor(doctor, card);
    return layout();
  };
  const usual = layout();
  expect(usual).not.toContain('cnsOrdonnances');
  // One entry in the patient record is enough to keep the layout as it was.
  db.run`INSERT INTO fixed_data (patient_id, fixed_data_type_id, text) VALUES (1, 1, 'Asthme')`;
  expect(addedAgain(dietitian)).toBe(usual);
  db.run`DELETE FROM fixed_data`;
  expect(addedAgain(dietitian)).toContain('cnsOrdonnances');
  expect(readSetting(db, 'dietitian-layout-applied')).toBe('true');
  // Changes the layout as a doctor's own arrangement would, which must survive being added again.
  db.run`UPDATE settings SET value = replace(value, '38', '40') WHERE key = 'patientLayoutConfig'`;
  const own = layout();
  expect(addedAgain(dietitian)).toBe(own);
});

test('a removed doctor leaves the list without his keys, and finds his data when he is added again', () => {
  createDoctor(doctor, { ...anna, healthId: '1234567' }, { keys: { privateKey: 'key', cert: 'cert' } });
  const db = databaseOf(doctor);
  const own = { details: 'Cabinet Weber', bank_accounts: '[{"id":1,"iban":"LU12"}]', bank_details: 'LU12' };
  const address = { numeroRue: '12', rue: 'rue de la Gare', localite: 'Esch', telephone: '26 54 01' };
  // The bank columns aren't fields of a card, so the row is written directly.
  db.run`UPDATE doctors SET ${sql.set({ ...own, ...address })}`;
  db.run`INSERT INTO settings (key, value) VALUES ('main-page', 'invoice')`;
  deleteDoctor({ doctor, db });
  expect(knownDoctors()).toEqual([]);
  expect(getDoctorRow(db)).toBe(null);

  // An empty field of the card counts as not given, so the former eHealth ID returns.
  createDoctor(doctor, { ...anna, surname: 'Weber-Klein', healthId: '' });
  expect(getDoctorKeysAndCert(db)).toBe(null);
  const found = { ...own, ...address, surname: 'Weber-Klein', health_id: '1234567' };
  expect(getDoctorRow(db)).toMatchObject(found);
  expect(readSetting(databaseOf(doctor), 'main-page')).toBe('invoice');
  deleteDoctor({ doctor, db });
  // A locality alone already replaces the whole address: street and number become null instead of
  // mixing Esch's street with Diekirch. The telephone isn't part of it and stays.
  createDoctor(doctor, { ...anna, localite: 'Diekirch' });
  expect(getDoctorRow(db)).toMatchObject({
    ...found,
    surname: anna.surname,
    ...{ numeroRue: null, rue: null, localite: 'Diekirch' },
  });
});

test.each([true, false])(
  'a doctor whose data lie here is listed, whatever an earlier version kept (several: %s)',
  (isMulti) => {
    setIsMulti(isMulti);
    createDoctor(doctor, anna, { archived: true });
    closeAllDatabases();
    // Drops the installation's list while the databases stay, so name and archived state can only
    // come back from the records.
    rmSync(userDataFile('doctors'), { recursive: true });
    listHeldDoctors();
    expect(knownDoctors()).toEqual([doctor]);
    expect(getDoctorName(doctor)).toBe('Dr Anna Weber');
    expect(isDoctorArchived(doctor)).toBe(true);

    deleteDoctor({ doctor, db: databaseOf(doctor) });
    // The database is still on disk, but its row is marked as deleted and must not bring the
    // doctor back.
    listHeldDoctors();
    expect(knownDoctors()).toEqual([]);
  },
);

test('each computer reads the keys that were given to it, whatever others keep in a copied database', () => {
  createDoctor(doctor, anna, { keys: { privateKey: 'old', cert: 'cert' } });
  const db = databaseOf(doctor);
  // Puts keys sealed by a third computer into the doctor's row, as a copied database would hold
  // them.
  db.run`UPDATE doctors SET private_key = 'earlier:key', cert = 'earlier:cert'`;
  workAt('second');
  // Nothing was sealed by "second" so far, and foreign keys count as none instead of raising an
  // error.
  expect(getDoctorKeysAndCert(db)).toBe(null);
  saveMachineKeys(db, { privateKey: 'second', cert: 'cert' });
  expect(getDoctorKeysAndCert(db)?.privateKey).toBe('second');
  workAt('earlier');
  // Saving at "second" has left the keys of "earlier" readable there.
  expect(getDoctorKeysAndCert(db)?.privateKey).toBe('key');
  // New keys take precedence over those this computer could read before.
  saveMachineKeys(db, { privateKey: 'renewed', cert: 'cert' });
  expect(getDoctorKeysAndCert(db)?.privateKey).toBe('renewed');
});
