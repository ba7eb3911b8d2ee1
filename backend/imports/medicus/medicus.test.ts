/*
 * Runs the Medicus import from DBF files on disk to the exported persons, so that staging, the
 * division among doctors and the conversion of rows are tested together. One test writes a large
 * sample practice and compares counts; the others write a few rows by hand, each set built around
 * one difficult case. The small tests go through stageTables, then readExport, and compare only
 * the fields that matter to them. Splitting a name is the one step tested directly.
 */
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { difficultPractice } from '../../patients/testing-people.ts';
import { writeMedicusSample } from '../sample/medicus.ts';
import { writeDbf } from '../sample/write-dbf.ts';
import type { SampleRow } from '../sample/write-tables.ts';
import type { Staged } from '../source.ts';
import { everything, readExport, stage, temporaryFolder } from '../testing.ts';
import { splitFullName } from './card.ts';
import { medicus } from './source.ts';

/** A data folder with these tables, as "comm/PATIENT", beside those that every folder has. */
async function stageTables(tables: Record<string, SampleRow[]>): Promise<Staged> {
  // The doctors' table is written by default, and a test that passes its own "comm/DOC" replaces
  // it, because its tables are spread last.
  const folder = temporaryFolder();
  for (const [name, rows] of Object.entries({ 'comm/DOC': [{ NOM: 'THILL Anne', SPECI: '' }], ...tables }))
    await writeDbf(join(folder, `${name}.DBF`), rows);
  return stage(medicus, folder);
}

test('a data folder gives each record once, with its person and doctor', async () => {
  const folder = temporaryFolder();
  const doctors = [
    { firstName: 'Anne', lastName: 'Thill', providerCode: '90000136' },
    { firstName: 'Luc', lastName: 'Faber', providerCode: '90000233' },
  ];
  // The remainder leaves two doctors, 0 and 1, which match the two entries above and the folders
  // doc01 and doc02.
  const people = difficultPractice({ cards: 200 }).map(({ card, doctor }) => ({ card, doctor: doctor % 2 }));
  const sample = await writeMedicusSample(folder, { doctors, people });
  const staged = await stage(medicus, folder);
  // Missing tables are set aside, so that any other kind of problem in the sample fails the test.
  expect(medicus.problems(staged).filter(({ kind }) => kind !== 'missing-table')).toEqual([]);
  expect(medicus.owners(staged)).toMatchObject([
    { id: 'doc01', name: 'THILL Anne', providerCode: '90000136', card: { name: 'Anne', surname: 'THILL' } },
    { id: 'doc02' },
  ]);

  const all = readExport(medicus, staged);
  // Left-out entries stand among the records, so one count by kind serves for visits, files and
  // missing scans alike.
  const countOf = (persons: typeof all, kind: string) =>
    persons.flatMap(({ records }) => records).filter((record) => record.kind === kind).length;
  expect(all).toHaveLength(sample.people);
  expect(countOf(all, 'visit')).toBe(sample.visits);
  expect(countOf(all, 'file')).toBe(sample.scans);
  expect(countOf(all, 'left-out')).toBe(sample.missingScans);
  // Invoices are counted apart, since a person carries them beside his records.
  expect(all.flatMap(({ invoices }) => invoices)).toHaveLength(sample.invoices);
  expect(all[0]).toMatchObject({
    card: { surname: people[0]!.card.surname, postalCode: '1234', city: 'Luxembourg', insurance: 'CNS' },
    invoices: [
      {
        number: 'F1',
        invoice: { totalAmount: 4930, patientAmount: 4930, paymentMethod: 'bank', deletedAt: null },
      },
    ],
  });

  // Moving in alone, a doctor brings all patients and his invoices. A practice divides them.
  const alone = readExport(medicus, staged, { ...everything, ownerIds: ['doc01'] });
  // Even a patient whom only the other doctor has billed comes along.
  expect(alone).toHaveLength(sample.people);
  const practice = [['doc01'], ['doc02']];
  const shares = practice.map((ownerIds) =>
    readExport(medicus, staged, { ...everything, ownerIds, practice }),
  );
  // The visits of both shares add up to the sample's total, so none is lost and none comes twice.
  expect(shares.reduce((sum, share) => sum + countOf(share, 'visit'), 0)).toBe(sample.visits);
  // Invoices follow the folder they were written in: the first share equals what doc01 gets alone,
  // and the second has one for each patient of doctor 1, who is doc02.
  expect(shares.map((share) => share.flatMap(({ invoices }) => invoices).length)).toEqual([
    alone.flatMap(({ invoices }) => invoices).length,
    people.filter(({ doctor }) => doctor === 1).length,
  ]);
});

