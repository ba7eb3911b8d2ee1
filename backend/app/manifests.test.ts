import { readdirSync, readFileSync } from 'node:fs';
import { expect, test } from 'vitest';
import { z } from 'zod';
import { valuesOf } from '#shared/extension-point.ts';
import type { Feature } from '../core/feature.ts';
import { isLocal } from '../core/operation.ts';
import { listCountingTables } from '../db/numbers.ts';
import { testDatabase } from '../db/testing.ts';
import { declaredInManifests, testCatalog } from '../exchange/testing.ts';
import { features } from '../features.ts';
import { patientTables } from '../patients/patients.ts';

const manifests: readonly Feature[] = features;
const operations = manifests.flatMap(({ operations = {} }) => Object.entries(operations));

test.each([
  ['operation name', operations.map(([name]) => name)],
  // Two routes that differ only in the names of their parameters are the same route.
  ['route', operations.flatMap(([, { route }]) => (isLocal(route) ? [] : route.replace(/:\w+/g, ':')))],
  ['kind of change', manifests.flatMap(({ changes = [] }) => changes)],
  ['outbox task', manifests.flatMap(({ outbox = [] }) => outbox.map(({ kind }) => kind))],
  ['job', manifests.flatMap(({ jobs = [] }) => jobs.map(({ name }) => name))],
])('no %s is declared twice', (_, names) => {
  expect(names.filter((name, index) => names.indexOf(name) !== index)).toEqual([]);
});

test('every table with a patient_id is declared by exactly one manifest', () => {
  const inSchema = testDatabase().all<{ name: string }>`
    SELECT tables.name FROM sqlite_schema AS tables JOIN pragma_table_info(tables.name) AS columns
    WHERE tables.type = 'table' AND columns.name = 'patient_id'`;
  const declared = valuesOf(
    patientTables,
    manifests.flatMap(({ extensions = [] }) => extensions),
  );
  expect(declared.map(({ table }) => table).sort()).toEqual(inSchema.map(({ name }) => name).sort());
});

test('every table is declared for the file that a colleague gets, and an exchanged one gives no id twice', () => {
  const db = testDatabase();
  const schema = db.all<{ name: string; sql: string }>`
    SELECT name, sql FROM sqlite_schema WHERE type = 'table' AND name NOT LIKE 'sqlite_%'`;
  expect(declaredInManifests.map(({ table }) => table).sort()).toEqual(schema.map(({ name }) => name).sort());
  const givesIdsAgain = testCatalog(db)
    .filter(({ uuidColumn, keepsRows }) => !uuidColumn && !keepsRows)
    .filter(({ name }) => !schema.find((table) => table.name === name)!.sql.includes('AUTOINCREMENT'));
  expect(givesIdsAgain.map(({ name }) => name)).toEqual([]);
});

/** Where the ids of a table come from that has no AUTOINCREMENT, or why nobody outside the database holds them. */
const otherIds = {
  'the clock': [
    ...['calendar_appointments', 'calendar_note_types', 'calendar_persons', 'calendar_reasons'],
    ...[
      'calendar_person_working_hours',
      'calendar_person_working_hours_exceptions',
      'calendar_temp_patients',
    ],
  ],
  '`nextNumber`': ['cns_releves', 'invoices_preview'],
  'the row that was copied': ['calendar_copy_appointments', 'deleted_patients'],
  'a list of the authorities': [
    ...['cns_codes_official', 'medications_cns_registry'],
    ...['medications_esante_registry', 'medications_vmp_registry'],
  ],
  'the schema steps': ['dpa', 'migrations', 'user_agreement'],
  'there is one row': ['exchange_install', 'healthnet_connections', 'tasks_state'],
  'only other rows name them': [
    ...[
      'bank_invoices',
      'draft_marks',
      'esante_uploads',
      'medications',
      'settings_interface_payment_methods',
    ],
    ...[
      'import_identities',
      'import_journal_tables',
      'import_people',
      'import_runs',
      'task_ai_runs',
      'task_ai_steps',
    ],
  ],
};

test('a table gives no id twice, also once its last row is gone', () => {
  const db = testDatabase();
  const withId = db.all<{ name: string }>`
    SELECT tables.name FROM sqlite_schema AS tables JOIN pragma_table_info(tables.name) AS columns
    WHERE tables.type = 'table' AND columns.name = 'id'`.map(({ name }) => name);
  const counting = listCountingTables(db);
  expect(withId.filter((name) => !counting.includes(name)).sort()).toEqual(
    Object.values(otherIds).flat().sort(),
  );
});

/** The places of the fields that are named like a path, such as "rows.*.path". */
function pathFields(schema: z.core.JSONSchema.BaseSchema, at: string[] = []): string[] {
  const { properties = {}, items, anyOf = [] } = schema;
  const isNamedSo = /^path$|folder$/i.test(at.at(-1) ?? '') && schema.type === 'string';
  return [
    ...(isNamedSo ? [at.join('.')] : []),
    ...Object.entries(properties).flatMap(([name, field]) => pathFields(Object(field), [...at, name])),
    ...(items ? pathFields(Object(items), [...at, '*']) : []),
    ...anyOf.flatMap((choice) => pathFields(Object(choice), at)),
  ];
}

