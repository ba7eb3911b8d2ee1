import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { Database } from '../../core/database.ts';
import { writeDbf } from '../sample/write-dbf.ts';
import { writeParadoxTables } from '../sample/write-paradox.ts';
import { writeTables } from '../sample/write-tables.ts';
import { writeStagedTable } from '../staging/staging-file.ts';
import { readCsv } from './csv.ts';
import { asSourceTable, openRecordTable } from './record-table.ts';

const ROWS = 300_000;
const rowAt = (index: number) => ({
  CLT_NO: index + 1,
  NOM: 'Müller-Schmit',
  PRENOM: 'Anne-Marie',
  MATRICULE: String(1_950_010_100_000 + index),
  BORN: '1950-01-01',
  RUE: 'rue de la Gare',
  LIEU: 'Esch-sur-Alzette',
  AMOUNT: index / 100,
});

/** Times how a dBase, a Paradox and a text table get into the staging file, against the bare inserts of the same cells. */
export async function bench() {
  const folder = mkdtempSync(join(tmpdir(), 'import-bench-'));
  const all = Array.from({ length: ROWS }, (_, index) => rowAt(index));
  await writeDbf(join(folder, 'clients.dbf'), all);
  writeParadoxTables(folder, { clients: all });
  writeTables(folder, 'csv', { clients: all });
  const columns = Object.keys(rowAt(0));
  const results = [];
  for (const [name, file] of [
    ['dbase', 'clients.dbf'],
    ['paradox', 'clients.DB'],
    ['csv', 'clients.csv'],
  ] as const) {
    const staged = openStaging(join(folder, `${file}.staged`));
    staged.script('CREATE TABLE staged_tables (name TEXT PRIMARY KEY, columns TEXT, rows INTEGER)');
    const value = await timed(async () => {
      const path = join(folder, file);
      const table =
        name === 'csv' ? await readCsv(path, 'clients') : asSourceTable(await openRecordTable(path));
      await writeStagedTable(staged, table);
    });
    const cells = staged.all<Record<string, string>>`SELECT * FROM clients`.map((row) =>
      columns.map((name) => row[name]!),
    );
    staged.close();

    const bare = openStaging(join(folder, `${file}.bare`));
    bare.script(`CREATE TABLE clients (row_number INTEGER PRIMARY KEY, ${columns.join()})`);
    const insert = bare.connection.prepare(
      `INSERT INTO clients (${columns.join()}) VALUES (${columns.map(() => '?').join()})`,
    );
    const against = await timed(() => {
      bare.script('BEGIN');
      for (const row of cells) insert.run(...row);
      bare.script('COMMIT');
    });
    bare.close();
    results.push({
      name: `import-${name}`,
      value,
      unit: 's',
      against,
      ratio: value / against,
    });
  }
  rmSync(folder, { recursive: true });
  return results;
}

function openStaging(file: string): Database {
  const db = new Database(file, { create: true, unsafe: true });
  db.script('PRAGMA journal_mode = OFF; PRAGMA synchronous = OFF');
  return db;
}

async function timed(run: () => unknown): Promise<number> {
  const start = performance.now();
  await run();
  return (performance.now() - start) / 1000;
}
