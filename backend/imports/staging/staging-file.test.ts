import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { expect, onTestFinished, test } from 'vitest';
import { Database } from '../../core/database.ts';
import type { ImportSource, SourceTable } from '../source.ts';
import { writeStagingFile } from './staging-file.ts';

async function* rowsOf(...rows: (string | number | Uint8Array | null)[][]) {
  yield* rows;
}

test('every table comes in as it is, whatever it and its columns are called', async () => {
  const folder = mkdtempSync(join(tmpdir(), 'vuzo-staging-'));
  onTestFinished(() => rmSync(folder, { recursive: true }));
  const tables: SourceTable[] = [
    { name: 'patient', columns: ['id', 'Nom', 'NOM'], rows: rowsOf(['1', 'a\0b', ''], ['2', 'cut']) },
    { name: 'Patient', columns: ['x"; DROP TABLE patient; --'], rows: rowsOf([new Uint8Array([0, 1])]) },
    { name: 'staged_tables', columns: ['row_number'], rows: rowsOf([7]) },
  ];
  const source = {
    key: 'test',
    owners: () => [],
    problems: () => [],
    async *tables() {
      yield* tables;
    },
  } as unknown as ImportSource;
  const file = join(folder, 'staged.db');
  await writeStagingFile(file, source, { path: folder, form: 'csv', missing: [] });

  const db = new Database(file, { readonly: true });
  onTestFinished(() => db.close());
  expect(db.all`SELECT * FROM patient`).toEqual([
    { row_number: 1, id: '1', Nom: 'ab', NOM_2: '' },
    { row_number: 2, id: '2', Nom: 'cut', NOM_2: null },
  ]);
  expect(db.all`SELECT name, rows FROM staged_tables ORDER BY rowid`).toEqual([
    { name: 'patient', rows: 2 },
    { name: 'Patient_2', rows: 1 },
    { name: 'export_staged_tables', rows: 1 },
  ]);
  expect(db.all`SELECT * FROM Patient_2`).toEqual([
    { row_number: 1, 'x"; DROP TABLE patient; --': Buffer.from([0, 1]) },
  ]);
});
