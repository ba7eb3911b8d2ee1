/*
 * Tests the Gestomed import from tables on disk to the records read back. The first test stages a
 * generated practice; the others that need an export write a few rows through `stageTables`. They
 * check the counts, the days given to dated and undated entries, digests that stay equal between
 * two exports, and the places where `splitNotes` cuts a text.
 */
import { writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { withCheckDigits } from '#shared/patients/matricule.ts';
import { difficultPractice } from '../../patients/testing-people.ts';
import { digestOfRecord } from '../run/known-records.ts';
import { writeGestomedSample } from '../sample/gestomed.ts';
import { writeDbf } from '../sample/write-dbf.ts';
import type { SampleRow } from '../sample/write-tables.ts';
import { everything, readExport, stage, temporaryFolder } from '../testing.ts';
import { splitNotes } from './notes.ts';
import { gestomed } from './source.ts';

/**
 * The keys of `tables` become the names of DBF files, those of `files` whole file names beside
 * them. The latter are written in Latin-1, so an accented letter such as the é in "Médecine" takes
 * one byte.
 */
async function stageTables(tables: Record<string, SampleRow[]>, files: Record<string, string> = {}) {
  const folder = temporaryFolder();
  for (const [name, rows] of Object.entries(tables)) await writeDbf(join(folder, `${name}.dbf`), rows);
  for (const [name, text] of Object.entries(files)) writeFileSync(join(folder, name), text, 'latin1');
  return stage(gestomed, folder);
}

test('a folder gives each record once, with its person, and only those of the chosen sections', async () => {
  const folder = temporaryFolder();
  const people = difficultPractice({ cards: 200 }).map(({ card }) => ({ card, doctor: 0 }));
  const sample = await writeGestomedSample(folder, people);
  const staged = await stage(gestomed, folder);
  expect(gestomed.problems(staged)).toEqual([]);

  const all = readExport(gestomed, staged);
  const countOf = (kind: string) =>
    all.flatMap(({ records }) => records).filter((record) => record.kind === kind).length;
  // The expected numbers come from the writer of the sample, so they follow the generated people.
  // A missing scan must show up as a `left-out` record and not just vanish.
  expect(all).toHaveLength(sample.people);
  expect(countOf('visit')).toBe(sample.visits);
  expect(countOf('file')).toBe(sample.scans);
  expect(countOf('left-out')).toBe(sample.missingScans);
  const sections = gestomed.owners(staged);
  expect(sections).toMatchObject([{ id: 'A' }, { id: 'B', people: 25 }]);
  // Choosing section B alone must give as many people as `owners` counts for it.
  expect(readExport(gestomed, staged, { ...everything, ownerIds: ['B'] })).toHaveLength(25);
});

test('registers and prescriptions come by their days, and say so where they have none', async () => {
  // 80 times 14 characters and "Fin" make 1,123, more than the 254 that a plain dBASE character
  // field holds. The text must arrive uncut.
  const long = `${'Repos au lit. '.repeat(80)}Fin`;
  const staged = await stageTables(
    {
      clients: [
        {
          ...{ CLT_NO: 5, NOM: 'Weber', PRENOM: 'Léa', MATRICULE: '19840315123', CODE_POST: 'D-54290' },
          ...{ URGENTTXT: '[X]', CAISSE_SUP: 'DKV', BP: '12' },
        },
        { CLT_NO: 6, NOM: 'Faber', PRENOM: '', MATRICULE: 'en cours' },
        { CLT_NO: 0, NOM: 'Personne', PRENOM: '' },
      ],
      CltSuppl: [{ CLT_NO: 5, LASTUPDT: '2020-02-01', MEDTRAIT: 'Dr Thill' }],
      MEDICAM: [{ CLT_NO: 5, TXT: 'Amlodipine 5 mg' }],
      RTFNOTES: [{ CLT_NO: 5, TXT: 'Fume\n12.03.2019: Toux\n04/04/19 Mieux' }],
      ORDONN: [
        { CLT_NO: 5, ORD_DT: '2019-03-12', ORDTXT: long, ORDFREE: '' },
        { CLT_NO: 5, ORD_DT: '2019-03-12', ORDTXT: 'Sirop', ORDFREE: '1-0-1' },
      ],
      PATDOC: [
        { CLT_NO: 5, DOC: 'C:\\GESTO\\DOCS\\LETTRE.DOC', DDATE: '2019-05-01', EXP: 'Dr Faber', REM: 'IRM' },
      ],
      DOCUMENT: [{ CLT_NO: 5, DOC_NO: 'lettre.doc', DOC_DT: '2019-05-01', CONCERNE: 'ImportFile' }],
    },
    { 'lettre.doc': 'x', 'MED.INI': '[Autre]\r\nRTFNOTES=Non\r\n [Registres]\r\nRTFNOTES = Médecine\r\n' },
  );
  // The row with CLT_NO 0 must give no person, so nobody is left after the first two.
  const [weber, faber, ...others] = readExport(gestomed, staged);
  expect(others).toEqual([]);
  // `toMatchObject` also compares the length of arrays, so there must be exactly seven records.
  // "Fume" has no date and gets 2020-02-01, the latest day in these tables, with a note that says
  // so. Its heading "Médecine" comes from the section [Registres], not from the "Non" under
  // [Autre]. The two prescriptions of 12 March become one text, and the letter that PATDOC and
  // DOCUMENT both name, in different case, becomes one file.
  expect(weber).toMatchObject({
    card: {
      ...{ matricule: withCheckDigits('19840315123'), birthDate: '1984-03-15', address: 'B.P. 12' },
      ...{ postalCode: '54290', country: 'Allemagne' },
    },
    records: [
      { type: 'antecedents', text: 'Médecin traitant: Dr Thill\nCaisse supplémentaire: DKV' },
      { type: 2, text: 'Amlodipine 5 mg' },
      {
        at: '2020-02-01 00:00:00',
        texts: [
          { type: 'reason', text: 'Médecine' },
          { text: '(Sans date dans Gestomed : classé à la dernière date connue)\nFume' },
        ],
      },
      { at: '2019-03-12 00:00:00', texts: [{}, { text: 'Toux' }] },
      { at: '2019-04-04 00:00:00', texts: [{}, { text: 'Mieux' }] },
      { kind: 'text', at: '2019-03-12 00:00:00', text: `${long}\nSirop\n1-0-1` },
      { kind: 'file', title: null, file: { name: 'lettre.doc' } },
    ],
  });
  // Words in place of the number leave the card marked `noMatricule` and are kept in the memo,
  // which is the sole record here.
  expect(faber).toMatchObject({
    card: { noMatricule: true },
    records: [{ text: 'Matricule noté dans Gestomed: en cours' }],
  });
});

test('what has no date is the same in a later export, which knows of a later visit', async () => {
  // Stages the same patient each time, with nothing but LASTUPDT changed.
  const digests = async (LASTUPDT: string) => {
    const staged = await stageTables({
      clients: [{ CLT_NO: 5, NOM: 'Weber', PRENOM: 'Léa' }],
      CltSuppl: [{ CLT_NO: 5, LASTUPDT, MEDTRAIT: 'Dr Thill' }],
      RTFNOTES: [{ CLT_NO: 5, TXT: 'Fume' }],
    });
    const [{ records } = { records: [] }] = readExport(gestomed, staged);
    return records.map((record) => record.kind !== 'left-out' && digestOfRecord(record));
  };
  const first = await digests('2020-02-01');
  // The memo and the undated note must both be there; two empty lists would be equal as well and
  // prove nothing.
  expect(first).toHaveLength(2);
  // The day given to "Fume" moves from 2020 to 2026 with LASTUPDT, yet its digest must stay the
  // same.
  expect(await digests('2026-03-04')).toEqual(first);
});

// Text without a date gets the day null. 31.02.2019 is no day of the calendar and stays in the
// text, as do 15.01.49 and "1.5 mg". The day is read before the month, so 03-04-2019 is 3 April,
// and the dash or line break after a date is dropped.
test.each([
  ['Toux\nfièvre', [[null, 'Toux\nfièvre']]],
  ['1.2.2019\nToux\n\n31.02.2019 Fièvre', [['2019-02-01', 'Toux\n\n31.02.2019 Fièvre']]],
  ['1.2.2019 Toux\n15.01.49: contrôle prévu', [['2019-02-01', 'Toux\n15.01.49: contrôle prévu']]],
  ['03-04-2019 - Toux\n1.5 mg', [['2019-04-03', 'Toux\n1.5 mg']]],
])('%j is taken apart at its dates', (text, entries) => {
  expect(splitNotes(text).map(({ day, text: written }) => [day, written])).toEqual(entries);
});