// The cases cover each way to find the border. "DUPONT JEAN" is all capitals, so the count of 2 is
// cut to 1 to leave a first name; "Dupont  Jean" has no leading capitals, so 0 is raised to 1; a
// single word is all surname.
test.each([
  ['DUPONT Jean', 'DUPONT', 'Jean'],
  ['DE LA FONTAINE Jean-Pierre', 'DE LA FONTAINE', 'Jean-Pierre'],
  ['Dupont  Jean', 'Dupont', 'Jean'],
  ['DUPONT JEAN', 'DUPONT', 'JEAN'],
  ['Dupont, Jean', 'Dupont', 'Jean'],
  ['Dupont', 'Dupont', ''],
])('"%s" is %s, %s', (written, surname, name) => {
  expect(splitFullName(written)).toEqual({ surname, name });
});

test('a text in place of a matricule goes to the notes, and a contact keeps his title', async () => {
  // PAT_FIX says "M." but belongs to the contact, so the title has to come from the sex. The memo
  // lines are written in reverse to show that MEM_LIG orders them. The only listed case bears its
  // patient's number, and the unlisted case 7 is expected at patient 7.
  const staged = await stageTables({
    'comm/PATIENT': [
      {
        PAT_CLE: 7,
        PAT_NOM: 'WEBER Léa',
        PAT_MAT: 'en cours',
        PAT_ASS: 'Weber Marc',
        PAT_FIX: 'M.',
        PAT_SEX: 'F',
      },
    ],
    'comm/PATMEM': [
      { PAT_CLE: 7, MEM_LIG: 2, MEM_TXT: 'depuis 2019' },
      { PAT_CLE: 7, MEM_LIG: 1, MEM_TXT: 'Asthme' },
    ],
    'comm/DOSIERH': [{ DOS_CLE: 8, PAT_CLE: 8, DOS_TXT: 'Dossier' }],
    // A case that is listed nowhere.
    'comm/DOSL': [{ DOS_CLE: 7, DOS_DCRE: '2024-03-01', DOS_HCRE: '930', DOS_LIG: 1, DOS_TXT: 'Toux' }],
  });
  // The contact and the lost matricule form one block and the memo lines a second, with an empty
  // line between. The time "930" is read as 09:30.
  expect(readExport(medicus, staged)).toMatchObject([
    {
      card: { surname: 'WEBER', name: 'Léa', matricule: null, noMatricule: true, title: 'Madame' },
      records: [
        {
          type: 'antecedents',
          text: 'Contact: M. Weber Marc\nMatricule noté dans SIMS Medicus : en cours\n\nAsthme\ndepuis 2019',
        },
        { kind: 'visit', at: '2024-03-01 09:30:00', texts: [{ type: 'examination', text: 'Toux' }] },
      ],
    },
  ]);
});

