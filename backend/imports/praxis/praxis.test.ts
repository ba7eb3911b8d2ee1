import { mkdirSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { difficultPractice } from '../../patients/testing-people.ts';
import { writePraxisSample } from '../sample/praxis.ts';
import { type ParadoxRow, writeParadoxTables } from '../sample/write-paradox.ts';
import type { ImportChoices, Staged } from '../source.ts';
import { everything, readExport, stage, temporaryFolder } from '../testing.ts';
import { formatKeyValueMemo } from './fixed-data.ts';
import { praxis } from './source.ts';

/** An export with these tables and documents. */
async function stageTables(
  tables: Record<string, ParadoxRow[]>,
  documents: Record<string, string | Uint8Array> = {},
): Promise<Staged> {
  const folder = temporaryFolder();
  const needed = {
    Patients: [{ PATCODE: 'P1', NAME: 'Weber', REFDOC: 'A' }],
    Mds: [{ REFPAT: 'P1' }],
    Dsf: [{ REFPAT: 'P1' }],
  };
  writeParadoxTables(join(folder, 'Data'), { ...needed, ...tables });
  mkdirSync(join(folder, 'Documents'));
  for (const [name, content] of Object.entries(documents))
    writeFileSync(join(folder, 'Documents', name), content);
  return stage(praxis, join(folder, 'Data'));
}

const read = (staged: Staged, ownerIds: string[] = [], own: ImportChoices['own'] = {}) =>
  readExport(praxis, staged, { ...everything, ownerIds, own });

test('an export gives each record once, with its person and physician', async () => {
  const folder = temporaryFolder();
  const doctors = [
    { firstName: 'Anne', lastName: 'Thill', providerCode: '90000136' },
    { firstName: 'Luc', lastName: 'Faber', providerCode: '90000233' },
  ];
  const people = difficultPractice({ cards: 120 }).map(({ card }, index) => ({
    card,
    doctor: Number(index > 79),
  }));
  // An archive often has a folder of its own around everything.
  const counts = writePraxisSample(join(folder, 'Praxis'), { doctors, people });
  const staged = await stage(praxis, folder);
  expect(praxis.problems(staged).filter(({ kind }) => kind !== 'missing-table')).toEqual([]);
  expect(praxis.owners(staged)).toMatchObject([
    { id: 'D1', name: 'Thill Anne', providerCode: '90000136', people: 80 },
    { id: 'D2', name: 'Faber Luc', people: people.length - 80 },
  ]);
  const all = read(staged);
  const records = all.flatMap((person) => person.records);
  const count = (kind: string) => records.filter((record) => record.kind === kind).length;
  expect({
    people: all.length,
    visits: count('visit'),
    invoices: all.flatMap((person) => person.invoices).length,
    scans: count('file'),
    missingScans: count('left-out'),
  }).toEqual(counts);
  expect(['D1', 'D2'].flatMap((id) => read(staged, [id]).flatMap((person) => person.records))).toHaveLength(
    records.length,
  );
});

test('what the physicians’ own imports leave out comes with the completing ones', async () => {
  const visit = (patient: string, physician: string) => ({
    ...{ REFPAT: patient, REFDOC: physician, MDSDATEE: '2024-03-05', MDSTIMEE: '10:00:00' },
    MDSDATA: `${physician} saw ${patient}`,
  });
  const staged = await stageTables({
    Patients: [
      { PATCODE: 'P1', NAME: 'Weber', REFDOC: 'A', ALLERGY: 'Latex' },
      { PATCODE: 'P2', NAME: 'Klein', REFDOC: 'B', ALLERGY: 'Latex' },
      { PATCODE: 'P3', NAME: 'Ries', ALLERGY: 'Latex' },
    ],
    Mds: [visit('P1', 'A'), visit('P1', 'B'), visit('P2', 'A'), visit('P2', 'B'), visit('P3', 'B')],
    Invoice: [
      { INVNUMBER: '1', REFPAT: 'P1', REFDOC: 'A', INVDATE: '2024-03-05', INVAMOUNT: 10 },
      { INVNUMBER: '2', REFPAT: 'P2', REFDOC: 'A', INVDATE: '2024-03-05', INVAMOUNT: 10 },
    ],
  });
  const taken = (scope: string, own = {}) =>
    read(staged, ['A'], { scope, ...own }).map(({ reference, records, invoices }) => [
      reference,
      ...records.map((record) => (record.kind === 'visit' ? record.texts[0]!.text : record.kind)),
      ...invoices.map((invoice) => invoice.kind === 'invoice' && invoice.number),
    ]);
  expect(taken('patients')).toEqual([
    ['P1', 'A saw P1', 'fixed-text', '1'],
    ['P2', '2'],
  ]);
  expect(taken('patients', { 'withoutInvoicesOf A': true })).toEqual([['P1', 'A saw P1', 'fixed-text']]);
  expect(taken('written')).toEqual([
    ['P1', 'A saw P1', '1'],
    ['P2', 'A saw P2', '2'],
  ]);
  expect(taken('withoutPhysician')).toEqual([['P3', 'B saw P3', 'fixed-text']]);
  expect(taken('colleaguesInvoices')).toEqual([['P2', '2']]);
});

test('a laboratory’s report without a patient goes to the one who has its number, and whom it names', async () => {
  const [ofMother, other] = ['1985071412345', '1990010112345'];
  const report = (UID: string, MATRICULE: string, name: string) => ({
    ...{ REFPAT: '', UID, MATRICULE, DATERECEIVED: '2024-03-05' },
    XML: `<File><Record><Body><Patient><Person><FirstName>${name}</FirstName></Person></Patient></Body></Record></File>`,
  });
  const staged = await stageTables({
    Patients: [
      { PATCODE: 'P1', NAME: 'Weber', FORNAME: 'Anna', MATRICULE: ofMother },
      { PATCODE: 'P2', NAME: 'Weber', FORNAME: 'Max', MATRICULE: ofMother },
      { PATCODE: 'P3', NAME: 'Klein', FORNAME: 'Rosa', MATRICULE: other },
    ],
    Labo: [
      ...[report('1', ofMother, 'Max'), report('2', ofMother, 'Anna'), report('3', ofMother, '')],
      ...[report('4', other, 'Tom'), report('5', other, '')],
    ],
  });
  const results = read(staged).map(({ records }) =>
    records.flatMap((record) => (record.kind === 'lab-result' ? record.reference : [])),
  );
  expect(results).toEqual([['Labo:2'], ['Labo:1'], ['Labo:5']]);
  expect(praxis.problems(staged)).toContainEqual({ kind: 'record-of-nobody', table: 'Labo', rows: 2 });
});

test('documents come as what they hold, whatever their names say', async () => {
  const lab = '<?xml version="1.0"?><File><Record><Body/></Record></File>';
  const row = { REFPAT: 'P1', DSFDATE: '2024-03-05' };
  const pdf = '%PDF-1.4 page';
  const staged = await stageTables(
    {
      Patients: [
        { PATCODE: 'P1', NAME: 'Weber', REFDOC: 'A' },
        { PATCODE: 'P2', NAME: 'Klein', REFDOC: 'A' },
      ],
      Dsf: [
        { ...row, UID: '1', TITLE: 'Lettre', DSFDATA: String.raw`{\rtf1 Cher confr\'e8re,\par merci}` },
        { ...row, UID: '2', CLASSDSF: 'LAB', REFMDS: 'M1', DSFDATA: lab },
        { ...row, UID: '3', CLASSDSF: 'PDF', REFMDS: 'M1', SERIAL: 1, DSFDATA: 'xP3.pdf' },
        { ...row, UID: '4', DSFDATA: String.raw`C:\Praxis\Docs\xT4.dsf` },
        { ...row, UID: '5', DSFDATA: 'xT4.dsf' },
        { ...row, REFPAT: 'P2', UID: '11', DSFDATA: 'xT4.dsf' },
        { ...row, UID: '6' },
        { ...row, UID: '7', DSFDATA: 'xP7.pdf' },
        { ...row, UID: '8', CLASSDSF: 'LAB', DSFDATA: 'illisible' },
        { REFPAT: 'P1', UID: '10', DSFDATA: 'Note' },
      ],
      Scan: [
        {
          REFPAT: 'P1',
          UID: '9',
          DATEDSF: '2024-03-06',
          IMG: Buffer.from('\x07TBitmap\0\0\0\0BM', 'latin1'),
        },
      ],
    },
    { 'xP3.pdf': pdf, 'xT4.dsf': 'Texte externe', '6.dsf': `\x0aTJPEGImage\0\0\0\0${pdf}` },
  );
  const [person, other] = read(staged);
  expect(other!.records).toEqual([{ kind: 'left-out', because: 'other-person', what: 'xt4.dsf' }]);
  expect(person!.records).toMatchObject([
    { kind: 'text', text: 'Lettre\n\nCher confrère,\nmerci' },
    { kind: 'lab-result', name: 'labo_praxis_P1_2.xml', xml: lab, pdf: { name: 'labo_praxis_P1_2.pdf' } },
    { kind: 'text', text: 'Texte externe' },
    { kind: 'file', file: { name: '6.jpg', start: 15 } },
    { kind: 'left-out', because: 'file-missing', what: 'xp7.pdf' },
    { kind: 'left-out', because: 'unreadable', what: 'labo_praxis_P1_8.xml' },
    { kind: 'text', at: '2024-03-06 00:00:00', isUndated: true, text: '(Sans date dans Praxis)\nNote' },
    { kind: 'file', at: '2024-03-06 00:00:00', file: { name: 'scan_9.bmp', bytes: Buffer.from('BM') } },
  ]);
});

test.each([
  [
    'shared with the CNS',
    { INVAMOUNT: 100 },
    [
      { PAYAMOUNT: 88, PAYDATE: '2024-04-01', REL: 'PID' },
      { PAYAMOUNT: 12, PAYDATE: '2024-03-05', PAYBANK: 'CASH' },
    ],
    {
      isPid: 1,
      cnsAmount: 8800,
      patientAmount: 1200,
      paymentMethod: 'cash',
      paidByCnsAt: '2024-04-01 00:00:00',
    },
  ],
  [
    'paid by the CNS alone, and too much',
    { INVAMOUNT: 0 },
    [{ PAYAMOUNT: 120, PAYDATE: '2024-04-01', REL: 'PID' }],
    { totalAmount: 10_000, cnsAmount: 10_000, patientAmount: 0, paidByPatientAt: '2024-04-01 00:00:00' },
  ],
  [
    'after an accident',
    { INVAMOUNT: 100, DATEACC: '2024-02-01' },
    [{ PAYAMOUNT: 60, PAYDATE: '2024-04-01', PAYBANK: 'BCEE' }],
    {
      isPid: 0,
      cnsAmount: 10_000,
      patientAmount: 0,
      paidByCnsAt: null,
      paymentMethod: 'aaa',
      tribunalAt: null,
    },
  ],
  [
    'paid on a day that nobody has noted',
    { INVAMOUNT: 100 },
    [{ PAYAMOUNT: 100, PAYBANK: 'CASH' }],
    { paidByPatientAt: '2024-03-05 00:00:00', paymentMethod: 'cash' },
  ],
  [
    'paid in part, after a refund',
    { INVAMOUNT: 100 },
    [
      { PAYAMOUNT: 90, PAYDATE: '2024-04-01', PAYBANK: 'CASH' },
      { PAYAMOUNT: -30, PAYDATE: '2024-04-09', PAYBANK: 'CASH' },
    ],
    { ...{ totalAmount: 10_000, patientAmount: 6000 }, paidByPatientAt: '2024-04-01 00:00:00' },
  ],
  [
    'paid, paid back, and paid again but for a few cents',
    { INVAMOUNT: 100 },
    [
      { PAYAMOUNT: 100, PAYDATE: '2024-04-01' },
      { PAYAMOUNT: -100, PAYDATE: '2024-04-02' },
      { PAYAMOUNT: 99.96, PAYDATE: '2024-04-03' },
    ],
    { patientAmount: 10_000, paidByPatientAt: '2024-04-03 00:00:00' },
  ],
  [
    'paid and paid back',
    { INVAMOUNT: 100 },
    [
      { PAYAMOUNT: 100, PAYDATE: '2024-04-01' },
      { PAYAMOUNT: -100, PAYDATE: '2024-04-02' },
    ],
    { patientAmount: 10_000, paidByPatientAt: null, paymentMethod: null },
  ],
  [
    'unpaid, with all reminders',
    { INVAMOUNT: 100, RAPPEL: 4, RESERVE: '2024-06-01' },
    [],
    {
      patientAmount: 10_000,
      paidByPatientAt: null,
      rappel1At: '2024-06-01 00:00:00',
      tribunalAt: '2024-06-01 00:00:00',
    },
  ],
])('an invoice %s', async (_, invoice, payments, expected) => {
  const staged = await stageTables({
    Invoice: [
      { INVNUMBER: '7', REFPAT: 'P1', REFDOC: 'A', INVDATE: '2024-03-05', CNSMEMID: 'M1', ...invoice },
    ],
    Acts: [10, 90].map((TOTAL) => ({ INVNUMBER: '7', TARIF: 'C1', QTY: 1, TOTAL })),
    Payment: [{ INVNUMBER: 'another' }, ...payments.map((payment) => ({ INVNUMBER: '7', ...payment }))],
  });
  const [found] = read(staged)[0]!.invoices;
  expect(found).toMatchObject({ kind: 'invoice', number: '7', cnsIds: ['M1'], invoice: expected });
});

test('the keys of a card’s text become words', () => {
  expect(formatKeyValueMemo('EXACLI=Asthme|Eczéma/\nTABAC=Non\nSPORT=true\n  sans clé \nX1=2')).toBe(
    'Examen clinique : Asthme ; Eczéma\nSport : oui\nsans clé\nX1 : 2',
  );
});
