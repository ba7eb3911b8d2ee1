import { existsSync, mkdirSync, renameSync, rmdirSync } from 'node:fs';
import { join } from 'node:path';
import { setTimeout as wait } from 'node:timers/promises';
import { expect, test, vi } from 'vitest';
import { addDoctor, testPractice } from '../../app/testing.ts';
import { listCheckedCopies } from '../../backup/backup.ts';
import { applyStagedRestores } from '../../backup/restore/stage.ts';
import { DoctorCode } from '../../core/data/doctor-code.ts';
import { heldDoctors } from '../../core/data/installation.ts';
import { Database } from '../../core/database.ts';
import { closeDatabase, databaseOf } from '../../db/doctor-databases.ts';
import { holdWrites } from '../../db/hold-writes.ts';
import { storedFilePath } from '../../files/files.ts';
import { insertImportedPatient, movePatientToDeleted } from '../../patients/patients.ts';
import { saveFixedDataWithConflicts } from '../../record/fixed-data/fixed-data.ts';
import { insertConsultationData } from '../../record/record.ts';
import type { ImportInvoice, ImportRecord } from '../source.ts';
import { removeLeftCopies } from './replace-everything.ts';
import { listImportRuns, readImportReport } from './report.ts';
import { continueImport, runImport } from './run.ts';
import { contentOf, planOf, stagedIn, type TestPerson, testTools } from './testing.ts';
import { forgetImportJournal, undoImport } from './undo.ts';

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
  insertImportedPatient(db, jos.card);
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
      chronicHistory: 1,
      fixedData: 2,
      allergies: 1,
      vaccinations: 1,
      memos: 1,
      scannedFiles: 1,
      invoices: 1,
      bankAccounts: 1,
    },
  });
  const after = contentOf(db);
  const scan = db.get<{ uuid: Buffer; type: string }>`SELECT uuid, type FROM files`!;
  expect(existsSync(storedFilePath(doctor, scan)!)).toBe(true);

  const again = await runImport(planOf(doctor, [anna, jos]), testTools());
  expect(readImportReport(again).doctors[0]).toMatchObject({
    ...{ counts: {}, known: 11, missing: [], notes: [] },
    people: { new: 0, added: 0 },
  });
  expect(contentOf(db)).toEqual(after);

  await undoImport(again, testTools());
  expect(contentOf(db)).toEqual(after);
  await undoImport(id, testTools());
  expect(contentOf(db)).toEqual(before);
  await expect.poll(() => existsSync(storedFilePath(doctor, scan)!)).toBe(false);
  expect(listImportRuns().map(({ state, canUndo }) => [state, canUndo])).toEqual([
    ['undone', false],
    ['undone', false],
  ]);

  await runImport(planOf(doctor, [anna, jos]), testTools());
  expect(db.value`SELECT count(*) FROM consultation_data`).toBe(2);
});

const visit = (reference: string, text: string): ImportRecord => ({
  reference,
  kind: 'visit',
  at,
  texts: [{ type: 'reason', text }],
});
const visitsOf = (db: Database) =>
  db.all<{ data: string }>`SELECT data FROM consultation_data WHERE deleted_at IS NULL ORDER BY data`.map(
    ({ data }) => JSON.parse(data)[1],
  );

test.each(['with its journal', 'after its undo was given up'])(
  'a second run %s replaces what nobody touched, and brings back nothing that was deleted here',
  async (state) => {
    const { doctor, db } = testPractice();
    const first = ['a', 'b', 'c', 'd'].map((name) => visit(name, name));
    const id = await runImport(planOf(doctor, [{ ...anna, records: first, invoices: [] }]), testTools());
    if (state !== 'with its journal') await forgetImportJournal(id);
    db.run`UPDATE consultation_data SET data = '{"1":"b, corrigé"}' WHERE data LIKE '%"b"%'`;
    db.run`UPDATE consultation_data SET deleted_at = datetime('now') WHERE data LIKE '%"c"%'`;
    const before = contentOf(db);

    const changed = [visit('a', 'a2'), visit('b', 'b2'), visit('c', 'c'), visit('d', 'd'), visit('e', 'e')];
    const next = await runImport(planOf(doctor, [{ ...anna, records: changed, invoices: [] }]), testTools());
    expect(visitsOf(db)).toEqual(['a2', 'b, corrigé', 'd', 'e']);
    expect(readImportReport(next).doctors[0]!.notes).toEqual([
      { name: 'Muller Anna', because: 'changed-here', category: 'consultations', day: '2019-03-12' },
    ]);
    await undoImport(next, testTools());
    expect(contentOf(db)).toEqual(before);
  },
);