test('a direct payment is shared act by act, and a deleted visit makes a cancelled invoice', async () => {
  const day = '2024-03-01';
  const uuid = '3f2504e0-4f89-41d3-9a0c-0305e82c3301';
  // A null total makes the import fall back on the sum of the acts.
  const invoice = (key: number, total: number | null) => ({
    FAC_CLE: key,
    PAT_CLE: 1,
    FAC_DAT: day,
    FAC_TOT: total,
  });
  // The column "*" is the deletion mark of a DBF row.
  const act = (invoice: number, visit: number, amount: number, isDeleted = false) => ({
    ...{ FAC_CLE: invoice, VIS_CLE: visit, TARIF_CLE: 'C1', VIS_MNT: amount },
    '*': isDeleted,
  });
  // Invoice 1 is a direct payment with both parts paid, 2 has only a deleted visit, 3 has no total
  // and is paid in part, and 4 is itself deleted and must not appear at all.
  const staged = await stageTables({
    'comm/PATIENT': [{ PAT_CLE: 1, PAT_NOM: 'DUPONT Jean', PAT_MAT: '' }],
    'doc01/FACTURE': [invoice(1, 50), invoice(2, 99), invoice(3, null), { ...invoice(4, 10), '*': true }],
    'doc01/VISITE': [act(1, 1, 30), act(1, 2, 20), act(2, 3, 25, true), act(3, 4, 15)],
    'doc01/PID': [{ FAC_CLE: 1, FAC_PPERS: 12, RES_UUID: uuid }],
    'doc01/PAYEM': [
      { FAC_CLE: 1, PAYEM_MNT: 38, PAYEM_VAL: '2024-04-02', BQE_CLE: 'CNS' },
      { FAC_CLE: 1, PAYEM_MNT: 12, PAYEM_VAL: null, BQE_CLE: 'CAI' },
      { FAC_CLE: 3, PAYEM_MNT: 9, PAYEM_VAL: '2024-04-03', BQE_CLE: 'CAI' },
    ],
  });
  const [person] = readExport(medicus, staged);
  // The list must have exactly three entries. The cash payment without a day takes the invoice's
  // day, and the cancelled invoice takes 25 from its visit, not the written 99.
  expect(person!.invoices).toMatchObject([
    {
      cnsIds: [uuid],
      invoice: {
        ...{ isPid: 1, totalAmount: 5000, patientAmount: 1200, cnsAmount: 3800, paymentMethod: 'cash' },
        ...{ paidByCnsAt: '2024-04-02 00:00:00', paidByPatientAt: `${day} 00:00:00` },
      },
    },
    { invoice: { isPid: 0, totalAmount: 2500, deletedAt: `${day} 00:00:00` } },
    {
      invoice: { ...{ totalAmount: 1500, patientAmount: 900 }, paidByPatientAt: '2024-04-03 00:00:00' },
      notes: [{ because: 'partly-paid' }],
    },
  ]);
  const [direct] = person!.invoices;
  // The patient's 12.00 is used up on the first act, 30 = 18 + 12, so the second act of 20 falls
  // wholly to the CNS. A left-out entry would give an empty text here, which JSON.parse refuses.
  expect(JSON.parse(direct!.kind === 'invoice' ? direct!.invoice.data : '')).toMatchObject({
    codesCNS: [
      { partStatutaire: '18.00', participationPersonelle: '12.00' },
      { partStatutaire: '20.00', participationPersonelle: '0.00' },
    ],
    totalResult: { totalPartStatutaire: '38.00', totalParticipationPersonelle: '12.00' },
  });
});

/**
 * Day, time and line number stay the same, so only the case number decides whose visit it is.
 */
const line = (dossier: number, text: string) => ({
  ...{ DOS_CLE: dossier, DOS_DCRE: '2024-03-01', DOS_HCRE: '930', DOS_LIG: 1, DOS_TXT: text },
});

test('what a deleted case held stays with its own patient, and nobody gets a case by its number alone', async () => {
  // Case 2 is a deleted case of patient 1, though a patient 2 exists. Case 9 stands twice, and its
  // live row gives the visit to patient 2. Case 3 has no row at all.
  const staged = await stageTables({
    'comm/PATIENT': [1, 2, 3].map((key) => ({ PAT_CLE: key, PAT_NOM: `PATIENT Nr${key}`, PAT_MAT: '' })),
    'comm/DOSIERH': [
      { DOS_CLE: 2, PAT_CLE: 1, DOS_TXT: 'Dossier', '*': true },
      // Its number was given again.
      { DOS_CLE: 9, PAT_CLE: 1, DOS_TXT: 'Ancien', '*': true },
      { DOS_CLE: 9, PAT_CLE: 2, DOS_TXT: 'Genou', '*': false },
    ],
    'comm/DOSL': [line(2, 'Test VIH'), line(3, 'Toux'), line(9, 'Entorse')],
  });
  // "Dossier" is the default title and gives no reason for the visit, so the left-out entry is
  // described by its text. "Genou" is a real title and comes before the examination.
  expect(readExport(medicus, staged)).toMatchObject([
    {
      counts: { records: 0 },
      records: [{ because: 'deleted-case', what: 'Consultation 01/03/2024 Test VIH' }],
    },
    { counts: { records: 1 }, records: [{ kind: 'visit', texts: [{ text: 'Genou' }, { text: 'Entorse' }] }] },
    { counts: { records: 0 }, records: [] },
  ]);
  // The line of case 3 is reported, not handed to patient 3.
  expect(medicus.problems(staged)).toContainEqual({ kind: 'record-of-nobody', table: 'dosl', rows: 1 });
});

test('without the cases, nothing comes', async () => {
  // The promise isn't awaited here, so that the refusal reaches the expectation below.
  const refused = stageTables({
    'comm/PATIENT': [{ PAT_CLE: 1, PAT_NOM: 'DUPONT Jean', PAT_MAT: '' }],
    'comm/DOSL': [line(1, 'Toux')],
  });
  // The layout marks dosierh as required, so staging itself fails, before any person is read.
  await expect(refused).rejects.toMatchObject({
    code: 'import_incomplete',
    detail: { missing: 'comm/dosierh' },
  });
});
