import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { expect, onTestFinished, test } from 'vitest';
import { teethIn } from '#shared/imports/teeth.ts';
import { Database } from '../../core/database.ts';
import { difficultPractice } from '../../patients/testing-people.ts';
import { indexDocuments } from '../documents.ts';
import { writeGecamedSample } from '../sample/gecamed.ts';
import type { ImportChoices, ImportRecord } from '../source.ts';
import { writeStagingFile } from '../staging/staging-file.ts';
import { gecamed } from './source.ts';

const doctors = [
  { firstName: 'Anne', lastName: 'Thill', providerCode: '90000136' },
  { firstName: 'Luc', lastName: 'Faber', providerCode: '90000233' },
  { firstName: 'Eva', lastName: 'Weiß', providerCode: '90000330' },
];

test.each(['dump', 'xml'] as const)('a %s gives each record once, with its doctor', async (form) => {
  const folder = mkdtempSync(join(tmpdir(), 'vuzo-gecamed-'));
  const people = difficultPractice({ cards: 200 }).map(({ card, doctor }) => ({ card, doctor }));
  const sample = writeGecamedSample(folder, form, { doctors, people });
  const found = (await gecamed.recognise(folder))!;
  expect(found.form).toBe(form);
  const file = join(folder, 'staged.db');
  await writeStagingFile(file, gecamed, found);
  const db = new Database(file);
  onTestFinished(() => {
    db.close();
    rmSync(folder, { recursive: true });
  });
  await indexDocuments(db, found.path);
  const staged = { db, found };
  expect(gecamed.problems(staged)).toEqual([]);

  const own = Object.fromEntries(
    Object.entries(gecamed.ownChoices).map(([name, choice]) => [
      name,
      typeof choice === 'boolean' ? true : choice[0]!,
    ]),
  );
  const share = (ownerIds: string[]) => {
    const choices: ImportChoices = {
      ...{
        ownerIds,
        practice: null,
        from: null,
        until: null,
        withInvoices: true,
        documentsFolder: null,
        own,
      },
    };
    const persons = [...gecamed.people(staged, choices)];
    return {
      persons,
      records: persons.flatMap((person) => [...gecamed.records(staged, person, choices)]),
      invoices: persons.flatMap((person) => [...gecamed.invoices!(staged, person, choices)]),
    };
  };
  const all = share([]);
  const count = (kind: ImportRecord['kind'] | 'left-out') =>
    all.records.filter((record) => record.kind === kind).length;
  expect([all.persons.length, count('visit'), count('text'), count('file'), count('left-out')]).toEqual([
    sample.people,
    sample.visits,
    sample.prescriptions,
    sample.documents,
    0,
  ]);
  expect(all.records.find(({ kind }) => kind === 'visit')).toMatchObject({
    at: expect.stringMatching(/ 10:15:00$/),
    texts: [
      { type: 'reason', text: 'Toux\tsèche\ndepuis trois jours \\ nuits' },
      { type: 'diagnosis', text: 'Bronchite' },
    ],
  });
  expect(['1', '2', '3'].flatMap((id) => share([id]).records)).toHaveLength(all.records.length);
  // The XML export has no invoices.
  expect(all.invoices).toHaveLength(form === 'xml' ? 0 : sample.invoices);
  if (form === 'dump') expect(all.invoices[0]).toMatchObject({ invoice: { totalAmount: 4930 } });
});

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
