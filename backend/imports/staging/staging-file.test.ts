/*
 * Writes small made-up exports into real staging files, opens these again and checks what they
 * hold. The first test is about awkward names and cells, the second about tables that are damaged
 * or incomplete. Both pass their tables through `sourceOf`, a source that has little else to
 * offer.
 */
import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { expect, onTestFinished, test } from 'vitest';
import { Database } from '../../core/database.ts';
import { refuse } from '../../core/refusal.ts';
import type { ImportSource, SourceTable } from '../source.ts';
import { writeStagingFile } from './staging-file.ts';

async function* rowsOf(...rows: (string | number | Uint8Array | null)[][]) {
  yield* rows;
}

const openFolder = () => {
  const folder = mkdtempSync(join(tmpdir(), 'vuzo-staging-'));
  onTestFinished(() => rmSync(folder, { recursive: true }));
  return folder;
};
/**
 * `writeStagingFile` calls `owners`, `namedFiles` and `problems` unconditionally, so they must be
 * there. `people` is absent: as no files are named, nothing may ask for it.
 */
const sourceOf = (tables: readonly SourceTable[]) =>
  ({
    key: 'test',
    owners: () => [],
    namedFiles: () => [],
    problems: () => [],
    async *tables() {
      yield* tables;
    },
  }) as unknown as ImportSource;

test('every table comes in as it is, whatever it and its columns are called', async () => {
  const folder = openFolder();
  // `Patient` and `NOM` clash with earlier names because SQLite ignores case. `staged_tables` and
  // `row_number` clash with what the staging file itself uses.
  const tables: SourceTable[] = [
    { name: 'patient', columns: ['id', 'Nom', 'NOM'], rows: rowsOf(['1', 'a\0b', ''], ['2', 'cut']) },
    { name: 'Patient', columns: ['x"; DROP TABLE patient; --'], rows: rowsOf([new Uint8Array([0, 1])]) },
    { name: 'staged_tables', columns: ['row_number'], rows: rowsOf([7]) },
  ];
  const file = join(folder, 'staged.db');
  await writeStagingFile(file, sourceOf(tables), { path: folder, form: 'csv', missing: [] });

  const db = new Database(file, { readonly: true });
  onTestFinished(() => db.close());
  // The NUL character is gone from the first name. The row with only two cells ends in null, while
  // an empty text stays a text.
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

test('an export is read without a damaged table that it can do without, and with the other problems it is listed', async () => {
  const folder = openFolder();
  // One row gets in before the damage, so the table already exists and has to be dropped again.
  async function* cutOff() {
    yield ['1'];
    refuse('import_damaged', { file: 'notes.dbf' });
  }
  const read = (isOptional: boolean) => {
    const file = join(folder, `${isOptional}.db`);
    const tables: SourceTable[] = [
      { name: 'notes', columns: ['id'], rows: cutOff(), isOptional },
      {
        name: 'memos',
        columns: ['text'],
        rows: rowsOf([null]),
        lostCells: new Map([['text', 1]]),
        strayQuotes: [12],
      },
    ];
    return writeStagingFile(file, sourceOf(tables), { path: folder, form: 'dbf', missing: [] }).then(
      () => file,
    );
  };
  // In a table that isn't optional, the same damage ends the whole import.
  await expect(read(false)).rejects.toMatchObject({ code: 'import_damaged' });
  const db = new Database(await read(true), { readonly: true });
  onTestFinished(() => db.close());
  expect(db.all`SELECT name FROM staged_tables`).toEqual([{ name: 'memos' }]);
  // `notes` counts 0 rows although one was read, since nothing of it is kept. `memos` stays, and
  // its lost cell and its stray quote are listed separately.
  expect(JSON.parse(db.value<string>`SELECT problems FROM staged_export`!)).toEqual([
    { kind: 'unreadable-file', table: 'notes', rows: 0 },
    { kind: 'unreadable-file', table: 'memos', column: 'text', rows: 1 },
    { kind: 'stray-quote', table: 'memos', rows: 1, lines: [12] },
  ]);
});