test('what another installation has imported and passed on doesn’t come a second time', async () => {
  const { doctor, db } = testPractice();
  await runImport(planOf(doctor, [anna]), testTools());
  for (const table of ['runs', 'people', 'journal', 'identities', 'references'])
    db.script(`DELETE FROM import_${table}`);
  for (const table of ['files', 'texts', 'consultation_data'])
    db.script(`UPDATE ${table} SET batch_id = NULL`);
  const id = await runImport(planOf(doctor, [anna]), testTools());
  expect(readImportReport(id).doctors[0]!.counts).toEqual({});
});

test('of two imports of the same people, the first can be undone first', async () => {
  const { doctor, db } = testPractice();
  const before = contentOf(db);
  const first = await runImport(planOf(doctor, [anna]), testTools());
  const paidLater = { ...invoice, invoice: { ...invoice.invoice, paidByPatientAt: null } };
  const later = [visit('v1', 'Toux, fièvre'), visit('v2', 'Contrôle')];
  const second = await runImport(
    planOf(doctor, [{ ...anna, records: later, invoices: [paidLater] }]),
    testTools(),
  );
  for (const id of [first, second]) await undoImport(id, testTools());
  const withoutBooks = (content: ReturnType<typeof contentOf>) =>
    Object.entries(content).filter(([table]) => !table.startsWith('import_'));
  expect(withoutBooks(contentOf(db))).toEqual(withoutBooks(before));
});

test('a colleague who has imported the same patient keeps the allergies that he read here', async () => {
  const here = testPractice();
  const colleague = addDoctor();
  const [first, second] = [
    await runImport(planOf(here.doctor, [anna]), testTools()),
    await runImport(planOf(colleague.doctor, [anna]), testTools()),
  ];
  const allergies = () => colleague.db.all`SELECT text FROM fixed_data WHERE fixed_data_type_id = 3`;
  expect(allergies()).toEqual([]);
  await undoImport(first, testTools());
  expect(allergies()).toEqual([{ text: 'Pénicilline' }]);
  await undoImport(second, testTools());
  expect(allergies()).toEqual([]);
  for (const { db } of [here, colleague])
    expect(db.value`SELECT (SELECT count(*) FROM patients) + (SELECT count(*) FROM fixed_data)`).toBe(0);
});

const allergic = (person: TestPerson, text: string): TestPerson => ({
  ...person,
  records: [{ reference: 'f', kind: 'fixed-text', at, type: 'allergies', text }],
  invoices: [],
});
test.each<[string, TestPerson[], 'stopped' | 'away']>([
  ['stopped after a patient who stays here', [jos, allergic(anna, 'Latex')], 'stopped'],
  [
    'stopped between two cards of one patient',
    [
      allergic(anna, 'Latex'),
      { ...allergic(anna, 'Noix'), reference: '9', decision: { kind: 'join', reference: '7' } },
    ],
    'stopped',
  ],
  ['left without the colleague’s database', [allergic(anna, 'Latex'), jos], 'away'],
])('an undo that is %s takes no allergies from a colleague', async (_, people, trouble) => {
  const { doctor, db } = testPractice();
  const colleague = addDoctor();
  insertImportedPatient(db, anna.card);
  const id = await runImport(planOf(doctor, people), testTools());
  await runImport(planOf(colleague.doctor, people), testTools());
  const read = db.all`SELECT text FROM fixed_data`;
  const { file } = colleague.db;
  const stop = new AbortController();
  const progress = () => {
    if (trouble === 'stopped') return stop.abort();
    closeDatabase(colleague.doctor);
    renameSync(file, `${file}.away`);
  };
  vi.spyOn(console, 'error').mockImplementation(() => {});
  await expect(undoImport(id, testTools({ signal: stop.signal, progress }))).rejects.toThrow(
    trouble === 'away' ? 'colleague_away' : '',
  );
  if (trouble === 'away') renameSync(`${file}.away`, file);
  await undoImport(id, testTools());
  expect(db.all`SELECT text FROM fixed_data`).toEqual([]);
  expect(databaseOf(colleague.doctor).all`SELECT text FROM fixed_data`).toEqual(read);
  expect(db.value`SELECT count(*) FROM import_people WHERE details LIKE '%Latex%'`).toBe(0);
});

