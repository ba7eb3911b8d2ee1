import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { expect, onTestFinished, test } from 'vitest';
import { Database } from '../../core/database.ts';
import { difficultPractice } from '../../patients/testing-people.ts';
import { indexDocuments } from '../documents.ts';
import { writeMediproSample } from '../sample/medipro.ts';
import type { ImportChoices, ImportRecord, Staged } from '../source.ts';
import { writeStagingFile } from '../staging/staging-file.ts';
import { medipro } from './source.ts';

const doctors = [
  { firstName: 'Anne', lastName: 'Thill', providerCode: '90000136' },
  { firstName: 'Luc', lastName: 'Faber', providerCode: '90000233' },
  { firstName: 'Eva', lastName: 'Weiß', providerCode: '90000330' },
];
const everything: ImportChoices = {
  ownerIds: [],
  practice: null,
  from: null,
  until: null,
  withInvoices: true,
  documentsFolder: null,
  own: { ownerRule: 'referent', foreignRecords: true, scannedDocuments: true, implausibleMeasures: false },
};

function temporaryFolder(): string {
  const folder = mkdtempSync(join(tmpdir(), 'vuzo-medipro-'));
  onTestFinished(() => rmSync(folder, { recursive: true }));
  return folder;
}

async function stage(folder: string): Promise<Staged> {
  const found = (await medipro.recognise(folder))!;
  const file = join(folder, 'staged.db');
  await writeStagingFile(file, medipro, found);
  const db = new Database(file);
  onTestFinished(() => db.close());
  await indexDocuments(db, folder);
  return { db, found };
}

test.each(['xlsx', 'csv', 'xml'] as const)('an export as %s gives each record once', async (form) => {
  const folder = temporaryFolder();
  const people = difficultPractice({ cards: 300 }).map(({ card, doctor }) => ({ card, doctor }));
  const sample = writeMediproSample(folder, form, { doctors, people });
  const staged = await stage(folder);
  expect(staged.found).toMatchObject({ form, missing: [] });
  const problems = medipro.problems(staged);
  expect(problems.filter(({ kind }) => kind !== 'missing-table')).toEqual([]);
  expect(problems).toContainEqual({ kind: 'missing-table', table: 'certificats', rows: 0 });
  expect(medipro.owners(staged).map(({ name }) => name)).toEqual(
    expect.arrayContaining(['Anne Thill', 'Luc Faber', 'Eva Weiß']),
  );

  const shares = [[], ['1'], ['2'], ['3']].map((ownerIds) => {
    const choices = { ...everything, ownerIds };
    const persons = [...medipro.people(staged, choices)];
    const records = persons.flatMap((person) => [...medipro.records(staged, person, choices)]);
    const invoices = persons.flatMap((person) => [...medipro.invoices!(staged, person, choices)]);
    return { persons, records, invoices };
  });
  const [all, ...ofDoctors] = shares as [(typeof shares)[0], ...typeof shares];
  const count = (kind: ImportRecord['kind'] | 'left-out') =>
    all.records.filter((record) => record.kind === kind).length;
  expect(all.persons).toHaveLength(sample.people);
  expect(all.persons[0]!.card).toMatchObject({ surname: people[0]!.card.surname, country: 'Luxembourg' });
  expect(count('visit')).toBe(sample.visits);
  expect(count('file')).toBe(sample.scans);
  expect(count('left-out')).toBe(sample.missingScans);
  expect(all.invoices).toHaveLength(sample.invoices);
  // The doctors' shares together are the whole.
  expect(ofDoctors.flatMap(({ records }) => records)).toHaveLength(all.records.length);
  // Also when each doctor gets a database of his own.
  const practice = [['1'], ['2'], ['3']];
  const ofPractice = practice.flatMap((ownerIds) => {
    const choices = { ...everything, ownerIds, practice };
    return [...medipro.people(staged, choices)].flatMap((person) => [
      ...medipro.records(staged, person, choices),
    ]);
  });
  expect(ofPractice).toHaveLength(all.records.length);
  const references = all.records.flatMap((record) => ('reference' in record ? record.reference : []));
  expect(new Set(references).size).toBe(references.length);
  expect(all.records.filter(({ kind }) => kind === 'visit')[0]).toMatchObject({
    at: expect.stringMatching(/^202[4-6]-/),
    texts: expect.arrayContaining([{ type: 'examination', text: 'Auscultation normale\nGorge rouge' }]),
  });
  expect(all.invoices[0]).toMatchObject({
    number: 'F000001',
    bankAccount: { bic: 'BCEELULL' },
    invoice: { totalAmount: 4930, paymentMethod: 'bank' },
  });
});
