import { mkdirSync, mkdtempSync, readdirSync, readFileSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterEach, beforeEach, expect, test } from 'vitest';
import type { Desktop } from '#desktop/desktop.ts';
import { banks } from '#shared/billing/bank/banks.ts';
import { parseBankStatement } from '#shared/billing/bank/statement.ts';
import { statusMarks } from '#shared/billing/invoices/invoice-status.ts';
import { addDays, localDay, startOfDay } from '#shared/dates.ts';
import { memoState } from '#shared/healthnet/memo-state.ts';
import type { HealthNetMemo } from '#shared/healthnet/records.ts';
import { isCheckedRealMatricule } from '#shared/patients/matricule.ts';
import { parseIcd10Text } from '#shared/records/icd10.ts';
import { matchStatement } from '../billing/bank/candidates.ts';
import { sampleBankStatement } from '../billing/demo/bank-statements.ts';
import { countInvoicesByStatus } from '../billing/history/history-counts.ts';
import { writeActivityLog } from '../core/calls/activity-log.ts';
import { demoDoctors } from '../core/data/demo-practice.ts';
import { DoctorCode } from '../core/data/doctor-code.ts';
import {
  getBackupsPath,
  getIsDemo,
  getIsServer,
  knownDoctors,
  setIsMulti,
  setUserDataFolder,
} from '../core/data/installation.ts';
import { onChange } from '../core/events.ts';
import { installFeatures } from '../core/feature.ts';
import { setDesktop } from '../core/processes/desktop.ts';
import { setServiceMode } from '../core/processes/service-mode.ts';
import { cancelWork, workState } from '../core/processes/work.ts';
import { closeAllDatabases, closeDatabase, databaseOf } from '../db/doctor-databases.ts';
import { readSetting } from '../db/settings.ts';
import { removeDataFolder, testMigrationContext } from '../db/testing.ts';
import { createDoctor, getDoctorRow } from '../doctors/doctors.ts';
import { features } from '../features.ts';
import { findMemos, readAlerts } from '../healthnet/memos/find-memos.ts';
import { getMultiPorts, setMultiPortsConfig } from '../network/ports.ts';
import { sampleIcd10Codes } from '../reference/samples.ts';
import { findUserByPassword, hasUsers } from '../users/users.ts';
import { createDemoPractice, DEMO_CREATION, removeDemoDoctors, removeDueDemoDoctors } from './demo.ts';
import { readPeople } from './people.ts';
import { setDemoDoctorsRemoval } from './settings.ts';

let folder: string;
beforeEach(() => {
  installFeatures(features);
  folder = mkdtempSync(join(tmpdir(), 'vuzo-demo-'));
  setUserDataFolder(folder);
  setDesktop({ secure: testMigrationContext.secure } as Desktop);
});
afterEach(() => removeDataFolder(folder));

const real = DoctorCode.from('90000034');
const [kestra, joris, mila] = demoDoctors as [DoctorCode, DoctorCode, DoctorCode];

const filesOf = (path: string) =>
  readdirSync(path, { recursive: true, withFileTypes: true })
    .filter((entry) => entry.isFile())
    .map((entry) => join(entry.parentPath, entry.name));

/** Every file that still mentions the demo, in its name or its content. */
const traces = () =>
  filesOf(folder).filter((file) =>
    /9900000\d|Dolvan|Vantell|Ferrand/.test(file + readFileSync(file, 'latin1')),
  );