test('the undo of a period takes back its records alone, and the next import brings them again', async () => {
  const { doctor, db } = testPractice();
  const records = ['2018', '2019', '2020'].map((year) => ({
    ...visit(year, year),
    at: `${year}-05-01 10:00:00`,
  }));
  const plan = () => planOf(doctor, [{ ...anna, records, invoices: [] }]);
  const id = await runImport(plan(), testTools());
  const whole = contentOf(db);
  await undoImport(id, testTools(), { from: '2019-01-01', until: '2019-12-31' });
  expect(visitsOf(db)).toEqual(['2018', '2020']);
  const again = await runImport(plan(), testTools());
  expect(visitsOf(db)).toEqual(['2018', '2019', '2020']);
  for (const run of [again, id]) await undoImport(run, testTools());
  expect(db.value`SELECT count(*) FROM patients`).toBe(0);
  expect(whole.patients).toHaveLength(1);
});

test('somebody who fails half-way leaves nothing, and the others come', async () => {
  const { doctor, db } = testPractice();
  const many = Array.from({ length: 700 }, (_, index) => visit(`v${index}`, `Visite ${index}`));
  const broken = { ...visit('x', 'x'), texts: null } as unknown as ImportRecord;
  const id = await runImport(planOf(doctor, [{ ...anna, records: [...many, broken] }, jos]), testTools());
  expect(visitsOf(db)).toEqual(['Chute']);
  expect(db.value`SELECT count(*) FROM patients`).toBe(1);
  expect(readImportReport(id).doctors[0]).toMatchObject({
    people: { new: 1 },
    missing: [{ name: 'Muller Anna', hasFailed: true }],
  });
});

test('nothing is written for somebody whose card has changed since the review, or who was removed here', async () => {
  const { doctor, db } = testPractice();
  const id = insertImportedPatient(db, jos.card)!;
  const attach = { kind: 'attach', patientId: id, seen: 'another card', changes: {} } as const;
  const run = await runImport(planOf(doctor, [anna, { ...jos, decision: attach }]), testTools());
  expect(readImportReport(run).doctors[0]!.missing).toMatchObject([{ because: 'changed-since' }]);

  const added = db.value<number>`SELECT id FROM patients WHERE surname = 'Muller'`!;
  movePatientToDeleted({ doctor, db }, added);
  const again = await runImport(planOf(doctor, [anna]), testTools());
  expect(readImportReport(again).doctors[0]!.missing).toMatchObject([{ because: 'removed-here' }]);
});

test('somebody who is left out doesn’t stop a run, though the export’s drive is gone', async () => {
  const { doctor, db, folder } = testPractice();
  const left: TestPerson = { ...anna, decision: { kind: 'leave', because: 'undecided' } };
  const plan = planOf(doctor, [left, jos], { staged: stagedIn(join(folder, 'gone')) });
  const id = await runImport(plan, testTools());
  expect(visitsOf(db)).toEqual(['Chute']);
  expect(readImportReport(id).doctors[0]!.missing).toMatchObject([{ because: 'undecided' }]);
});

test('a run that one window undoes is neither continued nor made final by another', async () => {
  const { doctor, db } = testPractice();
  const stop = new AbortController();
  const plan = planOf(doctor, [jos, anna]);
  const tools = testTools({
    signal: stop.signal,
    progress: (_, step) => step === 'patients' && stop.abort(),
  });
  await expect(runImport(plan, tools)).rejects.toThrow();
  const { id } = listImportRuns()[0]!;
  const changed = { code: 'changed_meanwhile' };
  await expect(undoImport(id, tools)).rejects.toThrow();
  await expect(forgetImportJournal(id)).rejects.toMatchObject(changed);
  await expect(continueImport(id, plan, testTools())).rejects.toMatchObject(changed);
  await undoImport(id, testTools());
  await expect(continueImport(id, plan, testTools())).rejects.toMatchObject(changed);
  expect(db.value`SELECT count(*) FROM patients`).toBe(0);
});

