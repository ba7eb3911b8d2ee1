/*
 * Tests the import from end to end on generated samples: a sample is written to a temporary
 * folder, staged, and read back as persons with records and invoices. Some tests change the text
 * of the dump before staging it, to imitate a practice whose tables or types differ. The last two
 * tables of cases skip the staging and check the division of an invoice's amount and the reading
 * of tooth numbers directly.
 */
import { readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, onTestFinished, test } from 'vitest';
import { teethIn } from '#shared/imports/teeth.ts';
import { readLabReport } from '#shared/labs/report.ts';
import { Database } from '../../core/database.ts';
import { jean } from '../../patients/testing.ts';
import { difficultPractice } from '../../patients/testing-people.ts';
import { writeGecamedSample } from '../sample/gecamed.ts';
import type { ImportRecord } from '../source.ts';
import { everythingOf, readExport, stage, temporaryFolder } from '../testing.ts';
import { gecamedInvoice } from './invoices.ts';
import { gecamed } from './source.ts';

const doctors = [
  { firstName: 'Anne', lastName: 'Thill', providerCode: '90000136' },
  { firstName: 'Luc', lastName: 'Faber', providerCode: '90000233' },
  { firstName: 'Eva', lastName: 'Weiß', providerCode: '90000330' },
];

// Both forms go through the same expectations, with the differences between them spelled out where
// they matter.
test.each(['dump', 'xml'] as const)('a %s gives each record once, with its doctor', async (form) => {
  const folder = temporaryFolder();
  const people = difficultPractice({ cards: 200 }).map(({ card, doctor }) => ({ card, doctor }));
  const sample = writeGecamedSample(folder, form, { doctors, people });
  const staged = await stage(gecamed, folder);
  expect(staged.found.form).toBe(form);
  expect(gecamed.problems(staged)).toEqual([]);

  // Reads the staged export again for the given owners; an empty list stands for everybody, as the
  // totals below show.
  const share = (ownerIds: string[]) => {
    const persons = readExport(gecamed, staged, { ...everythingOf(gecamed), ownerIds });
    return {
      persons,
      records: persons.flatMap((person) => person.records),
      invoices: persons.flatMap((person) => person.invoices),
    };
  };
  const all = share([]);
  const count = (kind: ImportRecord['kind'] | 'left-out') =>
    all.records.filter((record) => record.kind === kind).length;
  // The sample reports how many of each it wrote, so a lost or doubled record changes a count. The
  // final zero means that nothing was left out.
  expect([all.persons.length, count('visit'), count('text'), count('file'), count('left-out')]).toEqual([
    sample.people,
    sample.visits,
    sample.prescriptions,
    sample.documents,
    0,
  ]);
  // Tabs, line breaks and backslashes are escaped in a dump, so this text shows that they come
  // back as the characters themselves.
  expect(all.records.find(({ kind }) => kind === 'visit')).toMatchObject({
    at: expect.stringMatching(/ 10:15:00$/),
    texts: [
      { type: 'reason', text: 'Toux\tsèche\ndepuis trois jours \\ nuits' },
      { type: 'diagnosis', text: 'Bronchite' },
    ],
  });
  // The shares of the three doctors add up to the whole, so a record given to two doctors, or to
  // none, would make the sums differ.
  expect(['1', '2', '3'].flatMap((id) => share([id]).records)).toHaveLength(all.records.length);
  // The XML export has neither invoices nor laboratory results.
  expect(all.invoices).toHaveLength(form === 'xml' ? 0 : sample.invoices);
  expect(count('lab-result')).toBe(form === 'xml' ? 0 : sample.labResults);
  if (form === 'dump') expect(all.invoices[0]).toMatchObject({ invoice: { totalAmount: 4930 } });
});

