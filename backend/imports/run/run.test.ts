import { existsSync } from 'node:fs';
import { expect, test } from 'vitest';
import { testPractice } from '../../app/testing.ts';
import { storedFilePath } from '../../files/files.ts';
import { insertPatientIfMissing } from '../../patients/patients.ts';
import type { ImportInvoice, ImportRecord } from '../source.ts';
import { listImportRuns, readImportReport } from './report.ts';
import { runImport } from './run.ts';
import { contentOf, planOf, type TestPerson, testTools } from './testing.ts';
import { undoImport } from './undo.ts';

const at = '2019-03-12 10:20:00';
const bytes = (text: string) => ({ name: 'scan.pdf', bytes: Buffer.from(`%PDF-1.4 ${text}`) });

const records: ImportRecord[] = [
  {
    reference: 'v1',
    kind: 'visit',
    at,
    texts: [
      { type: 'reason', text: 'Toux' },
      { type: 'icd10', text: 'J06.9 R05' },
    ],
  },
  { reference: 't1', kind: 'text', at, text: 'Repos\n3 jours', validUntil: '2019-06-12 00:00:00' },
  { reference: 'l1', kind: 'text', at, text: 'Cher confrère', isLetter: true },
  {
    reference: 'm1',
    kind: 'medicines',
    at,
    lines: [{ name: 'Dafalgan 1 g', instructions: '3 x 1', quantity: 1, cnsId: null }],
    attachedText: 'Au repas',
    isDateUnknown: true,
  },
  {
    reference: 'c1',
    kind: 'chronic-list',
    at,
    name: null,
    versions: [
      { date: '2018-01-01', lines: [{ name: 'Aspirine', instructions: '1', quantity: 1, cnsId: null }] },
      { date: '2019-01-01', lines: [{ name: 'Aspirine', instructions: '2', quantity: 1, cnsId: null }] },
    ],
  },
  { reference: 'f1', kind: 'fixed-text', at, type: 'allergies', text: 'Pénicilline' },
  { reference: 'f2', kind: 'fixed-text', at, type: 'vaccinations', text: 'Tétanos 2018' },
  { reference: 'n1', kind: 'memo', at, text: 'Appeler la fille' },
  { reference: 's1', kind: 'file', at, file: bytes('scan'), title: 'Radio' },
];

const invoice: ImportInvoice = {
  reference: 'i1',
  kind: 'invoice',
  at,
  number: '19/117',
  bankAccount: { name: 'BCEE', iban: 'LU28 0019 4006 4475 0000', bic: 'BCEELULL' },
  invoice: {
    createdAt: at,
    data: JSON.stringify([{ code: 'C1', dent: '', tarif: '50,00' }]),
    isPid: 0,
    patientAmount: 5000,
    cnsAmount: 0,
    totalAmount: 5000,
    paidByPatientAt: at,
    paymentMethod: 'bank',
    details: '{"source":"test"}',
  },
};

const anna: TestPerson = {
  reference: '7',
  card: { matricule: '1980010112345', surname: 'Muller', name: 'Anna', birthDate: '1980-01-01' },
  records,
  invoices: [invoice],
};
const jos: TestPerson = {
  reference: '8',
  card: { matricule: '1970020254321', surname: 'Weber', name: 'Jos', birthDate: '1970-02-02' },
  records: [{ reference: 'v9', kind: 'visit', at, texts: [{ type: 'reason', text: 'Chute' }] }],
};

test('a run writes everything once, says so, and is taken back without a trace', async () => {
  const { doctor, db } = testPractice();
  insertPatientIfMissing(db, jos.card);
  const before = contentOf(db);
  const id = await runImport(planOf(doctor, [anna, jos]), testTools());

  const report = readImportReport(id);
  expect(report.doctors[0]).toMatchObject({
    people: { new: 1, added: 1 },
    known: 0,
    missing: [],
    notes: [],
    counts: {
      patients: 1,
      consultations: 2,
      icd10Codes: 1,
      prescriptions: 1,
      letters: 1,
      medicationPrescriptions: 1,
      chronicLists: 1,
      allergies: 1,
      vaccinations: 1,
      memos: 1,
      scannedFiles: 1,
      invoices: 1,
    },
  });
  const after = contentOf(db);
  const scan = db.get<{ uuid: Buffer; type: string }>`SELECT uuid, type FROM files`!;
  expect(existsSync(storedFilePath(doctor, scan)!)).toBe(true);

  const again = await runImport(planOf(doctor, [anna, jos]), testTools());
  expect(readImportReport(again).doctors[0]).toMatchObject({ counts: {}, known: 11, missing: [], notes: [] });
  expect(contentOf(db)).toEqual(after);

  await undoImport(again, testTools());
  expect(contentOf(db)).toEqual(after);
  await undoImport(id, testTools());
  expect(contentOf(db)).toEqual(before);
  expect(existsSync(storedFilePath(doctor, scan)!)).toBe(false);
  expect(listImportRuns().map(({ state, canUndo }) => [state, canUndo])).toEqual([
    ['undone', false],
    ['undone', false],
  ]);

  await runImport(planOf(doctor, [anna, jos]), testTools());
  expect(db.value`SELECT count(*) FROM consultation_data`).toBe(2);
});