test('an undo that stopped after one of two doctors goes on with the other', async () => {
  const { doctor, db } = testPractice();
  const colleague = addDoctor();
  const plan = planOf(doctor, [jos], { doctors: [doctor, colleague.doctor] });
  const id = await runImport(plan, testTools());
  const stop = new AbortController();
  const tools = testTools({ signal: stop.signal, progress: () => stop.abort() });
  await expect(undoImport(id, tools)).rejects.toThrow();
  expect(listImportRuns()).toMatchObject([{ state: 'interrupted', canContinue: false, canUndo: true }]);
  await undoImport(id, testTools());
  expect(listImportRuns()).toMatchObject([{ state: 'undone', canUndo: false }]);
  for (const each of [db, colleague.db]) expect(each.value`SELECT count(*) FROM patients`).toBe(0);
});

test('two cards of one person become one patient, and a deleted card goes to the deleted patients', async () => {
  const { doctor, db } = testPractice();
  const scan = (text: string): ImportRecord => ({
    reference: 's',
    kind: 'file',
    at,
    file: bytes(text),
    title: null,
  });
  const leading = { ...jos, records: [...jos.records!, scan('one')] };
  const twin: TestPerson = {
    ...jos,
    card: { ...jos.card, name: 'Josy', phone: '621 000 000' },
    reference: '9',
    records: [visit('w', 'Suivi'), scan('two')],
    decision: { kind: 'join', reference: '8' },
  };
  const id = await runImport(planOf(doctor, [leading, twin, { ...anna, isDeleted: true }]), testTools());
  expect(readImportReport(id).doctors[0]!.people).toEqual({ new: 2, added: 0 });
  // The leading card lacks a telephone.
  expect(db.all`SELECT surname, name, phone FROM patients`).toMatchObject([
    { surname: 'Weber', name: 'Jos', phone: expect.stringContaining('621') },
  ]);
  expect(db.value`SELECT count(*) FROM consultation_data WHERE patient_id = (SELECT id FROM patients)`).toBe(
    2,
  );
  expect(db.value`SELECT count(*) FROM files WHERE patient_id = (SELECT id FROM patients)`).toBe(2);
  expect(db.all`SELECT surname FROM deleted_patients`).toEqual([{ surname: 'Muller' }]);
});

test('a patient with several deleted cards gets all that is on them, and is never among the living', async () => {
  const { doctor, db } = testPractice();
  const before = contentOf(db);
  vi.spyOn(console, 'error').mockImplementation(() => {});
  const deleted = { ...anna, isDeleted: true };
  const joining = (reference: string, lead: TestPerson, records: ImportRecord[]): TestPerson => ({
    ...{ ...deleted, reference, records, invoices: [{ ...invoice, reference }] },
    decision: { kind: 'join', reference: lead.reference },
  });
  const other = { ...deleted, reference: '9', card: { surname: 'Klein', matricule: '1960020254321' } };
  const visits = Array.from({ length: 400 }, (_, index) => visit(`v${index}`, 'Suivi'));
  const broken = { ...visits[0], reference: 'broken', kind: 'unknown' } as unknown as ImportRecord;
  for (const last of [broken, visit('last', 'Suivi')]) {
    const cards = [joining('10', deleted, [...visits, last]), joining('11', jos, [visit('w', 'Toux')])];
    const id = await runImport(planOf(doctor, [jos, deleted, other, ...cards]), testTools());
    const { missing, counts } = readImportReport(id).doctors[0]!;
    // After several transactions, it is taken back.
    const isWhole = last !== broken;
    expect([missing.length, counts.invoices]).toEqual(isWhole ? [0, 4] : [1, 3]);
    expect(db.all`SELECT surname FROM patients`).toEqual([{ surname: 'Weber' }]);
    expect(db.all`SELECT surname, (SELECT count(*) FROM consultation_data WHERE patient_id = card.id) AS visits
      FROM deleted_patients AS card ORDER BY surname`).toEqual([
      { surname: 'Klein', visits: 1 },
      { surname: 'Muller', visits: isWhole ? 402 : 1 },
    ]);
    await undoImport(id, testTools());
    expect(contentOf(db)).toEqual(before);
  }
});

