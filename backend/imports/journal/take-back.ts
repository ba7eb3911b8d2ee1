import { afterCommit } from '../../core/after-commit.ts';
import { type DoctorData, sql } from '../../core/database.ts';
import { deleteStoredFiles, type StoredFileRef } from '../../files/files.ts';
import { changesOf, type RowChange } from './changes.ts';
import { findStaying } from './staying.ts';
import { keyIs } from './tables.ts';

/** So many rows are taken back before other calls get their turn. */
const PIECE = 300;

export interface StayingRow {
  table: string;
  /** When the visit, document or the like took place, in local time. */
  date: string | null;
  because: 'changed' | 'in-use';
}

/**
 * Takes back what a run has written for a person, except for what somebody has changed since or refers to. Returns that.
 * Cut off in the middle, it can be repeated.
 */
export function* takeBack(here: DoctorData, personId: number): Generator<undefined, StayingRow[]> {
  const { db } = here;
  const changes = changesOf(db, sql`person_id = ${personId}`).filter(
    ({ table }) => !sharedLists.has(table.name),
  );
  const staying = findStaying(db, changes);
  const free = changes.filter((change) => !staying.has(change)).reverse();
  yield;
  for (let first = 0; first < free.length; first += PIECE) {
    db.transaction(() => {
      // Rows that name each other can only go together.
      db.script('PRAGMA defer_foreign_keys = ON');
      for (const change of free.slice(first, first + PIECE)) revert(here, change);
    });
    yield;
  }
  db.run`DELETE FROM import_journal WHERE person_id = ${personId}`;
  return [...staying].flatMap(([{ table, key }, because]) => {
    // What only belongs to a visit or document isn't named beside it.
    if (table.name !== 'patients' && !table.columns.includes('patient_id')) return [];
    const date = table.columns.includes('created_at')
      ? (db.value<string>`SELECT created_at FROM ${sql.named(table.name)} WHERE id = ${key}` ?? null)
      : null;
    return { table: table.name, date, because };
  });
}

/** Their entries serve everybody, and may be in use already. */
const sharedLists = new Set([
  'medications',
  'medications_extra_registry',
  'medication_instructions',
  'medication_instructions_text',
  'custom_invoice_recipients',
  'payer_organizations',
  'file_labels',
]);

function revert({ doctor, db }: DoctorData, { table, key, before, columnsBefore }: RowChange): void {
  const name = sql.named(table.name).text;
  const where = keyIs(table, key);
  const columns = columnsBefore.map((column) => sql.named(column).text).join();
  if (before !== null) {
    const isThere = db.connection.prepare(`SELECT 1 FROM ${name} WHERE ${where}`).get();
    if (isThere) db.script(`UPDATE ${name} SET (${columns}) = (${before}) WHERE ${where}`);
    else db.script(`INSERT OR IGNORE INTO ${name} (${columns}) VALUES (${before})`);
    return;
  }
  if (table.name === 'files') {
    const file = db.get<StoredFileRef>`SELECT uuid, type FROM files WHERE id = ${key}`;
    if (file) afterCommit(() => deleteStoredFiles(doctor, [file]));
  }
  db.script(`DELETE FROM ${name} WHERE ${where}`);
}