test('a practice that one would show, the same at each run', async () => {
  expect(await createDemoPractice()).toBe(kestra);
  expect(workState(DEMO_CREATION, null)).toMatchObject({ state: 'done', part: 1 });
  expect([getIsDemo(), getIsServer()]).toEqual([true, true]);

  const db = databaseOf(kestra);
  const states: string[] = countInvoicesByStatus(db, {}).map(({ invoice_status }) => invoice_status);
  expect(states).toEqual(expect.arrayContaining(['Prefacture', ...Object.keys(statusMarks)]));
  const numbers = db.all<{ matricule: number }>`SELECT matricule FROM patients WHERE no_matricule IS NULL`;
  expect(numbers.length).toBeGreaterThan(300);
  expect(numbers.filter(({ matricule }) => !isCheckedRealMatricule(String(matricule)))).toEqual([]);
  expect(db.value`SELECT count(*) FROM invoices WHERE created_at > datetime('now')`).toBe(0);
  expect(
    db.value`SELECT count(*) FROM invoices WHERE created_at > datetime('now', '-1 day')`,
  ).toBeGreaterThan(2);
  expect(db.value`SELECT count(*) FROM invoices JOIN patients ON patients.id = patient_id
    WHERE birth_date > created_at`).toBe(0);

  expect(
    db.value`SELECT max(julianday('now') - julianday(created_at)) FROM consultation_data`,
  ).toBeGreaterThan(12 * 364);
  expect(db.value`SELECT count(*) FROM consultation_data JOIN patients ON patients.id = patient_id
    WHERE created_at NOT BETWEEN birth_date AND date('now')`).toBe(0);

  // Whoever tries the search looks for what stands in the records.
  const known = sampleIcd10Codes('fr').map(({ code }) => code);
  const written = db.all<{ text: string }>`SELECT DISTINCT data ->> '11' AS text FROM consultation_data
    WHERE text <> ''`.flatMap(({ text }) => parseIcd10Text(text).map(({ code }) => code));
  expect(written.filter((code) => !known.includes(code!))).toEqual([]);

  expect(readSetting(db, 'calendarPracticeMode')).toBe('offline');
  const dayStart = (offset: number) => startOfDay(addDays(localDay(), offset));
  expect(
    db.value`SELECT count(*) FROM calendar_appointments WHERE appointment_status = 'approved'
      AND start_at BETWEEN ${dayStart(0)} AND ${dayStart(1)}`,
  ).toBeGreaterThanOrEqual(8);

  for (const bank of banks) {
    const statement = parseBankStatement(sampleBankStatement(db, bank), 'BGL')!;
    expect(statement.bank).toBe(bank);
    const found = matchStatement(db, statement.payments).map(({ matchType }) => matchType);
    expect(found.join()).toMatch(/^(reference,){3}.*none$/);
  }

  // Invoice numbers ascend with the dates.
  expect(databaseOf(joris)
    .value`SELECT count(*) FROM invoices JOIN invoices AS next ON next.id = invoices.id + 1
    WHERE date(next.created_at) < date(invoices.created_at)`).toBe(0);

  const { doctor, colleague, secretary } = readPeople()!;
  const at = async (code: DoctorCode) =>
    Promise.all(
      [doctor, colleague, secretary].map(
        async ({ password }) => (await findUserByPassword(databaseOf(code), password))?.name,
      ),
    );
  expect(await at(kestra)).toEqual([doctor.name, undefined, secretary.name]);
  expect(await at(joris)).toEqual([doctor.name, colleague.name, secretary.name]);

  const ofDietitian = databaseOf(mila);
  const courses = ofDietitian.all<{ status: string }>`SELECT DISTINCT status FROM cns_ordonnances`;
  expect(courses.map(({ status }) => status)).toEqual(
    expect.arrayContaining(['draft', 'sent', 'ok', 'sus', 'ko', 'done', 'closed']),
  );
  expect(ofDietitian.value`SELECT count(*) FROM cns_memo_lines WHERE paid < net`).toBe(1);
  expect(readAlerts(ofDietitian)).toMatchObject({
    contested: 1,
    rejected: 1,
    sendAlert: true,
    billAlert: false,
  });
  const { memos, files } = findMemos(ofDietitian, { segment: 'all', text: '', count: 100 });
  const stateOf = (memo: HealthNetMemo) =>
    memoState(
      memo,
      files.find(({ id }) => id === memo.fileId),
    );
  for (const [segment, state] of Object.entries({ send: 'ready', contested: 'contested' } as const)) {
    const found = findMemos(ofDietitian, { segment, text: '', count: 100 } as Parameters<
      typeof findMemos
    >[1]);
    expect(found.memos.map(({ id }) => id)).toEqual(
      memos.filter((memo) => stateOf(memo).state === state).map(({ id }) => id),
    );
  }
  expect(findMemos(ofDietitian, { segment: 'unpaid', text: '', count: 100 }).total).toBe(
    memos.filter((memo) => stateOf(memo).isCollectable).length,
  );

  const people = () => databaseOf(kestra).all`SELECT surname, name, matricule, phone, city FROM patients`;
  const before = people();
  await removeDemoDoctors();
  await createDemoPractice();
  expect(people()).toEqual(before);
});

