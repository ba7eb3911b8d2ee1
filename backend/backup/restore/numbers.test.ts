import { copyFileSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test, vi } from 'vitest';
import { billingPractice, invoiceOf } from '../../billing/testing.ts';
import type { DoctorCode } from '../../core/data/doctor-code.ts';
import { getDbPath, setDoctorName, setIsClient } from '../../core/data/installation.ts';
import { closeAllDatabases, databaseOf, renewMarks } from '../../db/doctor-databases.ts';
import { databaseAt } from '../../db/testing.ts';
import { makeCheckedCopy, stageCheckedCopy } from '../checked-copy.ts';
import { applyStagedRestores, stageCopy } from './stage.ts';

type Copy = Awaited<ReturnType<typeof makeCheckedCopy>>;
const databaseFile = (doctor: DoctorCode) => join(getDbPath(doctor), 'db.db');

function restart() {
  renewMarks();
  closeAllDatabases();
  applyStagedRestores();
}

const waysBack: Record<string, (copy: Copy, write: () => Promise<unknown>) => unknown> = {
  'to a copy': async (copy) => {
    await stageCheckedCopy(copy);
    restart();
  },
  'to a copy, where the database was damaged': async (copy) => {
    await stageCheckedCopy(copy);
    closeAllDatabases();
    writeFileSync(databaseFile(copy.doctor), readFileSync(copy.file).subarray(0, 5000));
    restart();
  },
  'on a new computer': async (copy) => {
    await stageCheckedCopy(copy);
    closeAllDatabases();
    rmSync(databaseFile(copy.doctor));
    restart();
  },
  'by hand': ({ doctor, file }) => {
    restart();
    copyFileSync(file, databaseFile(doctor));
  },
  'by hand, twice on one day': async ({ doctor, file }, write) => {
    restart();
    copyFileSync(file, databaseFile(doctor));
    await write();
    restart();
    copyFileSync(file, databaseFile(doctor));
  },
  'to a copy that can’t be opened, and then to another': async (copy) => {
    await stageCheckedCopy(copy);
    restart();
    await stageCheckedCopy(copy);
    restart();
  },
};

test.each(
  Object.entries(waysBack).flatMap(([way, goBack]) =>
    (['number', 'year-number'] as const).map((format) => ({ way, format, goBack })),
  ),
)('no invoice number comes twice after going back $way ($format)', async ({ format, goBack }) => {
  const { ask, doctor } = billingPractice();
  setIsClient(false);
  setDoctorName('Dr Weber', doctor);
  renewMarks();
  vi.spyOn(console, 'warn').mockImplementation(() => {});
  await ask('change-billing-settings', { invoiceNumberFormat: format });
  const write = async () => {
    const { invoiceId } = await ask('add-facture-classique', { ...invoiceOf(['10,00']) });
    const [row] = databaseOf(doctor).all<{ number: string }>`
      SELECT coalesce(custom_invoice_number, id) AS number FROM invoices WHERE id = ${invoiceId}`;
    return String(row!.number);
  };
  const given = [await write()];
  const copy = await makeCheckedCopy(doctor, 'import');
  given.push(await write(), await write());
  await goBack(copy, async () => given.push(await write()));
  expect(databaseOf(doctor).value`SELECT count(*) FROM invoices`).toBe(1);
  given.push(await write(), await write());
  restart();
  given.push(await write());
  expect(new Set(given).size).toBe(given.length);
});

test('a dismissed secretary stays out, also after a restore from before an update', async () => {
  const { doctor, folder } = billingPractice();
  setIsClient(false);
  setDoctorName('Dr Weber', doctor);
  closeAllDatabases();
  const earlier = databaseAt(207);
  earlier.run`INSERT INTO users (name, password) VALUES ('Anna', 'a'), ('Lena', 'b')`;
  earlier.run`INSERT INTO invoices_preview (id, patient_id, created_at, data) VALUES (7, 1, '2026-01-01', '[]')`;
  const copy = join(folder, 'copy.db');
  writeFileSync(copy, earlier.connection.serialize());
  // The update counts from the rows that are left by then.
  earlier.run`DELETE FROM invoices_preview`;
  earlier.run`DELETE FROM users WHERE name = 'Lena'`;
  writeFileSync(databaseFile(doctor), earlier.connection.serialize());
  databaseOf(doctor);
  await stageCopy(doctor, copy);
  restart();
  expect(databaseOf(doctor).all`SELECT name FROM users`).toEqual([{ name: 'Anna' }]);
});
