/*
 * Runs the MediPro import from a written export to the finished records, mostly in all three
 * forms. Each test writes a generated sample into a temporary folder, stages it, and compares what
 * the source yields with the numbers that the sample's writer returned or with a query on the
 * staged tables. Tests that need a damaged export overwrite files after the sample is written and
 * before the folder is read again, so this order matters.
 */
import { readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, onTestFinished, test, vi } from 'vitest';
import { difficultPractice } from '../../patients/testing-people.ts';
import { surveyExport } from '../review/survey.ts';
import { digestOfRecord } from '../run/known-records.ts';
import { writeMediproSample } from '../sample/medipro.ts';
import { writeTables } from '../sample/write-tables.ts';
import type { ImportChoices, ImportRecord } from '../source.ts';
import { structureReport } from '../structure-report.ts';
import { everything, readExport, stage, temporaryFolder } from '../testing.ts';
import { medipro } from './source.ts';

/**
 * The tests ask for their shares as owners 1 to 3. The "ß" shows whether a name survives every
 * form.
 */
const doctors = [
  { firstName: 'Anne', lastName: 'Thill', providerCode: '90000136' },
  { firstName: 'Luc', lastName: 'Faber', providerCode: '90000233' },
  { firstName: 'Eva', lastName: 'Weiß', providerCode: '90000330' },
];
/**
 * `own` replaces the one in `everything` as a whole; nothing is merged. An option added there has
 * to be set here too.
 */
const choicesOfAll: ImportChoices = {
  ...everything,
  own: { ownerRule: 'referent', foreignRecords: true, scannedDocuments: true, implausibleMeasures: false },
};

