/*
 * Fills a test database from a sample dump. The dump's own COPY headings supply the names and
 * columns of the tables, which are created before psql loads the file.
 */
import { readFileSync } from 'node:fs';
import { join } from 'node:path';
import type { startPostgres } from '#stand-ins/postgres.ts';
import { writeGecamedSample } from '../sample/gecamed.ts';
import type { SamplePerson } from '../sample/practice.ts';

/**
 * The first pattern that matches decides, so `birth_date` must stand before `_date$`, which would
 * make it a timestamp. Other columns become text.
 */
const types: readonly [RegExp, string][] = [
  [/^id$|_id$/, 'integer'],
  [/^birth_date$/, 'date'],
  [/_date$|^created$|^downloaded$/, 'timestamp'],
  [/^amount$/, 'numeric(8,3)'],
  [/^deleted$/, 'boolean'],
];

/** Writes a sample export into the folder, and its rows into tables of the server. */
export async function fillGecamedDatabase(
  { query, run }: Awaited<ReturnType<typeof startPostgres>>,
  folder: string,
  people: readonly SamplePerson[],
): Promise<void> {
  const doctors = [{ firstName: 'Anne', lastName: 'Thill', providerCode: '90000136' }];
  writeGecamedSample(folder, 'dump', { doctors, people });
  const rows = join(folder, 'gecamed.pgdump');
  const typed = (column: string) =>
    `${column} ${types.find(([pattern]) => pattern.test(column))?.[1] ?? 'text'}`;
  // A heading `COPY gecamed.patient (id, birth_date) FROM` gives `CREATE TABLE gecamed.patient (id
  // integer,birth_date date)`.
  const tables = Array.from(
    readFileSync(rows, 'utf8').matchAll(/^COPY (\S+) \((.+)\) FROM/gm),
    ([, name, columns]) => `CREATE TABLE ${name} (${columns!.split(', ').map(typed).join()})`,
  );
  await query(['CREATE SCHEMA gecamed', ...tables].join(';'));
  // Without ON_ERROR_STOP psql would go on after a failed statement and leave the tables partly
  // filled.
  await run('psql', '-d', 'geca', '-q', '-v', 'ON_ERROR_STOP=1', '-f', rows);
}
