/*
 * Writes packages from test practices, opens them again and compares what they hold with the rows
 * that went in. orderOf builds what a preview needs, and an export adds path, password, machine
 * hash and user. exportAll makes the whole round trip and returns the parsed records, so a test
 * can look them up by table name. Expected identities come from rid, which works them out from the
 * same database that the export reads. Patient numbers come from one counter that the tests share.
 */
import { mkdirSync, readdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { dirname, join } from 'node:path';
import { expect, test } from 'vitest';
import { type ExchangeOptions, exchangeCategories } from '#shared/exchange.ts';
import { addDoctor, type TestDoctor, testPractice } from '../../app/testing.ts';
import { insert } from '../../core/database.ts';
import { storedFilePath } from '../../files/files.ts';
import { declaredTables } from '../catalogue.ts';
import { installIdOfRow } from '../identities.ts';
import type { ExchangeManifest } from '../manifest.ts';
import { openExchangePackage } from '../package.ts';
import type { ExchangeRecord } from '../records.ts';
import { exportPackage, previewExport } from './export-package.ts';
import { resolveExchangePeriod } from './selection.ts';

const password = 'un long mot de passe';
/**
 * The widest choice, which a test narrows by overriding single options.
 */
const all: ExchangeOptions = { period: { mode: 'all' }, categories: exchangeCategories, includeFiles: true };

/**
 * The period is resolved here, so a period that can't be meant already throws while the order is
 * built, before previewExport or exportPackage is called.
 */
const orderOf = ({ doctor, db }: TestDoctor, options: ExchangeOptions) => ({
  doctor,
  file: db.file,
  declared: declaredTables(),
  options,
  period: resolveExchangePeriod(db, options.period),
  isRestoring: false,
});

/** Exports, opens the package, and returns what it holds. */
async function exportAll(from: TestDoctor, options: Partial<ExchangeOptions> = {}) {
  // Nothing is restoring in these orders, so fetchFile may answer null. The package is unpacked
  // into a subfolder of its own folder, and one removal clears both.
  const folder = join(dirname(from.db.file), 'package');
  const path = join(folder, 'a.vnx');
  const order = { ...orderOf(from, { ...all, ...options }), path, password, machineHash: 'm', userId: null };
  const result = await exportPackage(order, { progress: () => {}, fetchFile: () => null });
  const entries = await openExchangePackage(path, password, join(folder, 'open'));
  const read = (name: string) => readFileSync(join(folder, 'open', name), 'utf8');
  const manifest = JSON.parse(read('manifest.json')) as ExchangeManifest;
  // One JSON record stands on each line. The empty piece after a final line break is dropped, and
  // a table without rows gives an empty list instead of a parse error.
  const records = Object.fromEntries(
    manifest.tables.map((table) => [
      table,
      read(`tables/${table}.ndjson`)
        .split('\n')
        .flatMap((line): ExchangeRecord[] => (line ? [JSON.parse(line)] : [])),
    ]),
  );
  // All that is returned was read into memory before this. With the folder gone, a second export
  // of the same practice starts from an empty place.
  rmSync(folder, { recursive: true });
  return { manifest, records, entries: entries.map(({ name }) => name), ...result };
}

/**
 * Counts across all tests of the file, so two patients never share a number by accident, even in
 * different practices.
 */
let lastNumber = 0;
function addPatient({ db }: TestDoctor, values: object = {}) {
  // The first patient gets 1980010100001 and a uuid of sixteen bytes 01. Given values come last in
  // the row and replace the defaults, the matricule too.
  const matricule = 1980010100000 + ++lastNumber;
  const row = { matricule, title: '', name: 'Anna', surname: `Weber ${lastNumber}`, address: '', ...values };
  return insert(db, 'patients', { uuid: Buffer.alloc(16, lastNumber), ...row });
}
/**
 * The identity of a row without a uuid of its own: the install it came from, followed by its id in
 * hexadecimal, so id 26 ends in 1a.
 */
const rid = ({ db }: TestDoctor, table: string, id: number) =>
  `${installIdOfRow(db, table, id)}${id.toString(16)}`;

test('rows travel with what they point to, by their identities', async () => {
  const own = testPractice();
  const { db } = own;
  const patient = addPatient(own);
  // Has to be read before the next addPatient, which moves the counter on.
  const uuid = Buffer.alloc(16, lastNumber).toString('hex');
  const gone = addPatient(own, { deleted_at: '2026-01-01' });
  const type = insert(db, 'consultation_data_types', { name: 'Orthoptie' });
  // Three kinds of key: a type that is there already, one added just now, and 999, which no type
  // has.
  const data = JSON.stringify({ 1: 'Toux', [type]: 'Bilan', 999: 'perdu' });
  const visit = insert(db, 'consultation_data', {
    patient_id: patient,
    data,
    created_at: '2026-07-01 10:00:00',
  });
  insert(db, 'consultation_data', { patient_id: gone, data: '{}' });
  // Broken JSON on purpose: it must neither stop the export nor get lost.
  insert(db, 'consultation_data', { patient_id: patient, data: '{', created_at: '2026-07-02 10:00:00' });

  const text = insert(db, 'texts', { patient_id: patient, text: 'Repos', backend_prescription_id: 5 });
  const list = insert(db, 'medications_list', {
    patient_id: patient,
    meta: JSON.stringify({ remarques: 'ok', attached_text_id: text }),
  });
  const extra = insert(db, 'medications_extra_registry', { name: 'Tisane' });
  const medicine = insert(db, 'medications', { extra_id: extra });
  const how = insert(db, 'medication_instructions_text', { instructions: 'le soir' });
  const line = insert(db, 'medication_instructions', {
    medication_id: medicine,
    instruction_text_id: how,
    num: 2,
  });
  insert(db, 'medication_details', { medication_list_id: list, medication_instruction_id: line });

  const { manifest, records, entries } = await exportAll(own, {
    categories: ['consultations', 'prescriptions'],
  });
  expect(manifest.tables.indexOf('patients')).toBeLessThan(manifest.tables.indexOf('consultation_data'));
  expect(records.patients!.map((record) => record.rid)).toEqual([uuid]);
  // Of three visits two go along. The third belongs to the deleted patient and stays behind with
  // her.
  expect(records.consultation_data).toHaveLength(2);
  // The stamp is in UTC while created_at is local time: two hours ahead of UTC, 10:00:00 becomes
  // 08:00:00. Keys of the JSON become identities of types, and 999 is kept behind a $raw: mark
  // because there is nothing to point to.
  expect(records.consultation_data![0]).toMatchObject({
    rid: rid(own, 'consultation_data', visit),
    stamp: new Date('2026-07-01T10:00:00').toISOString().slice(0, 19).replace('T', ' '),
    refs: { patient_id: uuid },
    jsonRefs: {
      data: {
        [rid(own, 'consultation_data_types', 1)]: 'Toux',
        [rid(own, 'consultation_data_types', type)]: 'Bilan',
        '$raw:999': 'perdu',
      },
    },
  });
  // What can't be parsed travels as the text it was.
  expect(records.consultation_data![1]!.jsonRefs).toEqual({ data: '{' });
  expect(records.consultation_data_types).toContainEqual(
    expect.objectContaining({ number: type, columns: expect.objectContaining({ name: 'Orthoptie' }) }),
  );
  // The id inside the JSON would mean another row elsewhere, so it leaves the column and travels
  // as an identity.
  expect(records.medications_list![0]).toMatchObject({
    columns: { meta: '{"remarques":"ok"}' },
    jsonRefs: { meta: { attached_text_id: rid(own, 'texts', text) } },
  });
  expect(records.texts![0]!.columns).not.toHaveProperty('backend_prescription_id');
  // The line carries its instruction written out, gathered from the medicine, its extra entry and
  // the text, instead of an id.
  expect(records.medication_details![0]!.instruction).toEqual({
    esante_id: null,
    cns_id: null,
    extra_name: 'Tisane',
    instructions: 'le soir',
    num: 2,
  });
  // Names the list whose lines are all in the package.
  expect(manifest.completeChildSets.medication_details).toEqual([rid(own, 'medications_list', list)]);
  // Templates belong to the settings, which weren't chosen.
  expect(entries).not.toContain('templates.ndjson');
});

test('since the last export, only what is new or was changed goes along, and files that stayed behind', async () => {
  const own = testPractice();
  const { db } = own;
  const patient = addPatient(own);
  const addVisit = () => insert(db, 'consultation_data', { patient_id: patient, data: '{"1":"a"}' });
  const [first, second] = [addVisit(), addVisit()];
  const uuid = Buffer.alloc(16, 200);
  insert(db, 'files', { uuid, type: 'pdf', patient_id: patient });
  // The document has to lie where the export looks for it, or it would count as missing.
  const path = storedFilePath(own.doctor, { uuid, type: 'pdf' })!;
  mkdirSync(dirname(path), { recursive: true });
  writeFileSync(path, 'document');

  const since: Partial<ExchangeOptions> = { period: { mode: 'sinceLastExport' } };
  await expect(exportAll(own, since)).rejects.toMatchObject({ code: 'noPreviousExport' });
  // Leaves the document behind but still counts as an export, which sets up the check of files
  // below.
  const complete = await exportAll(own, { includeFiles: false });
  expect(complete.records.consultation_data).toHaveLength(2);
  expect(await own.ask('get-exchange-status')).toMatchObject({
    available: true,
    lastExportAt: complete.exportedAt,
  });

  // It has no time of change.
  db.run`UPDATE consultation_data SET data = '{"1":"b"}' WHERE id = ${second}`;
  const third = addVisit();
  // The first visit is unchanged and stays. The second is found although the update touched no
  // time, so a choice by time alone would miss it.
  const changed = await exportAll(own, since);
  expect(changed.records.consultation_data!.map((record) => record.rid)).toEqual([
    rid(own, 'consultation_data', second),
    rid(own, 'consultation_data', third),
  ]);
  expect(changed.entries).toContain(`files/${uuid.toString('hex')}.pdf`);

  // Nothing changed in between, yet settings still have rows: tables of the kind config are taken
  // whole, whatever the period.
  const rest = await exportAll(own, since);
  expect(rest.preview.categoryCounts.filter(({ rows }) => rows).map(({ category }) => category)).toEqual([
    'settings',
  ]);
  expect(first).toBeGreaterThan(0);
});

test('a period counts by the day of the practice, and refuses what can’t be meant', async () => {
  const own = testPractice();
  const patient = addPatient(own);
  for (const time of [
    '2026-01-31 23:59:59',
    '2026-02-01 00:00:00',
    '2026-02-01 23:59:59',
    '2026-02-02 00:00:00',
  ])
    insert(own.db, 'consultation_data', { patient_id: patient, data: '{}', created_at: time });
  // Both days are included, as the end becomes the midnight after it. From and to 1 February takes
  // the two middle times, an open start adds 31 January, and an open end adds 2 February.
  const count = (from: string | null, to: string | null) =>
    previewExport(
      orderOf(own, {
        period: { mode: 'custom', from, to },
        categories: ['consultations'],
        includeFiles: false,
      }),
    ).counts.consultation_data;
  expect([count('2026-02-01', '2026-02-01'), count(null, '2026-02-01'), count('2026-02-01', null)]).toEqual([
    2, 3, 3,
  ]);
  // No bound at all, an end before its start, and a month 99 that has the right shape but is no
  // date, which leaves both bounds empty.
  for (const [from, to] of [
    [null, null],
    ['2026-02-02', '2026-02-01'],
    ['2026-99-01', null],
  ] as const)
    expect(() => count(from, to)).toThrow('badPeriod');
});

test('a patient’s fixed data are those that the practice sees, under their own identities', async () => {
  const own = testPractice();
  const colleague = addDoctor();
  // Both practices hold this card under different patient uuids, so the two rows can only be
  // matched by what the card says.
  const card = { matricule: 1985061512345, birth_date: '1985-06-15', surname: 'Kieffer', name: 'Paul' };
  const patient = addPatient(own, card);
  const theirs = addPatient(colleague, card);
  const field = insert(colleague.db, 'fixed_data', {
    patient_id: theirs,
    fixed_data_type_id: 3,
    text: 'Pénicilline',
  });
  insert(colleague.db, 'fixed_data_history', {
    fixed_data_id: field,
    text: 'Aucune',
    changed_at: '2026-01-01',
  });

  const { records } = await exportAll(own, { categories: ['fixedData'] });
  // The row keeps the identity of the colleague's install, while its type is named by the
  // exporting practice's own.
  expect(records.fixed_data).toMatchObject([
    {
      rid: rid(colleague, 'fixed_data', field),
      columns: { text: 'Pénicilline' },
      refs: { fixed_data_type_id: rid(own, 'fixed_data_types', 3) },
    },
  ]);
  expect(records.fixed_data_history).toMatchObject([
    { refs: { fixed_data_id: rid(colleague, 'fixed_data', field) }, columns: { text: 'Aucune' } },
  ]);
  // The colleague's data went into the package without being copied into this database.
  expect(own.db.value`SELECT count(*) FROM fixed_data WHERE patient_id = ${patient}`).toBe(0);
});

test('documents that a restore has yet to bring back are fetched first', async () => {
  const own = testPractice();
  const patient = addPatient(own);
  const [there, gone] = [Buffer.alloc(16, 1), Buffer.alloc(16, 2)].map((uuid) => {
    insert(own.db, 'files', { uuid, type: 'pdf', patient_id: patient });
    return uuid.toString('hex');
  });
  const path = join(own.folder, 'a.vnx');
  writeFileSync(join(own.folder, 'fetched'), 'document');
  // One document is fetched, with the 8 bytes of its text, and the other fetch is rejected. That
  // counts as one missing file and doesn't fail the export.
  const result = await exportPackage(
    { ...orderOf(own, all), isRestoring: true, path, password, machineHash: 'm', userId: null },
    {
      progress: () => {},
      fetchFile: async ({ uuid }) =>
        uuid === there ? join(own.folder, 'fetched') : Promise.reject(new Error('no')),
    },
  );
  expect(result.preview).toMatchObject({ filesCount: 1, filesBytes: 8, filesMissing: 1, filesRestoring: 0 });
  const names = (await openExchangePackage(path, password, join(own.folder, 'open'))).map(({ name }) => name);
  expect([names.includes(`files/${there}.pdf`), names.includes(`files/${gone}.pdf`)]).toEqual([true, false]);
});

test('an export that fails leaves no file', async () => {
  const own = testPractice();
  const path = join(own.folder, 'full', 'a.vnx');
  mkdirSync(dirname(path));
  // A folder stands where the package should go, so the finished file can't be moved there.
  mkdirSync(path);
  const order = { ...orderOf(own, all), path, password, machineHash: 'm', userId: null };
  await expect(exportPackage(order, { progress: () => {}, fetchFile: () => null })).rejects.toThrow();
  // The part file written beside it is gone as well, and the failed export isn't logged.
  expect(readdirSync(dirname(path))).toEqual(['a.vnx']);
  expect(own.db.value`SELECT count(*) FROM exchange_log`).toBe(0);
});