test.each(['xlsx', 'csv', 'xml'] as const)('an export as %s gives each record once', async (form) => {
  const folder = temporaryFolder();
  const people = difficultPractice({ cards: 300 }).map(({ card, doctor }) => ({ card, doctor }));
  const sample = writeMediproSample(folder, form, { doctors, people });
  const staged = await stage(medipro, folder);
  expect(staged.found).toMatchObject({ form, missing: [] });
  const problems = medipro.problems(staged);
  // The sample doesn't fill every table, so missing ones are expected, `certificats` among them.
  // Any other kind of problem fails the test.
  expect(problems.filter(({ kind }) => kind !== 'missing-table')).toEqual([]);
  expect(problems).toContainEqual({ kind: 'missing-table', table: 'certificats', rows: 0 });
  expect(medipro.owners(staged).map(({ name }) => name)).toEqual(
    expect.arrayContaining(['Anne Thill', 'Luc Faber', 'Eva Weiß']),
  );

  // An empty list of owners stands for all of them. This first share is the measure for the three
  // that follow, one for each doctor.
  const shares = [[], ['1'], ['2'], ['3']].map((ownerIds) => {
    const choices = { ...choicesOfAll, ownerIds };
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
  // Scans without a file are the only thing that may be left out: a record dropped for any other
  // reason makes this number too high.
  expect(count('left-out')).toBe(sample.missingScans);
  expect(all.invoices).toHaveLength(sample.invoices);
  // The doctors' shares together are the whole.
  expect(ofDoctors.flatMap(({ records }) => records)).toHaveLength(all.records.length);
  // Also when each doctor gets a database of his own.
  const practice = [['1'], ['2'], ['3']];
  // Here `practice` also tells the source how the owners are divided among databases. The sum must
  // stay the same, or a record was taken twice or by nobody.
  const ofPractice = practice.flatMap((ownerIds) => {
    const choices = { ...choicesOfAll, ownerIds, practice };
    return [...medipro.people(staged, choices)].flatMap((person) => [
      ...medipro.records(staged, person, choices),
    ]);
  });
  expect(ofPractice).toHaveLength(all.records.length);
  // Tomorrow, the same export says the same.
  const digests = () =>
    all.persons.flatMap((person) =>
      [...medipro.records(staged, person, choicesOfAll)].map((record) =>
        record.kind === 'left-out' ? '' : digestOfRecord(record),
      ),
    );
  const today = digests();
  // One day is 864e5 milliseconds. Only `Date` is faked, so real timers go on. A record that
  // contained the moment of the import would now have another digest.
  vi.useFakeTimers({ toFake: ['Date'], now: Date.now() + 864e5 });
  // Registered before the comparison, so the clock is also restored when that fails.
  onTestFinished(() => void vi.useRealTimers());
  expect(digests()).toEqual(today);

  // What is left out may have no reference and is skipped. Among the rest, a repeated one makes
  // the set smaller than the list.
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

test.each(['xlsx', 'csv', 'xml'] as const)('an empty %s file counts as missing', async (form) => {
  const folder = temporaryFolder();
  const people = difficultPractice({ cards: 20 }).map(({ card, doctor }) => ({ card, doctor }));
  const sample = writeMediproSample(folder, form, { doctors, people });
  // Replaces two files of the finished sample with tables that have no rows.
  writeTables(folder, form, { compte: [], paiement: [] });
  const staged = await stage(medipro, folder);
  // Without its payments, a paid invoice looks open: somebody must know.
  expect(medipro.problems(staged)).toContainEqual({ kind: 'missing-table', table: 'paiement', rows: 0 });
  // The invoices themselves must all still come, though nothing is known of their payments or
  // accounts.
  const persons = readExport(medipro, staged, choicesOfAll);
  expect(persons.flatMap(({ invoices }) => invoices)).toHaveLength(sample.invoices);

  // Without rows in a required table, the folder is already refused when it is recognised, before
  // anything is staged. The table is named by its key column.
  writeTables(folder, form, { patient: [] });
  expect(await medipro.recognise(folder)).toMatchObject({ missing: ['patient.id_patients'] });
});

test('an archive whose invoices don’t name their columns brings the rest, and shows their rows', async () => {
  const folder = temporaryFolder();
  const people = difficultPractice({ cards: 20 }).map(({ card, doctor }) => ({ card, doctor }));
  const sample = writeMediproSample(folder, 'csv', { doctors, people });
  const file = join(folder, 'fact_lignes.csv');
  // Drops the heading, so that the first invoice line stands in its place.
  const [, ...lines] = readFileSync(file, 'utf8').trim().split('\r\n');
  writeFileSync(file, lines.join('\r\n'));
  const staged = await stage(medipro, folder);
  const problems = medipro.problems(staged);
  // `rows` equals the number of lines left, not one less: the line at the top must not be lost as
  // a supposed heading.
  expect(problems.filter(({ kind }) => kind !== 'missing-table')).toEqual([
    { kind: 'missing-heading', table: 'fact_lignes', rows: lines.length },
  ]);
  const persons = readExport(medipro, staged, choicesOfAll);
  const visits = persons.flatMap(({ records }) => records).filter(({ kind }) => kind === 'visit');
  expect([persons.length, visits.length]).toEqual([sample.people, sample.visits]);
  // The tables of invoices and payments are intact, but without readable lines no invoice is
  // imported at all.
  expect(persons.flatMap(({ invoices }) => invoices)).toEqual([]);
  const report = structureReport({ ...staged, source: medipro, owners: [], problems });
  expect(report).toContain(`-- fact_lignes — ${lines.length} rows`);
  // The first line is the one that would be missing if it had been read as a heading. The report
  // separates cells with " | " where the file has semicolons.
  expect(report).toContain(lines[0]!.replaceAll(';', ' | '));
});

test('a period brings only the people and records that are dated in it', async () => {
  const folder = temporaryFolder();
  const people = difficultPractice({ cards: 60 }).map(({ card, doctor }) => ({ card, doctor }));
  writeMediproSample(folder, 'csv', { doctors, people });
  const staged = await stage(medipro, folder);
  // Both ends belong to the period, so it covers the whole of March, as the query below does.
  const choices = { ...choicesOfAll, from: '2025-03-01', until: '2025-03-31' };
  const { counts } = surveyExport(staged, medipro, [choices], () => {});
  // The export's dates are text with the day first, so the end of the string picks the month. A
  // patient with three visits in March counts as three consultations but one patient. The aliases
  // must be named like the survey's counts, since the objects are compared by key.
  const visited = staged.db.get`SELECT count(*) AS consultations, count(DISTINCT PATIENT_ID_) AS patients
    FROM own_consultation WHERE ch_date LIKE '%/03/2025'`;
  expect(counts).toMatchObject(visited!);
});
