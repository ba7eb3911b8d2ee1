import { copyFileSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test, vi } from 'vitest';
import { billingPractice, invoiceOf } from '../../billing/testing.ts';
import type { DoctorCode } from '../../core/doctor-code.ts';
import { getDbPath, setDoctorName, setIsClient } from '../../core/installation.ts';
import { closeAllDatabases, databaseOf, renewMarks } from '../../db/doctor-databases.ts';
import { makeCheckedCopy, stageCheckedCopy } from '../checked-copy.ts';
import { applyStagedRestores } from './stage.ts';

type Copy = Awaited<ReturnType<typeof makeCheckedCopy>>;
const databaseFile = (doctor: DoctorCode) => join(getDbPath(doctor), 'db.db');

function restart() {
  renewMarks();
  closeAllDatabases();
  applyStagedRestores();
}

const waysBack: Record<string, (copy: Copy) => unknown> = {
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
  await goBack(copy);
  expect(databaseOf(doctor).value`SELECT count(*) FROM invoices`).toBe(1);
  given.push(await write(), await write());
  restart();
  given.push(await write());
  expect(new Set(given).size).toBe(given.length);
});