test('a laboratory’s values are read from their rows, or stay behind alone if their keys have other names', async () => {
  const folder = temporaryFolder();
  const card = { surname: 'Ries', name: 'Anna', matricule: '1980010112345', birthDate: '1980-01-01' };
  writeGecamedSample(folder, 'dump', { doctors, people: [{ card, doctor: 0 }] });
  // Stages the folder anew at each call, so the second call sees the dump as rewritten further
  // down.
  const read = async () => {
    const staged = await stage(gecamed, folder);
    const [person] = readExport(gecamed, staged, everythingOf(gecamed));
    // Takes whichever came out, a result or a left-out record, because the two halves of the test
    // expect different kinds.
    const [result] = person!.records.filter(
      (record) => record.kind === 'lab-result' || record.kind === 'left-out',
    );
    return { result, problems: gecamed.problems(staged) };
  };
  const { result } = await read();
  const report = readLabReport((result as { xml: string }).xml)!;
  expect(report).toMatchObject({
    matricules: [card.matricule],
    laboratory: { name: 'Labo du Nord' },
    specimenDate: expect.stringMatching(/T07:30$/),
  });
  // Flattens each section to its heading followed by one line for each result, leaving out empty
  // parts, so that the whole report can be compared as plain text.
  const shown = report.sections.map(({ titleHierarchy, title, results }) => [
    [...titleHierarchy, title].filter(Boolean).join(),
    ...results.map(({ description, value, unit, comments }) =>
      [description, value, unit, comments].filter(Boolean).join(' '),
    ),
  ]);
  expect(shown).toEqual([
    ['HÉMATOLOGIE', 'Hémoglobine 13,1 g/dL', 'Leucocytes 12,4 10³/µL'],
    [
      'Antibiogramme',
      'Urines',
      'E. coli 10^5 UFC/mL',
      'Sensible',
      'Amoxicilline — E. coli Résistant MIC 32 mg/L',
    ],
  ]);

  const dump = join(folder, 'gecamed.pgdump');
  // Renames the key only where it follows one of the two table names and an opening bracket on the
  // same line, since a dot doesn't match a line break. The other tables keep their column names.
  const renamed = /(?<=laboratory_(?:analysis|antibiogram) \(.*)laboratory_result_id/g;
  writeFileSync(dump, readFileSync(dump, 'utf8').replace(renamed, 'result'));
  const other = await read();
  // The result is kept as a left-out record instead of vanishing, and each of the two tables is
  // reported as a problem of its own.
  expect(other.result).toMatchObject({ kind: 'left-out' });
  expect(other.problems.map(({ kind, table }) => [kind, table])).toEqual([
    ['unknown-table', 'gecamed.laboratory_analysis'],
    ['unknown-table', 'gecamed.laboratory_antibiogram'],
  ]);
});

test('a note of a type that only the practice knows has the reference of earlier imports', async () => {
  const folder = temporaryFolder();
  writeGecamedSample(folder, 'dump', { doctors, people: [{ card: jean, doctor: 0 }] });
  const dump = join(folder, 'gecamed.pgdump');
  // Puts a type in words where the sample has the number 3. If the sample's row were worded
  // differently, nothing would be replaced and the expectation below would fail.
  writeFileSync(dump, readFileSync(dump, 'utf8').replace('\t3\tPénicilline', '\tGröße\t1,80 m'));
  const [person] = readExport(gecamed, await stage(gecamed, folder), everythingOf(gecamed));
  // The type is folded in the reference: Größe loses its capital and the dots of the ö but keeps
  // the ß. A change in folding would alter the reference, and the note would no longer match one
  // imported earlier.
  expect(person!.records).toContainEqual(
    expect.objectContaining({ kind: 'memo', reference: 'patient:1:große', text: 'große : 1,80 m' }),
  );
});

test.each<[string, Record<string, string>, object]>([
  ['an invoice', {}, { isPid: 0, patientAmount: 10_000, cnsAmount: 0 }],
  ['one with a reduction', { total: '90.00' }, { isPid: 0, patientAmount: 9000, cnsAmount: 0 }],
  ['a direct payment', { cns_amount: '88.00' }, { isPid: 1, patientAmount: 1200, cnsAmount: 8800 }],
  [
    'a paid one',
    { cns_amount: '88.00', paid_on: '2026-05-10' },
    { paidByPatientAt: '2026-05-10 00:00:00', paidByCnsAt: '2026-05-10 00:00:00' },
  ],
  [
    'an accident',
    { cns_amount: '88.00', accident_number: 'U1' },
    { isPid: 0, patientAmount: 0, cnsAmount: 10_000 },
  ],
])('who owes %s', (_, own, invoice) => {
  const db = new Database(':memory:');
  onTestFinished(() => db.close());
  // Only the columns these cases need exist, so the quantity falls back to 1 and the day of each
  // act to that of the invoice.
  db.script(`CREATE TABLE own_act (row_number INTEGER PRIMARY KEY, invoice_id, id, code, amount);
    INSERT INTO own_act VALUES (1, '7', '1', 'C1', '60.00'), (2, '7', '2', 'E1', '40.00')`);
  expect(gecamedInvoice(db, { id: '7', created: '2026-05-04', ...own }, false)).toMatchObject({ invoice });
});

// One word that isn't a tooth number makes the whole text null, rather than giving the part that
// could be read. 39 is refused because the second digit of a tooth number goes no higher than 8.
test.each([
  ['36', '36'],
  [' 36, 37;', '36,37'],
  ['11-21', '11-21'],
  ['36 urgent', null],
  ['39', null],
  ['', null],
])('the teeth in "%s"', (text, teeth) => {
  expect(teethIn(text)).toBe(teeth);
});