test('its removal leaves nothing of it, and the real doctor beside it as he was', async () => {
  await createDemoPractice();
  createDoctor(real, { title: 'Dr', name: 'Anna', surname: 'Weber' });
  expect(hasUsers(databaseOf(real))).toBe(false);
  const served = (codePrestataire: DoctorCode, port: number) => ({ port, codePrestataire, serverToken: 't' });
  setMultiPortsConfig([served(kestra, 54382), served(real, 54383), served(joris, 54384)]);
  closeDatabase(real);
  for (const doctor of [kestra, real]) {
    mkdirSync(getBackupsPath(doctor), { recursive: true });
    writeFileSync(join(getBackupsPath(doctor), 'backup'), 'enciphered');
  }
  const ofReal = () =>
    [join(folder, 'multi-corvan-tide', real), getBackupsPath(real)]
      .flatMap(filesOf)
      .map((file) => [file, readFileSync(file, 'base64')]);
  const before = ofReal();
  expect(traces().length).toBeGreaterThan(5);

  const logged = writeActivityLog('userSignedIn', kestra, 1, 'users');
  await removeDemoDoctors();
  await logged;
  expect(traces()).toEqual([]);
  expect(knownDoctors()).toEqual([real]);
  expect(getMultiPorts()).toEqual([served(real, 54383)]);
  expect([getIsDemo(), getIsServer()]).toEqual([false, true]);
  expect(ofReal()).toEqual(before);
  expect(getDoctorRow(databaseOf(real))).toMatchObject({ surname: 'Weber' });
});

test('a service whose demo is removed goes on serving, for the practice’s own doctors', async () => {
  await createDemoPractice();
  setServiceMode({ runsAs: 'service', serverFolder: folder });
  await removeDemoDoctors().finally(() => setServiceMode(null));
  expect([getIsDemo(), getIsServer()]).toEqual([false, true]);
});

test('a creation that is cancelled leaves nothing', async () => {
  const stop = onChange(() => {
    if (workState(DEMO_CREATION, null)?.step === 'invoices') cancelWork(DEMO_CREATION, null);
  });
  await expect(createDemoPractice()).rejects.toMatchObject({ code: 'cancelled' });
  stop();
  expect(workState(DEMO_CREATION, null)).toMatchObject({ state: 'cancelled' });
  expect([traces(), knownDoctors(), getIsServer()]).toEqual([[], [], false]);
});

test('the next start clears away what a killed creation left, and never anybody else', () => {
  setIsMulti(true);
  createDoctor(real, { title: 'Dr', name: 'Anna', surname: 'Weber' });
  createDoctor(kestra, { title: 'Dr', name: 'Kestra', surname: 'Dolvan' });
  setDemoDoctorsRemoval({ codes: [kestra, real, '..'] });
  closeAllDatabases();
  removeDueDemoDoctors();
  expect(traces()).toEqual([]);
  expect(getDoctorRow(databaseOf(real))).toMatchObject({ surname: 'Weber' });
});

test('nobody gets a demo among his own patients', async () => {
  createDoctor(real, { title: 'Dr', name: 'Anna', surname: 'Weber' });
  await expect(createDemoPractice()).rejects.toMatchObject({ code: 'not_a_new_installation' });
  expect(knownDoctors()).toEqual([real]);
});