// Otherwise the practice's server as a service gets drive letters that only the signed-in person has.
test('an operation of the computer declares the paths in its input', () => {
  const undeclared = operations.flatMap(([name, { route, input, paths = [] }]) => {
    if (route !== 'computer') return [];
    const fields = pathFields(z.toJSONSchema(input, { io: 'input', unrepresentable: 'any' }));
    const declared = paths.map((place) => place.join('.'));
    return fields.filter((field) => !declared.includes(field)).map((field) => `${name}: ${field}`);
  });
  expect(undeclared).toEqual([]);
});

/** What no screen asks, and why it stays. */
const unaskedOnPurpose = {
  'get-duty': 'an installation may come in duty mode, which no screen turns on',
  'set-is-duty': 'the same',
  'set-is-on-duty-now': 'the same',
  'get-handle-stats': 'for support',
  'get-machine-information': 'for support',
  'get-computers-work': 'get-work, at a client of the service',
  'cancel-computers-work': 'cancel-work, at a client of the service',
  'open-bytes-with-system': 'previews offer to save what they hold',
};

test('a screen or the back end asks every local operation', () => {
  const [screens, backEnd] = ['screens', 'backend'].map((folder) =>
    readdirSync(folder, { recursive: true, encoding: 'utf8' })
      .filter((file) => /(?<!\.(test|fixture))\.tsx?$/.test(file))
      .map((file) => readFileSync(`${folder}/${file}`, 'utf8'))
      .join(),
  );
  const unasked = operations
    .filter(([name, { route }]) => isLocal(route) && !screens!.includes(`'${name}'`))
    .filter(([name]) => !backEnd!.includes(`perations['${name}']`));
  expect(unasked.map(([name]) => name).sort()).toEqual(Object.keys(unaskedOnPurpose).sort());
});

/** Edits that replace what is stored, by the reason why nobody loses anything. */
const replacesOnPurpose = {
  'a value that its caller names, or a choice': [
    'change-estimation-created-at',
    'change-invoice-created-at',
    'change-invoice-paid-by-cns-at',
    'change-invoice-paid-by-patient-at',
    'change-invoice-paid-by-patient-at-2',
    'change-pid-invoice-paid-by-patient-at',
    'change-releve-dates',
    'bulk-change-invoices-paid-by-cns-at',
    'mark-invoice-as-paid-by-patient',
    'move-appointment',
    'set-chat-reaction',
    'set-default-instruction',
    'set-patient-email',
    'set-patient-phone',
    'set-payment-methods-interface-settings',
    'update-certificate-travail-identifiant-externe',
    'update-estimation-documents',
    'update-file-label',
    'update-hours-exception',
    'update-note-type',
    'update-payer',
    'update-practice-specialities',
    'update-working-hours',
  ],
  'a password': ['update-user-password', 'update-imap-email-account', 'reauthorize-email-account'],
  'it adds a row, and keeps the earlier ones': [
    'convert-invoice-to-pid',
    'insert-consultation-data',
    'save-template',
  ],
  'it compares by itself': [
    'batch-update-auto-savings',
    'save-fixed-data-by-matricule',
    'save-fixed-data-by-patient-id',
    'update-patient-from-app',
  ],
  'what is left out stays, and screens send only what changed': ['update-estimation-accident'],
  'only its author writes it': ['edit-chat-message', 'edit-chat-broadcast'],
  'only other programs call it': ['update-temp-patient'],
  'its editor follows the stored one while it is open': ['update-appointment'],
};

/** Whether a field can hold what somebody has typed at length, or several values. */
function holdsTyping({
  type,
  format,
  enum: choices,
  maxLength = Infinity,
  anyOf = [],
}: z.core.JSONSchema.BaseSchema): boolean {
  if (type === 'object' || type === 'array') return true;
  const isText = type === 'string' && !format && !choices;
  return (isText && maxLength > 1000) || anyOf.map(Object).some(holdsTyping);
}

// Otherwise a form that was opened before a colleague saved writes the old values back.
test('an edit of a stored record tells what it started from', () => {
  const replacing = operations.flatMap(([name, { route, input, stored }]) => {
    const [method = '', path = ''] = route.split(' ');
    const named = [...path.matchAll(/:(\w+)/g)].map(([, field]) => field);
    if (!/^(PUT|PATCH)$/.test(method) || !named.length) return [];
    const { properties = {} } = z.toJSONSchema(input, { io: 'input', unrepresentable: 'any' });
    const fields = Object.entries(properties).filter(([field]) => !named.includes(field));
    const isGuarded = stored || 'base' in properties || 'before' in properties;
    const isRecord = fields.length > 1 || fields.some(([, field]) => holdsTyping(Object(field)));
    return isRecord && !isGuarded ? [name] : [];
  });
  expect(replacing.sort()).toEqual(Object.values(replacesOnPurpose).flat().sort());
});
