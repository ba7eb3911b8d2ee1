import { expect, test } from 'vitest';
import { type Database, insert, listTableColumns, sql } from '../core/database.ts';
import { runMigrations } from './migrations.ts';
import { databaseAt, testDatabase, testMigrationContext } from './testing.ts';

test('schema.sql is the schema of a new database (renew it with "npx vitest run backend/db/schema -u")', async () => {
  await expect(schemaOf(testDatabase())).toMatchFileSnapshot('./schema.sql');
});

test.each([0, 12, 34, 45, 91, 130, 155])(
  'a database at step %i ends with the same schema and every row',
  (step) => {
    const db = databaseAt(step);
    const filled = fillEveryTable(db);
    runMigrations(db, testMigrationContext);

    expect(schemaOf(db)).toBe(schemaOf(testDatabase()));
    for (const [before, row] of filled) {
      const table = newNames[before] ?? before;
      const columns = listTableColumns(db, table);
      const kept = Object.entries(row).filter(([column]) => columns.includes(column));
      expect(db.all`SELECT * FROM ${sql.named(table)}`, table).toContainEqual(
        expect.objectContaining(Object.fromEntries(kept)),
      );
    }
  },
);

type Row = Record<string, unknown>;
const newNames: Record<string, string> = {
  certificates: 'certificates_scolare',
  cns_invoices: 'cns_releves',
  compression_stocking: 'ordonnance_compression_stocking',
  kinesitherapie: 'ordonnance_kinesitherapie',
};

/** Adds one row to each table, all for the same patient. */
function fillEveryTable(db: Database): [table: string, row: Row][] {
  const tables = db.all<{ name: string }>`
    SELECT name FROM sqlite_schema
    WHERE type = 'table' AND name NOT IN ('migrations', 'sqlite_sequence', 'exchange_install')`;
  return db.transaction(() => {
    db.script('PRAGMA defer_foreign_keys = ON');
    return tables.map(({ name }) => {
      const columns = db.all<{
        name: string;
        type: string;
      }>`SELECT name, type FROM pragma_table_info(${name})`;
      const row = Object.fromEntries(
        columns.map((column) => {
          const value = column.type === 'INTEGER' ? 1000 : `${name}.${column.name}`;
          return [column.name, { [column.name]: value, ...needed[name] }[column.name]];
        }),
      );
      insert(db, name, row);
      return [name, row];
    });
  });
}

/** Values without which a table refuses the row, or a step means to change it. */
const needed: Record<string, Record<string, string | number | null>> = {
  auto_savings: { fixed_data_type_id: null },
  deleted_patients: { phone: '621123456', phone_clean: '621123456' },
  patients: { phone: '621123456', phone_clean: '621123456' },
  users: {
    denied_permissions:
      '["chat.access","data.exchange","email.access","tasks.boards","tasks.ai_instructions","tasks.new_results"]',
  },
  patient_relations: { related_patient_id: 1001, related_contact_id: null },
};

/** The schema as people read it: tables by name, a line for each column, indexes and triggers below their table. */
function schemaOf(db: Database): string {
  const objects = db.all<{ sql: string }>`
    SELECT sql FROM sqlite_schema WHERE sql IS NOT NULL AND name <> 'sqlite_sequence'
    ORDER BY tbl_name, type = 'table' DESC, name`;
  return objects
    .map((object) => `${readable(object.sql)};\n`)
    .join('')
    .replaceAll('\nCREATE TABLE', '\n\nCREATE TABLE');
}

function readable(definition: string): string {
  const text = definition
    .replace(/\s+/g, ' ')
    .replace(/ (?=[,)])/g, '')
    .replace(/^CREATE TABLE "(\w+)"/, 'CREATE TABLE $1');
  if (!text.startsWith('CREATE TABLE')) return text;
  let depth = 0;
  return text.replace(/'[^']*'|[(),] ?/g, (found) => {
    const sign = found.trim();
    if (sign === '(') return depth++ === 0 ? '(\n  ' : found;
    if (sign === ')') return --depth === 0 ? '\n)' : found;
    return sign === ',' && depth === 1 ? ',\n  ' : found;
  });
}