test('a fixed text goes where the patient has his, if the user may write there', async () => {
  const { doctor, db } = testPractice();
  const colleague = addDoctor();
  const theirs = insertImportedPatient(colleague.db, anna.card)!;
  insertImportedPatient(db, anna.card);
  saveFixedDataWithConflicts(colleague, theirs, [{ fixed_data_type_id: 3, text: 'Latex' }]);
  const before = [contentOf(db), contentOf(colleague.db)];
  const text: ImportRecord = { reference: 'f', kind: 'fixed-text', at, type: 'allergies', text: 'Noix' };
  const plan = () => planOf(doctor, [{ ...anna, records: [text], invoices: [] }]);
  const read = () => colleague.db.value`SELECT text FROM fixed_data`;

  const refused = await runImport(plan(), testTools({ mayWriteAt: () => false }));
  expect(read()).toBe('Latex');
  expect(readImportReport(refused).doctors[0]!.notes).toMatchObject([
    { because: 'no-right-at-home', what: 'Noix' },
  ]);

  const written = await runImport(plan(), testTools());
  expect(read()).toBe('Latex\n\nNoix');
  for (const run of [written, refused]) await undoImport(run, testTools());
  expect([contentOf(db), contentOf(colleague.db)]).toEqual(before);
});

test('"replace everything" leaves a colleague the allergies that he reads there', async () => {
  const { doctor, db } = testPractice();
  const [colleague, other] = [addDoctor(), addDoctor('30000003')];
  const [here] = [db, other.db, colleague.db].map((each) => insertImportedPatient(each, anna.card)!);
  saveFixedDataWithConflicts({ doctor, db }, here!, [{ fixed_data_type_id: 3, text: 'Latex' }]);
  const plan = planOf(doctor, [jos], { mode: 'replace', doctors: [doctor, other.doctor] });
  await runImport(plan, testTools());
  expect(colleague.db.value`SELECT text FROM fixed_data`).toBe('Latex');
  expect(other.db.value`SELECT count(*) FROM fixed_data`).toBe(0);
});

test('doctors whom an import creates go with its undo, unless somebody has worked there', async () => {
  const { doctor } = testPractice();
  const [idle, busy] = [DoctorCode.from('30000003'), DoctorCode.from('40000004')];
  const plan = planOf(doctor, [anna], {
    doctors: [idle, busy],
    newDoctors: [idle, busy].map((each) => ({ doctor: each, card: { surname: 'Neuf' }, isArchived: false })),
  });
  const id = await runImport(plan, testTools());
  expect(heldDoctors()).toEqual([doctor, idle, busy]);
  insertImportedPatient(databaseOf(busy), jos.card);
  await undoImport(id, testTools());
  expect(heldDoctors()).toEqual([doctor, busy]);
});

test('"replace everything" keeps who comes again, and lets the copy from before come back', async () => {
  const { doctor, db, ask } = testPractice();
  const colleague = addDoctor();
  insertImportedPatient(colleague.db, { matricule: '1950050554321', surname: 'Alt', name: 'Rosa' });
  const here = { doctor, db };
  const [kept, gone] = [jos.card, { matricule: '1950050554321', surname: 'Alt', name: 'Rosa' }].map(
    (card) => insertImportedPatient(db, card)!,
  );
  for (const id of [kept!, gone!]) insertConsultationData(here, id, { data: { 1: 'Avant' } });
  const replace = (tools = testTools()) =>
    runImport(planOf(doctor, [anna, jos], { mode: 'replace', doctors: [doctor, colleague.doctor] }), tools);

  colleague.db.run`INSERT INTO invoices (id, doctor_id, patient_id, created_at, data, total_amount,
    patient_amount, cns_amount, is_pid) VALUES (1, 1, 1, ${at}, '[]', 0, 0, 0, 1)`;
  colleague.db
    .run`INSERT INTO cns_sends (kind, subject, patient_id, state, request_id, document_id, payload, answer, sent_at)
    VALUES ('memoire', '1', 1, 'sent', 'a', 'b', '{}', '{}', ${at})`;
  await expect(replace()).rejects.toMatchObject({ code: 'cns_deposit_open' });
  expect(db.value`SELECT count(*) FROM patients`).toBe(2);
  expect(listImportRuns()).toEqual([]);
  colleague.db.run`DELETE FROM cns_sends`;

  let written: Promise<unknown> | undefined;
  const id = await replace(
    testTools({
      progress(_, step) {
        if (step === 'emptying') written ??= ask('add-memo', { patientId: kept!, text: 'Pendant' });
      },
    }),
  );
  await written;
  expect(db.all`SELECT text FROM patient_memos`).toContainEqual({ text: 'Pendant' });
  expect(db.all`SELECT surname FROM patients ORDER BY id`).toEqual([
    { surname: 'Weber' },
    { surname: 'Muller' },
  ]);
  expect(db.value`SELECT id FROM patients WHERE surname = 'Weber'`).toBe(kept);
  expect(visitsOf(db)).toEqual(['Chute', 'Toux']);

  insertConsultationData(here, kept!, { data: { 1: 'Depuis' } });
  expect(readImportReport(id).doctors[0]!.writtenSince).toMatchObject({ consultation_data: 1, texts: 0 });
  expect(await undoImport(id, testTools())).toEqual({ needsRestart: true });
  // Until the restart, the copy and its documents are needed.
  await expect(forgetImportJournal(id)).rejects.toMatchObject({ code: 'changed_meanwhile' });
  for (const each of [doctor, colleague.doctor]) closeDatabase(each);
  const later = Date.now() + 40 * 24 * 3600_000;
  await removeLeftCopies(later);
  expect(await listCheckedCopies(doctor, 'import')).toHaveLength(1);
  applyStagedRestores();
  await removeLeftCopies();
  expect(await listCheckedCopies(doctor, 'import')).toHaveLength(1);
  await removeLeftCopies(later);
  expect(await listCheckedCopies(doctor, 'import')).toEqual([]);
  expect(databaseOf(colleague.doctor).all`SELECT surname FROM patients`).toEqual([{ surname: 'Alt' }]);
  expect(visitsOf(databaseOf(doctor))).toEqual(['Avant', 'Avant']);
});

