/*
 * Imports a Medicus folder twice into a practice that already holds one of its two invoices, and
 * checks that a known invoice is counted but not inserted again. The whole path is used: load,
 * review, run and report.
 */
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { testPractice } from '../../app/testing.ts';
import { importContext, insertImportedInvoice } from '../../billing/billing.ts';
import { insertImportedPatient } from '../../patients/patients.ts';
import { wholeExport } from '../review/request.ts';
import { writeDbf } from '../sample/write-dbf.ts';

test('what the doctor has billed here too, while he used both programs, doesn’t come a second time', async () => {
  const here = testPractice();
  const { ask, db, doctor, folder } = here;
  const uuid = '3f2504e0-4f89-41d3-9a0c-0305e82c3301';
  // The same matricule stands in the folder, so the import has to add to this patient, not create
  // one.
  const patientId = insertImportedPatient(db, {
    surname: 'Dupont',
    name: 'Jean',
    matricule: '1985071412345',
  })!;
  const amounts = { patientAmount: 0, cnsAmount: 5000, totalAmount: 5000 };
  // The UUID is in capitals here and in small letters in the folder, so the comparison must ignore
  // case.
  const data = JSON.stringify({ codesCNS: [], totalResult: { idMemoireHonoraire: uuid.toUpperCase() } });
  const billed = { patientId, createdAt: '2024-03-02 00:00:00', isPid: 1, data, ...amounts };
  insertImportedInvoice(here, billed, importContext(db));

  // Both invoices share patient, day and amount. Only the UUID tells which one is already here.
  const invoice = { PAT_CLE: 1, FAC_DAT: '2024-03-01', FAC_TOT: 50 };
  const tables = {
    'comm/PATIENT': [{ PAT_CLE: 1, PAT_NOM: 'DUPONT Jean', PAT_MAT: '1985071412345' }],
    'doc01/FACTURE': [
      { ...invoice, FAC_CLE: 1, FAC_UUID: uuid },
      { ...invoice, FAC_CLE: 2, FAC_UUID: '' },
    ],
    'doc01/VISITE': [1, 2].map((key) => ({ FAC_CLE: key, VIS_CLE: key, TARIF_CLE: 'C1', VIS_MNT: 50 })),
  };
  for (const [name, rows] of Object.entries(tables))
    await writeDbf(join(folder, 'sims', `${name}.DBF`), rows);
  await ask('load-import', { path: join(folder, 'sims') });
  const moveIn = async () => {
    await ask('review-import', { request: wholeExport([{ doctor, ownerIds: [], isArchived: false }], {}) });
    const id = await ask('run-import');
    return (await ask('get-import-report', { id })).doctors[0];
  };
  expect(await moveIn()).toMatchObject({ counts: { invoices: 1 }, known: 1, people: { new: 0, added: 1 } });
  // The second run also recognises the invoice without a UUID, which the first run brought in.
  expect(await moveIn()).toMatchObject({ counts: {}, known: 2 });
  expect(db.value`SELECT count(*) FROM invoices`).toBe(2);
});
