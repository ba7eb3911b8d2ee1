import { expect, test } from 'vitest';
import { valuesOf } from '#shared/extension-point.ts';
import type { Feature } from '../core/feature.ts';
import { testDatabase } from '../db/testing.ts';
import { features } from '../features.ts';
import { patientTables } from '../patients/patients.ts';

const manifests: readonly Feature[] = features;
const operations = manifests.flatMap(({ operations = {} }) => Object.entries(operations));

test.each([
  ['operation name', operations.map(([name]) => name)],
  // Two routes that differ only in the names of their parameters are the same route.
  ['route', operations.flatMap(([, { route }]) => (route === 'local' ? [] : route.replace(/:\w+/g, ':')))],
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
