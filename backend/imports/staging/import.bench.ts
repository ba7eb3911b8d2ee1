import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { Database } from '../../core/database.ts';
import { writeStagedTable } from './staging-file.ts';

const ROWS = 3_000_000;
const columns = ['patient', 'day', 'analysis', 'value', 'unit', 'normal', 'remark'];
const rowAt = (index: number) => [
  String(index % 20_000),
  '2019-04-03',
  'Hémoglobine',
  String(index % 180),
  'g/dl',
  '12-16',
  null,
];

/** Times how lab values get into the staging file, against the bare inserts of the same rows. */
export async function bench() {
  const folder = mkdtempSync(join(tmpdir(), 'import-bench-'));
  const open = (name: string) => {
    const db = new Database(join(folder, name), { create: true, unsafe: true });
    db.script('PRAGMA journal_mode = OFF; PRAGMA synchronous = OFF');
    return db;
  };
  const staged = open('staged.db');
  // `writeStagedTable` enters the table in this list but doesn't create the list, so without it
  // the insert would fail.
  staged.script('CREATE TABLE staged_tables (name TEXT PRIMARY KEY, columns TEXT, rows INTEGER)');
  async function* rows() {
    for (let index = 0; index < ROWS; index++) yield rowAt(index);
  }
  const value = await timed(() => writeStagedTable(staged, { name: 'lab', columns, rows: rows() }));
  staged.close();

  const bare = open('bare.db');
  bare.script(`CREATE TABLE lab (row_number INTEGER PRIMARY KEY, ${columns.join()})`);
  const insert = bare.connection.prepare(`INSERT INTO lab (${columns.join()}) VALUES (?, ?, ?, ?, ?, ?, ?)`);
  const against = await timed(() => {
    // One transaction around all rows, as in `writeStagedTable`. Otherwise each insert would be
    // committed alone, and staging would look better than it is.
    bare.script('BEGIN');
    for (let index = 0; index < ROWS; index++) insert.run(...rowAt(index));
    bare.script('COMMIT');
  });
  bare.close();
  rmSync(folder, { recursive: true });
  return [{ name: 'import-staging', value, unit: 's', against, ratio: value / against }];
}

async function timed(run: () => unknown): Promise<number> {
  const start = performance.now();
  await run();
  return (performance.now() - start) / 1000;
}
