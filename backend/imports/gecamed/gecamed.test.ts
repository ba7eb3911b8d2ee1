import { expect, test } from 'vitest';
import { teethIn } from '#shared/imports/teeth.ts';
import { difficultPractice } from '../../patients/testing-people.ts';
import { writeGecamedSample } from '../sample/gecamed.ts';
import type { ImportRecord } from '../source.ts';
import { everythingOf, readExport, stage, temporaryFolder } from '../testing.ts';
import { gecamed } from './source.ts';

const doctors = [
  { firstName: 'Anne', lastName: 'Thill', providerCode: '90000136' },
  { firstName: 'Luc', lastName: 'Faber', providerCode: '90000233' },
  { firstName: 'Eva', lastName: 'Weiß', providerCode: '90000330' },
];

test.each(['dump', 'xml'] as const)('a %s gives each record once, with its doctor', async (form) => {
  const folder = temporaryFolder();
  const people = difficultPractice({ cards: 200 }).map(({ card, doctor }) => ({ card, doctor }));
  const sample = writeGecamedSample(folder, form, { doctors, people });
  const staged = await stage(gecamed, folder);
  expect(staged.found.form).toBe(form);
  expect(gecamed.problems(staged)).toEqual([]);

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