test('an invoice that changes keeps its id, and one that was edited here only gets its teeth', async () => {
  const { doctor, db } = testPractice();
  for (const id of [1, 9000])
    db.run`INSERT INTO invoices (id, doctor_id, patient_id, created_at, data, total_amount,
    patient_amount, cns_amount, is_pid) VALUES (${id}, 1, 1, ${at}, '[]', 0, 0, 0, 0)`;
  const two = [invoice, { ...invoice, reference: 'i2', number: '19/118' }];
  await runImport(planOf(doctor, [{ ...anna, records: [], invoices: two }]), testTools());
  expect(db.all`SELECT id FROM invoices ORDER BY id`.map((row) => (row as { id: number }).id)).toEqual([
    1, 2, 3, 9000,
  ]);
  db.run`UPDATE invoices SET rappel1_at = ${at}, paid_by_patient_at = NULL WHERE id = 3`;

  const data = JSON.stringify([{ code: 'C1', dent: '36', tarif: '50,00' }]);
  const changed = two.map((each) => ({ ...each, invoice: { ...each.invoice, data, mailAt: at } }));
  const second = await runImport(
    planOf(doctor, [{ ...anna, records: [], invoices: changed }], { invoiceStartNumber: 12_000 }),
    testTools(),
  );
  // Whoever reminds a patient here learns that he has paid there.
  expect(readImportReport(second).doctors[0]!.notes).toMatchObject([
    { because: 'changed-here', category: 'invoices' },
  ]);
  const read = (id: number) =>
    db.get`SELECT mail_at AS mailAt, rappel1_at AS reminder, data ->> '$[0].dent' AS tooth FROM invoices WHERE id = ${id}`;
  expect(read(2)).toEqual({ mailAt: at, reminder: null, tooth: '36' });
  expect(read(3)).toEqual({ mailAt: null, reminder: at, tooth: '36' });
  expect(db.value`SELECT seq FROM sqlite_sequence WHERE name = 'invoices'`).toBe(11_999);

  // A later run without the teeth leaves them.
  const without = changed.map((each) => ({
    ...each,
    invoice: { ...each.invoice, data: invoice.invoice.data },
  }));
  const id = await runImport(planOf(doctor, [{ ...anna, records: [], invoices: without }]), testTools());
  expect(readImportReport(id).doctors[0]!.counts).toEqual({});
  expect([read(2), read(3)]).toMatchObject([{ tooth: '36' }, { tooth: '36', reminder: at }]);
});

