/*
 * Tests billing through the practice's operations, as a caller would use them: index values, own
 * codes, the loaded nomenclature, the invoice history and the frequent acts. Each test makes its
 * own practice, and most follow one pattern: read the state, change it, and read it again through
 * an operation. Two go around the operations, one to run the takeover of published indexes
 * directly and one to insert invoices with chosen dates.
 */
import { readFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { blankCodeLine } from '#shared/billing/act-line.ts';
import { writeClassicData } from '#shared/billing/invoices/invoice-data.ts';
import { addDays, localDay } from '#shared/dates.ts';
import { fileHost } from '#stand-ins/maker.ts';
import { testStandIn } from '#stand-ins/testing.ts';
import { resourcesFolder } from '../../core/files/resources.ts';
import { billingPractice } from '../testing.ts';
import { takeOverPublishedIndexes } from './cns-indexes.ts';

type Practice = ReturnType<typeof billingPractice>;
/**
 * Reads the index anew at each call, so the tests see the value as worked out for today. The
 * practice's data must contain nomenclature 90.
 */
const doctorsIndex = async ({ ask }: Practice) =>
  (await ask('get-cns-indexes', {})).find(({ nomenclature }) => nomenclature === 90)!;

test('an index holds from its day on, and a wrong history changes nothing', async () => {
  const practice = billingPractice();
  const { ask } = practice;
  const set = (history: [string, string][]) =>
    ask('update-cns-index', {
      nomenclature: 90,
      history: history.map(([valid_from, cns_index]) => ({ valid_from, cns_index })),
    });
  const today = localDay();
  const before = await doctorsIndex(practice);

  // In turn: no values at all, an empty value, a date without leading zeros, and the same day
  // twice. Both values of the last one are well formed, so only the repeated day can be the reason
  // for its refusal.
  for (const history of [
    [],
    [[today, '']],
    [['2026-1-1', '5,0']],
    [
      [today, '5,0'],
      [today, '6,0'],
    ],
  ] as [string, string][][]) {
    await expect(set(history)).rejects.toThrow('cns_index_invalid');
  }
  // Compares the whole index, so a history deleted before the refusal would show.
  expect(await doctorsIndex(practice)).toEqual(before);
  // A history whose only date lies far ahead is valid, and the current value stays as it was.
  await set([['2999-01-01', '9,0000']]);
  expect(await doctorsIndex(practice)).toMatchObject({ cns_index: before.cns_index });
  // Two bare values on one day: the second must replace the first, not stand beside it.
  await ask('update-cns-index', { nomenclature: 90, value: '5,5000' });
  await ask('update-cns-index', { nomenclature: 90, value: '5,6000' });
  // The array must match in length, so exactly two entries remain, sorted by day, and the one for
  // 2999 has survived both edits.
  expect(await doctorsIndex(practice)).toMatchObject({
    cns_index: '5,6000',
    history: [{ valid_from: today, cns_index: '5,6000' }, { valid_from: '2999-01-01' }],
  });
});

test('published indexes reach every doctor, unless he changed his own later', async () => {
  const practice = billingPractice();
  // The first entry is dated later than any change made here and must be applied; the second is
  // older than the practice's own state and must not be. The third is malformed and must be
  // skipped without spoiling the rest.
  const published = [
    {
      nomenclature: 90,
      cnsIndex: '7,0',
      updatedAt: '2998-01-01 00:00:00',
      history: [{ valid_from: '2026-12-01', cns_index: '7,0' }],
    },
    {
      nomenclature: 92,
      cnsIndex: '8,0',
      updatedAt: '2020-01-01 00:00:00',
      history: [{ valid_from: '2026-12-01', cns_index: '8,0' }],
    },
    'something else',
  ];
  await testStandIn('VUZO_FILE_HOST', fileHost({ 'cnsIndexes.json': published }));

  const before = await practice.ask('get-cns-indexes', {});
  await takeOverPublishedIndexes();
  const after = await practice.ask('get-cns-indexes', {});
  // Indexes come sorted by id, and this relies on nomenclature 90 being the first. The others, 92
  // among them, must be exactly as before.
  expect(after[0]!.history).toContainEqual({ valid_from: '2026-12-01', cns_index: '7,0' });
  expect(after.slice(1)).toEqual(before.slice(1));
});

test('an own code stands in front of the official one and keeps it behind', async () => {
  const { ask } = billingPractice();
  // Read before the own code exists, to compare with what is kept behind it and with what returns
  // after the deletion.
  const official = (await ask('fetch-cns-codes-indexed-by-code-data', {})).C1!;
  await ask('add-cns-codes', { code: 'C1', desc: 'Ma consultation', coefficient: '80,00' });
  // The price 1 is well formed, so the refusal comes from the code being in use already.
  await expect(ask('add-cns-codes', { code: 'C1', desc: 'Encore', coefficient: '1' })).rejects.toThrow(
    'code_taken',
  );
  expect((await ask('fetch-cns-codes-indexed-by-code-data', {})).C1).toMatchObject({
    desc: 'Ma consultation',
    nomenclatureNo: '0',
    duplicates: true,
    nomenclature: official,
  });
  // This table is keyed by code and label together, so the own act and the official one both
  // appear, while the table by code has a single C1.
  expect(
    Object.keys(await ask('fetch-cns-codes-indexed-data', {})).filter((name) => name.startsWith('C1: ')),
  ).toHaveLength(2);
  await ask('delete-cns-code', { code: 'C1' });
  expect((await ask('fetch-cns-codes-indexed-by-code-data', {})).C1).toEqual(official);
});

test('the list that the practice loads takes the place of the example; a wrong one changes nothing', async () => {
  const { ask } = billingPractice();
  const example = await ask('get-nomenclature', {});
  expect(example).toMatchObject({ sample: true, loadedAt: null });
  // A list with problems doesn't throw; it returns them, and the list in use must still be the
  // example, with no loading time.
  const { problems } = await ask('load-nomenclature', { text: 'code;libelle\nA1;Acte' });
  expect(problems.length).toBeGreaterThan(0);
  expect(await ask('get-nomenclature', {})).toEqual(example);

  const text = readFileSync(join(resourcesFolder, 'nomenclature', 'nomenclature.csv'), 'utf8');
  // Makes a list from the shipped example that no longer counts as one: another version, and every
  // "oui" mark at the end of a field start emptied.
  const official = text.replace('version;Exemple', 'version;2027').replaceAll(';oui', ';');
  expect(await ask('load-nomenclature', { text: official })).toEqual({ problems: [] });
  // The load drops the tables held in memory, so this read already gets the new list.
  expect(await ask('get-nomenclature', {})).toMatchObject({ version: '2027', sample: false });
  expect((await ask('fetch-cns-codes-data', {}))[0]).not.toHaveProperty('sample');
});

test('the history is searched beside the back end', async () => {
  const { ask } = billingPractice();
  await ask('add-invoice-preview', { patientId: 1, codesCNS: [], totalAmount: 0 });
  // The search gives only keys, and the rows are fetched by them in a second step. The name is
  // typed in lower case and must still find Muller.
  const keys = await ask('get-newest-invoices', { filters: [{ id: 'patient_surname', value: 'muller' }] });
  const [preview] = await ask('get-invoice-rows', { keys });
  expect(preview).toMatchObject({ invoice_status: 'Prefacture', patient_surname: 'Muller' });
  expect(await ask('get-invoices-count', {})).toEqual([{ invoice_status: 'Prefacture', status_count: 1 }]);
  await ask('delete-invoice-preview', { ids: [preview!.invoice_preview_id!] });
  // The preview was the only entry, so no year is left once it is deleted.
  expect(await ask('get-invoices-years', {})).toEqual([]);
});

test('today’s invoices don’t change the order of the frequent acts, unless there are no others', async () => {
  const { ask, db } = billingPractice();
  // Inserts one invoice for each code directly, because the day of creation must be chosen. Noon
  // keeps it on that day even if the time is shifted by some hours.
  const bill = (day: string, ...codes: string[]) => {
    for (const code of codes) {
      const data = writeClassicData([{ ...blankCodeLine('1'), code }]);
      db.run`INSERT INTO invoices (doctor_id, patient_id, data, created_at, patient_amount, cns_amount, total_amount)
        VALUES (1, 1, ${data}, ${`${day} 12:00:00`}, 100, 0, 100)`;
    }
  };
  bill(localDay(), 'V1', 'V1', 'V1');
  expect(await ask('get-top-codes', {})).toEqual(['V1']);
  // V1 has three uses against two for C1 and one for C2, yet it disappears: once there are earlier
  // invoices, today's don't count at all.
  bill(addDays(localDay(), -2), 'C1', 'C1', 'C2');
  expect(await ask('get-top-codes', {})).toEqual(['C1', 'C2']);
});
