import { randomBytes } from 'node:crypto';
import { mkdirSync, mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { dirname, join } from 'node:path';
import { expect, onTestFinished, test, vi } from 'vitest';
import { localDay } from '#shared/dates.ts';
import { exchangeCategories } from '#shared/exchange.ts';
import { courseState } from '#shared/healthnet/course-state.ts';
import { authorKey } from '#shared/records/kinds.ts';
import { addDoctor, type TestDoctor, testPractice } from '../../app/testing.ts';
import { listCheckedCopies, makeCheckedCopy, stageCheckedCopy } from '../../backup/backup.ts';
import { applyStagedRestores } from '../../backup/restore/stage.ts';
import { invoiceNumbers } from '../../billing/billing.ts';
import { fillPractice } from '../../billing/testing.ts';
import { getDbPath, getMachineHash, setIsClient } from '../../core/data/installation.ts';
import { insert, sql } from '../../core/database.ts';
import { writeFileAtomic } from '../../core/files/files.ts';
import { closeAllDatabases, databaseOf } from '../../db/doctor-databases.ts';
import { lastNumber, nextNumber, startOwnRanges } from '../../db/numbers.ts';
import { storedFilePath } from '../../files/files.ts';
import { healthNetConfig } from '../../healthnet/config.ts';
import { makeDietitian } from '../../healthnet/testing.ts';
import { exchangePractice } from '../../healthnet/testing-exchange.ts';
import { writeCard } from '../../patients/cards/card.ts';
import { difficultPractice } from '../../patients/testing-people.ts';
import { declaredTables } from '../catalogue.ts';
import { exportPackage } from '../export/export-package.ts';
import { resolveExchangePeriod } from '../export/selection.ts';
import { applyImport, openPackage, previewImport } from './import-package.ts';
import type { ImportOptions } from './import-run.ts';

type PrintedInvoice = Parameters<ReturnType<typeof invoiceNumbers>>[0] & { total: number };

const password = 'un long mot de passe';
const defaults: ImportOptions = { neverOverwrite: false, fixedDataChoices: {}, people: {} };

function packageFile(): string {
  const folder = mkdtempSync(join(tmpdir(), 'vuzo-exchange-'));
  onTestFinished(() => rmSync(folder, { recursive: true, force: true }));
  return join(folder, 'a.vnx');
}

async function exportTo(
  path: string,
  { doctor, db }: TestDoctor,
  mode: 'all' | 'sinceLastExport' | 'custom' = 'all',
  declared = declaredTables(),
) {
  const options = {
    period: { mode, from: '2026-03-02' },
    categories: exchangeCategories,
    includeFiles: true,
  };
  const period = resolveExchangePeriod(db, options.period);
  const order = { doctor, file: db.file, declared, options, period, isRestoring: false };
  return exportPackage(
    { ...order, path, password, machineHash: getMachineHash(), userId: null },
    { progress: () => {}, fetchFile: () => null },
  );
}

async function importFrom(path: string, { doctor, db }: TestDoctor, options: Partial<ImportOptions> = {}) {
  const folder = join(dirname(path), 'open');
  const opened = await openPackage({ path, password, folder, file: db.file }, { progress: () => {} });
  const whole = { ...defaults, ...options };
  const order = {
    ...opened,
    ...{ doctor, file: db.file, folder, declared: declaredTables(), colleagues: [], options: whole },
    ...{ fileName: '', userId: null },
  };
  const preview = await previewImport(order);
  const { result } = await applyImport(order, { progress: () => {}, beforeCommit: () => ({}) });
  rmSync(folder, { recursive: true });
  expect(result).toEqual(preview);
  return result;
}

function fill({ db, doctor }: TestDoctor) {
  const patient = insert(db, 'patients', {
    ...{ uuid: Buffer.alloc(16, 5), matricule: 1985061512345, title: '', name: 'Anna', surname: 'Weber' },
    ...{ address: '', birth_date: '1985-06-15', updated_at: '2026-01-01 00:00:00' },
  });
  const type = insert(db, 'consultation_data_types', { name: 'Orthoptie' });
  const data = JSON.stringify({ 1: 'Toux', [type]: 'Bilan' });
  const visit = insert(db, 'consultation_data', {
    patient_id: patient,
    data,
    created_at: '2026-07-01 10:00:00',
  });
  const text = insert(db, 'texts', { patient_id: patient, text: 'Repos' });
  const meta = JSON.stringify({ remarques: 'ok', attached_text_id: text });
  const list = insert(db, 'medications_list', { patient_id: patient, meta });
  const medicine = insert(db, 'medications', {
    extra_id: insert(db, 'medications_extra_registry', { name: 'Tisane' }),
  });
  const instruction = insert(db, 'medication_instructions', {
    medication_id: medicine,
    instruction_text_id: insert(db, 'medication_instructions_text', { instructions: 'le soir' }),
    num: 2,
  });
  insert(db, 'medication_details', { medication_list_id: list, medication_instruction_id: instruction });
  // Its medicine is gone. The others must arrive all the same.
  insert(db, 'medication_details', { medication_list_id: list, medication_instruction_id: 999 });
  insert(db, 'fixed_data', { patient_id: patient, fixed_data_type_id: 3, text: 'Pénicilline' });
  const uuid = Buffer.alloc(16, 200);
  insert(db, 'files', { uuid, type: 'pdf', patient_id: patient });
  const path = storedFilePath(doctor, { uuid, type: 'pdf' })!;
  mkdirSync(dirname(path), { recursive: true });
  writeFileSync(path, 'document');
  // One waits to be filed, the other is a task's.
  insert(db, 'notifications', {
    file_id: insert(db, 'files', { uuid: Buffer.alloc(16, 201), type: 'pdf' }),
  });
  insert(db, 'files', { uuid: Buffer.alloc(16, 202), type: 'pdf' });
  return { patient, visit, list };
}

/** The same doctor's database on another computer. */
function reopen(bytes: Uint8Array): TestDoctor {
  closeAllDatabases();
  const practice = testPractice();
  closeAllDatabases();
  writeFileAtomic(join(getDbPath(practice.doctor), 'db.db'), bytes);
  return { ...practice, db: databaseOf(practice.doctor) };
}

const nothingNew = { totals: { inserted: 0, updated: 0, skipped: 0 }, warnings: [] };

test('a second place gets everything once, and what is changed there comes home', async () => {
  const path = packageFile();
  const home = testPractice();
  fill(home);
  await exportTo(path, home);
  const bytes = home.db.connection.serialize();
  closeAllDatabases();

  const second = testPractice();
  // It has the number that "Orthoptie" has at home.
  insert(second.db, 'consultation_data_types', { name: 'Autre chose' });
  const first = await importFrom(path, second);
  expect(first.warnings).toEqual([]);
  expect(first.filesToCopy).toHaveLength(1);
  const visitOf = ({ db }: TestDoctor) => {
    const data = db.value<string>`SELECT data FROM consultation_data`!;
    const types = db.all<{ id: number; name: string }>`SELECT id, name FROM consultation_data_types`;
    return Object.entries(JSON.parse(data)).map(([id, text]) => [
      types.find((type) => type.id === Number(id))?.name,
      text,
    ]);
  };
  expect(visitOf(second)).toContainEqual(['Orthoptie', 'Bilan']);
  expect(second.db.get`SELECT medications_list.meta ->> 'attached_text_id' = texts.id AS isAttached,
      medications_list.meta ->> 'remarques' AS note, name, instructions
    FROM medication_details
    JOIN medications_list ON medications_list.id = medication_list_id JOIN texts
    JOIN medication_instructions ON medication_instructions.id = medication_instruction_id
    JOIN medication_instructions_text ON medication_instructions_text.id = instruction_text_id
    JOIN medications ON medications.id = medication_id
    JOIN medications_extra_registry ON medications_extra_registry.id = extra_id`).toEqual({
    ...{ isAttached: 1, note: 'ok', name: 'Tisane', instructions: 'le soir' },
  });
  expect(second.db.value`SELECT count(*) FROM files`).toBe(2);
  expect(second.db.value`SELECT hex(uuid) FROM notifications JOIN files ON files.id = file_id`).toMatch(
    /^C9/,
  );
  expect(await importFrom(path, second)).toMatchObject(nothingNew);

  second.db.run`UPDATE consultation_data SET data = replace(data, 'Bilan', 'Second bilan')`;
  second.db.run`DELETE FROM medication_details`;
  await exportTo(path, second);
  const back = reopen(bytes);
  // The visit, and the prescription that has lost its only line.
  expect(await importFrom(path, back)).toMatchObject({ totals: { inserted: 1, updated: 2 }, warnings: [] });
  expect(visitOf(back)).toContainEqual(['Orthoptie', 'Second bilan']);
  expect(back.db.value`SELECT count(*) FROM medication_details`).toBe(0);
  expect(await importFrom(path, back)).toMatchObject(nothingNew);
});

test('a print template that was changed gives way to a colleague’s own, and not to a shipped one', async () => {
  const here = testPractice();
  const colleague = addDoctor('10000002');
  here.db.run`UPDATE template_history SET html = '<p>Mon texte</p>', updated_at = '2026-01-01 10:00:00'`;
  colleague.db.run`UPDATE template_history SET html = '<p>Le sien</p>' WHERE template_name = 'rappel2'`;
  const path = packageFile();
  await exportTo(path, colleague);
  await importFrom(path, here);
  const textOf = (name: string) => here.ask('get-template-latest', { name });
  expect(await textOf('tribunal')).toEqual({ html: '<p>Mon texte</p>' });
  expect((await textOf('rappel2')).html).toContain('Le sien');
});

test('what was written after a backup comes back beside what was written after its restore', async () => {
  const path = packageFile();
  const own = testPractice();
  setIsClient(false);
  const { patient } = fill(own);
  await makeCheckedCopy(own.doctor, 'test');
  const addVisits = (text: string) => {
    const db = databaseOf(own.doctor);
    for (let visit = 0; visit < 20; visit++)
      insert(db, 'consultation_data', { patient_id: patient, data: JSON.stringify({ 1: text }) });
  };
  addVisits('lost');
  await exportTo(path, own);
  await stageCheckedCopy((await listCheckedCopies(own.doctor, 'test'))[0]!);
  closeAllDatabases();
  applyStagedRestores();
  addVisits('new');

  const restored = { ...own, db: databaseOf(own.doctor) };
  expect(await importFrom(path, restored)).toMatchObject({ totals: { inserted: 20, updated: 0 } });
  const count = (text: string) =>
    restored.db
      .value`SELECT count(*) FROM consultation_data WHERE data ->> '1' = ${text} AND patient_id = ${patient}`;
  expect([count('lost'), count('new')]).toEqual([20, 20]);
});

test('an old version that comes back untouched replaces nothing, unless it was lost here', async () => {
  const path = packageFile();
  const home = testPractice();
  const { visit } = fill(home);
  const before = home.db.connection.serialize();
  const write = (text: string, { db } = home) =>
    db.run`UPDATE consultation_data SET data = json_object('1', ${text}) WHERE id = ${visit}`;
  const textOf = ({ db }: TestDoctor) =>
    db.value`SELECT data ->> '1' FROM consultation_data WHERE created_at = '2026-07-01 10:00:00'`;
  write('Version sent');
  await exportTo(path, home);
  const second = addDoctor('20000002');
  // The same doctor's other database.
  second.db.run`UPDATE doctors SET code_prestataire = '10000001'`;
  await importFrom(path, second);
  write('Newer version');
  await exportTo(path, home);

  await exportTo(path, second);
  expect(await importFrom(path, home)).toMatchObject(nothingNew);
  expect(textOf(home)).toBe('Newer version');

  closeAllDatabases();
  writeFileAtomic(join(getDbPath(home.doctor), 'db.db'), before);
  const restored = { ...home, db: databaseOf(home.doctor) };
  await exportTo(join(dirname(path), 'b.vnx'), restored);
  await importFrom(path, restored);
  expect(textOf(restored)).toBe('Version sent');
});

test('an older file undoes nothing, and of two versions written apart none replaces the other', async () => {
  vi.useFakeTimers({ toFake: ['Date'] });
  onTestFinished(() => void vi.useRealTimers());
  const folder = dirname(packageFile());
  const send = async (own: TestDoctor, name: string) => {
    vi.setSystemTime(Date.now() + 86_400_000);
    await exportTo(join(folder, name), own);
  };
  const take = (own: TestDoctor, name: string, options?: Partial<ImportOptions>) =>
    importFrom(join(folder, name), own, options);
  const write = ({ db }: TestDoctor, text: string) =>
    db.run`UPDATE consultation_data SET data = json_object('1', ${text})`;
  const textOf = ({ db }: TestDoctor) => db.value`SELECT data ->> '1' FROM consultation_data`;
  const conflict = { warnings: [{ code: 'localConflict', detail: 'consultation_data' }] };

  const home = testPractice();
  const [one, other] = [addDoctor('20000002'), addDoctor('30000003')];
  fill(home);
  await send(home, 'first');
  await take(one, 'first');
  await send(one, 'passed on');
  await take(other, 'passed on');
  write(home, 'second');
  await send(home, 'second');
  await take(home, 'first');
  expect(textOf(home)).toBe('second');

  // What was only looked at for its new rows can still be taken in whole.
  await take(one, 'second', { neverOverwrite: true });
  await take(one, 'second');
  await take(one, 'first');
  expect(textOf(one)).toBe('second');
  await send(one, 'passed on again');
  await take(other, 'passed on again');
  expect(textOf(other)).toBe('second');

  write(one, 'from one');
  write(other, 'from the other');
  await send(one, 'from one');
  await send(other, 'from the other');
  expect(await take(home, 'from one')).toMatchObject({ totals: { updated: 1 }, warnings: [] });
  expect(await take(home, 'from the other')).toMatchObject(conflict);
  expect(textOf(home)).toBe('from one');

  // The one who returns his edit knows nothing of what was sent only to the other.
  write(home, 'for the other');
  await send(home, 'for the other');
  write(one, 'from one again');
  await send(one, 'from one again');
  expect(await take(home, 'from one again')).toMatchObject(conflict);
  expect(textOf(home)).toBe('for the other');
});

test('a document keeps its author and its number, and a visit its author, whoever passes them on', async () => {
  const path = packageFile();
  const author = testPractice();
  const { patient } = fill(author);
  const leave = { patient_id: patient, end_date_of_work_incapacity: '2026-07-03' };
  insert(author.db, 'certificates_travail', leave);
  const visit = { patient_id: patient, data: '{"1":"Toux"}', created_at: '2026-07-02 10:00:00' };
  insert(author.db, 'consultation_data', visit);
  const [colleague, third] = [addDoctor('20000002'), addDoctor('30000003')];
  await exportTo(path, author);
  await importFrom(path, colleague);
  await exportTo(path, colleague);
  await importFrom(path, third);

  const printed = async ({ db, ask }: TestDoctor) => {
    const { id, patient_id: patientId } = db.get<{ id: number; patient_id: number }>`
      SELECT id, patient_id FROM certificates_travail`!;
    const document = { kind: 'certTravail', id } as const;
    const { doctor, originalId = id } = await ask('get-document-context', { patientId, document });
    const { authors } = await ask('get-patient-aggregate-history', { patientId });
    const visitId = db.value<number>`SELECT max(id) FROM consultation_data`!;
    const keys = [authorKey('certificates_travail', id), authorKey('consultation_data', visitId)];
    return [doctor.code_prestataire, ...keys.map((key) => authors[key]?.doctorCode), originalId];
  };
  const number = author.db.value`SELECT id FROM certificates_travail`;
  const own = ['10000001', undefined, undefined, number];
  const takenIn = ['10000001', '10000001', '10000001', number];
  expect(await printed(author)).toEqual(own);
  expect(await printed(colleague)).toEqual(takenIn);
  expect(await printed(third)).toEqual(takenIn);
  const id = third.db.value<number>`SELECT id FROM texts`!;
  await expect(third.ask('update-text', { id, text: 'Repos', is_letter: false })).rejects.toThrow(
    'document_of_colleague',
  );

  // What a colleague has sent back stays the author's own.
  colleague.db
    .run`UPDATE certificates_travail SET end_date_of_work_incapacity = '2026-07-05', updated_at = '2999-01-01 00:00:00'`;
  await exportTo(path, colleague);
  await importFrom(path, author);
  expect(author.db.value`SELECT end_date_of_work_incapacity FROM certificates_travail`).toBe('2026-07-05');
  expect(await printed(author)).toEqual(own);
});

test('a prescription names its product also where the list of medicines lacks it', async () => {
  const path = packageFile();
  const home = testPractice();
  const person = { matricule: 1985061512345, title: '', name: 'Anna', surname: 'Weber', address: '' };
  const patientId = insert(home.db, 'patients', { ...person, uuid: randomBytes(16) });
  home.db
    .run`INSERT INTO medications_esante_registry (id, name, vmp_id) VALUES (4711, 'Prednisolone 20 mg', 0)`;
  const medicine = { line1: 'Prednisolone 20 mg', line2: '1-0-0', esanteId: 4711 };
  insert(home.db, 'medications', { esante_id: 4711 });
  await home.ask('add-medications-list', { patientId, medicationBlocks: [medicine] });
  await exportTo(path, home);
  const colleague = addDoctor();
  await importFrom(path, colleague);
  const prescribed = async ({ db, ask }: TestDoctor) => {
    const patientId = db.value<number>`SELECT patient_id FROM medications_list`!;
    const lines = await ask('get-medications-list-by-patient-id', { patientId });
    return lines.map((line) => [line.full_name, line.instructions]);
  };
  expect(await prescribed(colleague)).toEqual([['Prednisolone 20 mg', '1-0-0']]);
  expect(await importFrom(path, colleague)).toMatchObject(nothingNew);
  await exportTo(path, colleague);
  expect(await importFrom(path, home)).toMatchObject(nothingNew);
});

test('each invoice prints the number that the patient holds, at a new place and at one with invoices of its own', async () => {
  const path = packageFile();
  const home = testPractice();
  fill(home);
  const bill = ({ db }: TestDoctor, total_amount: number, values: object = {}) =>
    insert(db, 'invoices', {
      ...{ patient_id: db.value`SELECT id FROM patients`, created_at: '2026-07-01 10:00:00', is_pid: 0 },
      ...{ doctor_id: 1, data: '[]', patient_amount: 0, cns_amount: 0, total_amount },
      ...{ invoice_number_format: 'encrypted-number', ...values },
    });
  const printed = ({ db }: TestDoctor) => {
    const numberOf = invoiceNumbers(db);
    const invoices = db.all<PrintedInvoice>`SELECT id AS invoice_id, custom_invoice_number AS invoice_custom_number,
      invoice_number_format, created_at AS invoice_created_at, v2 AS invoice_v2, total_amount AS total FROM invoices`;
    return Object.fromEntries(invoices.map((invoice) => [invoice.total, numberOf(invoice)]));
  };
  const next = ({ db }: TestDoctor) =>
    ['invoices', 'invoices of 2026', 'custom invoices'].map((series) => lastNumber(db, series) + 1);

  home.db.run`UPDATE doctors SET health_id = '9876543210'`;
  // Old invoices don't say in which format they were printed.
  for (const total of [100, 200, 300, 400])
    bill(home, total, total > 300 ? {} : { invoice_number_format: null });
  bill(home, 500, { invoice_number_format: 'year-number', custom_invoice_number: '202600001' });
  home.db.run`DELETE FROM invoices WHERE total_amount IN (200, 500)`;
  nextNumber(home.db, 'invoices of 2026');
  const held = printed(home);
  expect(held).toEqual({ 100: '1', 300: '3', 400: expect.stringMatching(/^[A-Z]{6}$/) });

  await exportTo(path, home);
  const sameDoctor = (code: string) => {
    const place = addDoctor(code);
    place.db.run`UPDATE doctors SET code_prestataire = '10000001'`;
    place.db.run`DELETE FROM sqlite_sequence`;
    return place;
  };
  const [fresh, second] = [sameDoctor('20000002'), sameDoctor('30000003')];
  // Letters need it. The second place hasn't entered it yet.
  fresh.db.run`UPDATE doctors SET health_id = '9876543210'`;
  await importFrom(path, fresh);
  expect(printed(fresh)).toEqual(held);
  expect(fresh.db.all`SELECT id FROM invoices WHERE custom_invoice_number IS NULL`).toHaveLength(3);
  expect(next(fresh)).toEqual([6, 2, 1]);

  insert(second.db, 'patients', {
    uuid: randomBytes(16),
    matricule: 0,
    title: '',
    name: 'Jos',
    surname: 'Thill',
    address: '',
  });
  for (const total of [1100, 1200, 1300]) bill(second, total, { invoice_number_format: 'number' });
  const own = printed(second);
  const { warnings } = await importFrom(path, second);
  expect(warnings).toEqual([{ code: 'invoiceNumberDuplicate', detail: null }]);
  expect(printed(second)).toEqual({ ...own, ...held });
  expect(next(second)[0]).toBeGreaterThan(5);
  // As the list asks for a number in letters, with the id that it stood for at home.
  const text = { id: 'text', value: [held[400]!.toLowerCase(), 4] };
  const found = await second.ask('get-invoices', { filters: [text], order: 'date' });
  expect(found.keys).toEqual([second.db.value`SELECT id FROM invoices WHERE total_amount = 400`]);
  expect(await importFrom(path, second)).toMatchObject(nothingNew);

  const pay = ({ db }: TestDoctor, total: number) =>
    db.run`UPDATE invoices SET paid_by_patient_at = '2026-08-01', updated_at = '2026-08-01 10:00:00'
      WHERE total_amount = ${total}`;
  pay(home, 100);
  await exportTo(path, home);
  expect(await importFrom(path, second)).toMatchObject({ totals: { updated: 1 } });
  pay(second, 300);
  await exportTo(path, second);
  await importFrom(path, home);
  await importFrom(path, fresh);
  for (const place of [home, second, fresh]) {
    expect(printed(place)).toEqual({ ...held, ...own });
    expect(place.db.value`SELECT count(paid_by_patient_at) FROM invoices`).toBe(2);
  }
});

test('an invoice stays on its CNS statement at a second place, also if an earlier version sends it', async () => {
  const path = packageFile();
  const home = testPractice();
  fillPractice(home.db);
  const earlier = declaredTables().map((each) =>
    each.table === 'invoices' && !('leftOut' in each)
      ? { ...each, refs: { other_payer_id: 'other_payers' }, skipColumns: ['cns_releve_id'] }
      : each,
  );
  const period = { from_at: '2026-01-01', to_at: '2026-02-01', created_at: '2026-02-01' };
  const releve = insert(home.db, 'cns_releves', { type: 'tp', other_payer_ids: '[1,2]', ...period });
  for (const [total, day, cns_releve_id] of [
    [100, '2026-01-10', releve],
    [200, '2026-03-10', null],
    [300, '2026-03-10', releve],
  ] as const)
    insert(home.db, 'invoices', {
      ...{ doctor_id: 1, patient_id: 1, other_payer_id: 1, is_pid: 0, data: '[]', created_at: day },
      ...{ total_amount: total, patient_amount: 0, cns_amount: total, cns_releve_id },
    });
  const claimed = ({ db }: TestDoctor) =>
    db.all<{ total: number }>`
      SELECT total_amount AS total FROM invoices JOIN cns_releves ON cns_releves.id = cns_releve_id
      ORDER BY total`.map(({ total }) => total);
  await exportTo(path, home);
  const [second, third] = [addDoctor('20000002'), addDoctor('30000003')];
  for (const { db } of [second, third]) {
    fillPractice(db);
    db.run`UPDATE doctors SET code_prestataire = '10000001'`;
  }
  // Its own statements have other numbers.
  insert(second.db, 'cns_releves', { ...period, id: 7, type: 'tp_ad', other_payer_ids: '[3,4]' });
  await importFrom(path, second);
  expect(claimed(second)).toEqual([100, 300]);

  home.db.run`UPDATE invoices SET mail_at = '2026-12-01', updated_at = '2026-12-01 10:00:00'`;
  await exportTo(path, home, 'all', earlier);
  expect(await importFrom(path, second)).toMatchObject({ totals: { updated: 3 } });
  expect(claimed(second)).toEqual([100, 300]);
  await importFrom(path, third);
  expect(claimed(third)).toEqual([100]);

  // The third place changes them later, but had them from before the statement. The last isn't in its period any more.
  third.db.run`UPDATE invoices SET cns_releve_id = NULL, updated_at = '2026-12-02 10:00:00'`;
  await exportTo(path, third);
  await importFrom(path, home);
  expect(claimed(home)).toEqual([100]);
  await exportTo(path, home);
  await importFrom(path, third);
  expect(claimed(third)).toEqual([100]);
});

test('what two places record of an invoice is kept at both, and an estimate that was billed is offered at neither', async () => {
  const path = packageFile();
  const home = testPractice();
  const second = addDoctor('20000002');
  second.db.run`UPDATE doctors SET code_prestataire = '10000001'`;
  fillPractice(home.db);
  for (const { db } of [home, second]) startOwnRanges(db);
  const time = '2026-03-01 10:00:00';
  const write = (total: number, at = home) =>
    insert(at.db, 'invoices', {
      ...{ doctor_id: 1, patient_id: at.db.value`SELECT id FROM patients`, is_pid: 0, data: '[]' },
      ...{ total_amount: total, patient_amount: total, cns_amount: 0, created_at: time, updated_at: time },
    });
  for (const total of [100, 200, 300, 400, 500]) write(total);
  const paid = { paid_by_patient_at: time, payment_method: 'cash' };
  const change = (at: TestDoctor, day: string, total: number, values: object) =>
    at.db.run`UPDATE invoices SET ${sql.set({ ...values, updated_at: `2026-03-${day} 10:00:00` })}
      WHERE total_amount = ${total}`;
  change(home, '02', 300, paid);
  insert(home.db, 'dent_estimations', { patient_id: 1, created_at: time, data: '[]', total_amount: 600 });
  await exportTo(path, home);
  await importFrom(path, second);

  // The second place takes payments, and doesn't know what home does later.
  change(second, '03', 100, paid);
  change(second, '03', 300, { mail_at: time });
  change(second, '03', 400, { ...paid, patient_amount: 150 });
  change(second, '05', 200, { mail_at: time });
  change(second, '05', 500, paid);
  change(home, '04', 100, { mail_at: time });
  change(home, '04', 200, { cns_releve_id: 7, econnector_response: '{"statut":true}' });
  await home.ask('reset-invoice-paid-by-patient-at', { id: 3 });
  change(home, '04', 400, paid);
  change(home, '04', 500, { mail_at: time });
  insert(home.db, 'cns_releves', {
    ...{ id: 7, type: 'tp', other_payer_ids: '[1]', created_at: time, from_at: time, to_at: time },
  });
  const billed = write(600);
  change(home, '04', 600, {});
  home.db.run`UPDATE dent_estimations SET converted_to_invoice_id = json_array(${billed})`;

  await exportTo(path, home, 'custom');
  expect((await importFrom(path, second)).warnings).toEqual([{ code: 'localConflict', detail: 'invoices' }]);
  await exportTo(path, second);
  await importFrom(path, home);
  for (const at of [home, second]) {
    expect(
      at.db
        .all`SELECT total_amount AS total, patient_amount AS amount, paid_by_patient_at AS paid, mail_at AS sent,
        cns_releve_id IS NOT NULL AS isClaimed, econnector_response AS answer FROM invoices
        WHERE total_amount <> 400 ORDER BY total`,
    ).toEqual([
      { total: 100, amount: 100, paid: time, sent: time, isClaimed: 0, answer: null },
      { total: 200, amount: 200, paid: null, sent: time, isClaimed: 1, answer: '{"statut":true}' },
      { total: 300, amount: 300, paid: null, sent: time, isClaimed: 0, answer: null },
      { total: 500, amount: 500, paid: time, sent: time, isClaimed: 0, answer: null },
      { total: 600, amount: 600, paid: null, sent: null, isClaimed: 0, answer: null },
    ]);
    const patientId = at.db.value<number>`SELECT id FROM patients WHERE surname = 'Muller'`!;
    expect(await at.ask('queue-patient-estimations', { patientId })).toEqual([]);
  }
  // Both places keep what contradicts the other.
  const amounts = [home, second].map(
    ({ db }) => db.value`SELECT patient_amount FROM invoices WHERE total_amount = 400`,
  );
  expect(amounts).toEqual([400, 150]);
});

test('each memo of a dietitian with two places is sent by one, and gets its own payment at both', async () => {
  const path = packageFile();
  const { cns, server, billed, ...home } = await exchangePractice({ pays: ({ net }) => net });
  const second = addDoctor('20000002');
  makeDietitian(fillPractice(second.db));
  const places = [home, second];
  for (const { db } of places) startOwnRanges(db);
  await second.ask('save-healthnet-connection', {
    server: server.address,
    username: 'die',
    password: 'secret',
  });
  await second.ask('test-healthnet-connection', { trustedKey: server.key });
  const exchange = async () => {
    for (const [from, to] of [places, places.toReversed()]) {
      await exportTo(path, from!);
      await importFrom(path, to!);
    }
  };
  const paid = ({ db }: TestDoctor) =>
    Object.fromEntries(
      db.all<{ number: number; paid: number }>`SELECT number, sum(paid) AS paid FROM cns_memos
        JOIN cns_memo_lines ON memo_id = cns_memos.id GROUP BY number`.map((memo) => [
        memo.number,
        memo.paid,
      ]),
    );

  const first = await billed(1, [8]);
  const other = await billed(2, [8, 5], second);
  await home.ask('send-healthnet-billing');
  // The first place has taken this month's reference.
  const { fileId } = await second.ask('send-healthnet-billing');
  const left = [await exportTo(path, home), await exportTo(path, second)];
  expect(left.map(({ preview }) => preview.sessionsToBill)).toEqual([0, 2]);
  await exchange();
  expect(Object.keys(paid(home))).toEqual([String(first.number)]);

  const answer = async () => {
    cns.answerAll();
    for (const { ask } of places) await ask('run-healthnet-exchange');
  };
  await answer();
  await second.ask('reject-healthnet-billing', { id: fileId });
  await second.ask('send-healthnet-billing');
  await exchange();
  await answer();
  for (const place of places) expect(paid(place)).toEqual({ [first.number]: 44, [other.number]: 88 });

  // A patient pays at the second place, while home reminds him.
  const change = ({ db }: TestDoctor, column: string, updated_at: string) =>
    db.run`UPDATE cns_memos SET ${sql.set({ [column]: '2027-01-01', updated_at })} WHERE number = ${first.number}`;
  change(second, 'paid_at', '2027-01-01 10:00:00');
  change(home, 'rappel1_at', '2027-01-02 10:00:00');
  await exchange();
  for (const { db } of places)
    expect(db.get`SELECT paid_at, rappel1_at FROM cns_memos WHERE number = ${first.number}`).toEqual({
      paid_at: '2027-01-01',
      rappel1_at: '2027-01-01',
    });
});

test('a request for a title leaves only from where it waits, and what was billed there is offered nowhere else', async () => {
  const path = packageFile();
  const { cns, server, billed, ...home } = await exchangePractice({ refuses: () => 'illisible' });
  const [second, colleague] = [addDoctor('20000002'), addDoctor('20000003')];
  makeDietitian(fillPractice(second.db));
  makeDietitian(fillPractice(colleague.db));
  colleague.db.run`UPDATE doctors SET code_prestataire = '39000099'`;
  await billed(1);
  await home.ask('send-healthnet-billing');
  const { id } = await home.ask('create-healthnet-ordonnance', { patientId: 2 });
  home.db.run`UPDATE cns_ordonnances SET status = 'queued' WHERE id = ${id}`;
  await exportTo(path, home);
  const courses = async ({ ask }: TestDoctor) => {
    await ask('save-healthnet-connection', { server: server.address, username: 'die', password: 'secret' });
    await ask('test-healthnet-connection', { trustedKey: server.key });
    await ask('run-healthnet-exchange');
    const { ordonnances } = await ask('get-healthnet-courses');
    const config = healthNetConfig();
    return ordonnances
      .toSorted((a, b) => a.patientId - b.patientId)
      .map((course) => {
        const { done, billable, nextStep } = courseState(course, localDay(), config);
        return [course.status, course.sendError, done, billable.length, nextStep];
      });
  };
  await importFrom(path, second);
  expect(await courses(second)).toEqual([
    ['ok', null, 2, 0, null],
    ['tosend', null, 0, 0, 'send'],
  ]);
  await importFrom(path, colleague);
  expect(await courses(colleague)).toEqual([
    ['done', null, 0, 0, null],
    ['done', null, 0, 0, null],
  ]);

  // What each has decided since stays, also when a later version comes.
  await colleague.ask('reopen-healthnet-course', {
    id: colleague.db.value<number>`SELECT min(id) FROM cns_ordonnances`!,
  });
  second.db
    .run`UPDATE cns_ordonnances SET reports = '{"rap1":{"a":"b"}}', updated_at = datetime('now', '+1 hour')`;
  await exportTo(path, second);
  await importFrom(path, home);
  expect(home.db.value`SELECT status FROM cns_ordonnances WHERE id = ${id}`).toBe('queued');
  await exportTo(path, home);
  await importFrom(path, colleague);
  expect(
    colleague.db.all`SELECT status, reports ->> '$.rap1.a' AS report FROM cns_ordonnances ORDER BY id`,
  ).toEqual([
    { status: 'ok', report: 'b' },
    { status: 'done', report: 'b' },
  ]);

  // Both places read that the CNS refuses the billing file. One sends its memo again.
  cns.answerAll();
  const waiting = async ({ ask }: TestDoctor) => {
    await ask('run-healthnet-exchange');
    return (await ask('find-healthnet-memos', { segment: 'send' })).total;
  };
  expect([await waiting(home), await waiting(second)]).toEqual([1, 0]);
});

test('an allergy that differs from the doctor’s own is asked about, and then counts as settled', async () => {
  const path = packageFile();
  const home = testPractice();
  fill(home);
  await exportTo(path, home);
  const other = addDoctor();
  const { id: _, ...card } = home.db.get<Record<string, string>>`SELECT * FROM patients`!;
  const patient_id = insert(other.db, 'patients', { ...card, uuid: Buffer.alloc(16, 9) });
  insert(other.db, 'fixed_data', { patient_id, fixed_data_type_id: 3, text: 'Latex' });
  const textOf = () => other.db.all`SELECT text FROM fixed_data`;

  const { fixedDataConflicts } = await importFrom(path, other);
  expect(fixedDataConflicts).toMatchObject([{ colleagueText: 'Latex', packageText: 'Pénicilline' }]);
  expect(textOf()).toEqual([{ text: 'Latex' }]);
  const choice = { choice: 'both' as const, colleagueText: 'Latex' };
  await importFrom(path, other, { fixedDataChoices: { [fixedDataConflicts[0]!.rid]: choice } });
  expect(textOf()).toEqual([{ text: 'Latex\nPénicilline' }]);
  expect(await importFrom(path, other)).toMatchObject({ ...nothingNew, fixedDataConflicts: [] });
});

test('somebody with a number that only stands for a missing one comes in beside another with the same', async () => {
  const path = packageFile();
  const home = testPractice();
  const other = addDoctor();
  const add = ({ db }: TestDoctor, name: string, birth_date: string, matricule: number) =>
    insert(db, 'patients', {
      ...{ uuid: randomBytes(16), matricule, title: '', name, surname: 'Weber', address: '', birth_date },
    });
  for (const [index, matricule] of [0, 9999999900001].entries()) {
    insert(home.db, 'texts', { patient_id: add(home, 'Anna', `1985-06-1${index}`, matricule) });
    add(other, 'Paul', `1950-01-0${index + 1}`, matricule);
  }
  await exportTo(path, home);
  expect(await importFrom(path, other)).toMatchObject({ leftPeople: [], warnings: [] });
  expect(
    other.db.all`SELECT matricule, no_matricule FROM texts JOIN patients ON patients.id = patient_id`,
  ).toEqual([
    { matricule: 1985061000000, no_matricule: 1 },
    { matricule: 1985061100000, no_matricule: 1 },
  ]);
  expect(await importFrom(path, other)).toMatchObject(nothingNew);
});

test('no record changes its person between two practices whose patients resemble each other', async () => {
  const path = packageFile();
  const cards = difficultPractice({ doctors: 2, cards: 2000 });
  const fillWith = (own: TestDoctor, doctor: number) => {
    for (const { card, person } of cards.filter((each) => each.doctor === doctor)) {
      const id = writeCard(own.db, null, card);
      insert(own.db, 'texts', { patient_id: id, text: person.phone });
    }
  };
  const home = testPractice();
  fillWith(home, 0);
  await exportTo(path, home);
  closeAllDatabases();

  const other = testPractice('20000002');
  fillWith(other, 1);
  const before = other.db.value<number>`SELECT count(*) FROM texts`!;
  const strangers = () => other.db.all`SELECT texts.text, surname, name, phone FROM texts
    JOIN patients ON patients.id = patient_id WHERE texts.text <> phone`;
  const { leftPeople } = await importFrom(path, other);
  expect(strangers()).toEqual([]);
  expect(other.db.value`SELECT count(*) FROM texts`).toBeGreaterThan(before);

  // Somebody who knows them all answers the questions.
  const people = Object.fromEntries(
    leftPeople.flatMap(({ rid, person, card }) =>
      card ? [[rid, { card: card.phone === person.phone ? card.uuid : null, seen: card.seen }]] : [],
    ),
  );
  const second = await importFrom(path, other, { people });
  expect(strangers()).toEqual([]);
  expect(second.totals.inserted).toBeGreaterThan(0);
  const undecided = ({ because }: (typeof leftPeople)[number]) => because === 'undecided';
  expect(second.leftPeople.filter(undecided).length).toBeLessThan(leftPeople.filter(undecided).length / 10);
});