test.each(['disk_full', 'import_source_gone'])(
  'after %s, the run waits without half a person, and goes on',
  async (trouble) => {
    const { doctor, db, folder } = testPractice();
    const drive = join(folder, 'drive');
    mkdirSync(drive);
    const many = Array.from({ length: 400 }, (_, index) => visit(`v${index}`, 'Visite '.repeat(200)));
    const withdraw = () => {
      if (trouble === 'disk_full')
        db.script(`PRAGMA max_page_count = ${db.value<number>`PRAGMA page_count`! + 10}`);
      else rmdirSync(drive);
    };
    const scan: ImportRecord = {
      reference: 's',
      kind: 'file',
      at,
      title: null,
      get file() {
        withdraw();
        return { name: 'a.pdf', path: join(drive, 'a.pdf'), size: 1 };
      },
    };
    const people = (last: ImportRecord): TestPerson[] => [
      jos,
      {
        ...anna,
        records: [...many, last, ...many.map((each) => ({ ...each, reference: `${each.reference} b` }))],
      },
    ];
    const options = { staged: stagedIn(drive) };
    await expect(runImport(planOf(doctor, people(scan), options), testTools())).rejects.toMatchObject({
      code: trouble,
    });
    db.script('PRAGMA max_page_count = 1000000');
    mkdirSync(drive, { recursive: true });
    const [run] = listImportRuns();
    expect(run).toMatchObject({ state: 'interrupted', canContinue: true, canUndo: true });
    await continueImport(run!.id, planOf(doctor, people(visit('s', 'Fin')), options), testTools());
    expect(listImportRuns()).toMatchObject([{ state: 'done' }]);
    expect(db.value`SELECT count(*) FROM consultation_data`).toBe(802);
  },
);

test('while an exchange file is taken in, a run waits', async () => {
  const { doctor, db } = testPractice();
  const other = new Database(db.file);
  const began = Promise.withResolvers<void>();
  const exchange = holdWrites([doctor], async () => {
    other.script('BEGIN IMMEDIATE');
    began.resolve();
    await wait(200);
    other.close();
  });
  await began.promise;
  await runImport(planOf(doctor, [jos]), testTools());
  await exchange;
  expect(visitsOf(db)).toEqual(['Chute']);
});

test('a laboratory’s report is completed once the export has its PDF, and keeps it when the folder is away', async () => {
  const { doctor, db } = testPractice();
  const xml = '<File><Record><Body><ReferenceValue>A1</ReferenceValue></Body></Record></File>';
  const report = { kind: 'lab-result', reference: 'r1', at, name: 'labo.xml', xml, title: null } as const;
  const importing = (record: ImportRecord) =>
    runImport(planOf(doctor, [{ ...anna, records: [record] }]), testTools());
  await importing(report);
  await importing({ ...report, pdf: { ...bytes('report'), name: 'labo.pdf' } });
  const both = [
    { name: 'labo.pdf', isMain: 1 },
    { name: 'labo.xml', isMain: 0 },
  ];
  const stored = () => db.all`SELECT name, parent_id IS NULL AS isMain FROM files ORDER BY id`;
  expect(stored()).toEqual(both);
  const notesOf = (id: string) => readImportReport(id).doctors[0]!.notes;
  expect(notesOf(await importing(report))).toEqual([]);
  const changed = await importing({ ...report, xml: xml.replace('A1', 'A1 ') });
  expect(notesOf(changed)).toMatchObject([{ because: 'file-missing', what: 'labo.pdf' }]);
  expect(stored()).toEqual(both);
});

test('the results of twins under their mother’s number, of one request, come both', async () => {
  const { doctor, db } = testPractice();
  const resultOf = (child: string): ImportRecord => ({
    ...{ kind: 'lab-result', reference: child, at, name: `${child}.xml`, title: null },
    xml: `<File><Record><Header><SSNPatient>1980010112345</SSNPatient></Header><Body><Patient><Person>
      <LastName>Muller</LastName><FirstName>${child}</FirstName></Person></Patient>
      <ReferenceNumber>A1</ReferenceNumber></Body></Record></File>`,
  });
  await runImport(planOf(doctor, [{ ...anna, records: ['Max', 'Lou'].map(resultOf) }]), testTools());
  expect(db.all`SELECT name, regibox_person AS person FROM files ORDER BY id`).toEqual([
    { name: 'Max.xml', person: '1980010112345' },
    { name: 'Lou.xml', person: '1980010112345 lou' },
  ]);
});
