import { afterCommit } from '../../core/data/after-commit.ts';
import { type Database, type DoctorData, sql } from '../../core/database.ts';
import { deleteStoredFiles, type StoredFileRef } from '../../files/files.ts';
import { changesOf, type RowChange, readChanges } from './changes.ts';
import { findChanged, findStaying, type Staying, searchStaying } from './staying.ts';
import { keyIs } from './tables.ts';

/** So many rows are taken back before other calls get their turn. */
const PIECE = 150;

export interface StayingRow {
  table: string;
  /** When the visit, document or the like took place, in local time. */
  date: string | null;
  because: 'changed' | 'in-use';
}

/**
 * Takes back what a run has written for a person, except for what somebody has changed since or refers to. `end` gets that,
 * in the last transaction. Cut off in the middle, it can be repeated. With a period, only its records go.
 */
export function* takeBack(
  here: DoctorData,
  personId: number,
  end: (staying: StayingRow[]) => void,
  period?: Period,
): Generator<undefined, void> {
  const { db } = here;
  const all = yield* readChanges(db, sql`person_id = ${personId}`);
  const own = all.filter(({ table, before }) => before !== null || !isShared(table.name));
  const changes = period ? recordsOfPeriod(db, own, period) : own;
  const staying = yield* searchStaying(db, changes);
  keepReferences(changes, staying);
  const free = changes.filter((change) => !staying.has(change)).reverse();
  for (let first = 0, isLast = false; !isLast; first += PIECE) {
    isLast = first + PIECE >= free.length;
    db.transaction(() => {
      revertPiece(here, free.slice(first, first + PIECE), staying);
      if (!isLast) return;
      if (!period) {
        handOver(db, personId, staying);
        db.run`DELETE FROM import_journal WHERE person_id = ${personId}`;
      }
      end(shownRows(db, staying));
    });
    yield;
  }
}

/** Days as YYYY-MM-DD, both included. */
export interface Period {
  from: string;
  until: string;
}

/** The rows of the records whose visit, document or invoice is dated in the period, with their references. */
function recordsOfPeriod(db: Database, changes: readonly RowChange[], { from, until }: Period): RowChange[] {
  const byEntry = new Map(changes.map((change) => [change.entry, change]));
  return changes.flatMap((reference) => {
    const [first, last] = entriesOf(reference) ?? [1, 0];
    const rows = Array.from(
      { length: last - first + 1 },
      (_, index) => byEntry.get(first + index) ?? [],
    ).flat();
    const day = rows
      .map((row) => dateOf(db, row))
      .find((date) => date !== null)
      ?.slice(0, 10);
    return day && day >= from && day <= until ? [...rows, reference] : [];
  });
}

/** The entries of the journal that a record has left, for the change that noted its reference. */
function entriesOf({ table, after }: RowChange): [first: number, last: number] | undefined {
  const [, first, last] = (table.name === 'import_references' && /,(\d+),(\d+)$/.exec(after ?? '')) || [];
  return first ? [Number(first), Number(last)] : undefined;
}

const dateOf = (db: Database, { table, key }: RowChange): string | null =>
  table.columns.includes('created_at') && table.columns.includes('patient_id')
    ? (db.value<string>`SELECT created_at FROM ${sql.named(table.name)} WHERE id = ${key}` ?? null)
    : null;

function revertPiece(here: DoctorData, piece: readonly RowChange[], staying: Staying): void {
  const { db } = here;
  // Rows that name each other can only go together.
  db.script('PRAGMA defer_foreign_keys = ON');
  // Others have worked on since the search.
  for (const change of findChanged(db, piece)) staying.set(change, 'changed');
  for (const change of piece) {
    if (change.table.name === 'patients' && findStaying(db, [change]).size) staying.set(change, 'in-use');
    if (staying.has(change)) continue;
    deleteBytes(here, change);
    revert(here, change);
  }
}

/** What only belongs to a visit or document isn't named beside it. */
const shownRows = (db: Database, staying: Staying): StayingRow[] =>
  [...staying].flatMap(([change, because]) => {
    const { table } = change;
    const isOwn = table.columns.includes('patient_id') && !table.name.startsWith('import_');
    if (table.name !== 'patients' && !isOwn) return [];
    return { table: table.name, date: dateOf(db, change), because };
  });

/** What an import adds to them serves everybody, and may be in use already. */
const sharedLists = new Set([
  'medications',
  'medications_extra_registry',
  'medication_instructions',
  'medication_instructions_text',
  'custom_invoice_recipients',
  'payer_organizations',
  'file_labels',
  'fixed_data_types',
]);
export const isShared = (table: string): boolean => sharedLists.has(table);

/** What stays must be known to the next import, or it would come a second time. */
function keepReferences(changes: readonly RowChange[], staying: Staying): void {
  const entries = [...staying.keys()].map(({ entry }) => entry);
  const kept = new Set<string>();
  for (const change of changes) {
    const [first, last] = entriesOf(change) ?? [1, 0];
    if (!entries.some((entry) => entry >= first && entry <= last)) continue;
    staying.set(change, 'in-use');
    kept.add(String(change.key).split(',', 1)[0]!);
  }
  for (const change of changes)
    if (change.table.name === 'import_identities' && kept.has(String(change.key)))
      staying.set(change, 'in-use');
}

/** What a later import has changed, replaced or used goes with the undo of that one. */
function handOver(db: Database, personId: number, staying: Staying): void {
  const later = db.value<number>`SELECT later.id FROM import_people AS person
    JOIN import_people AS later ON later.patient_id = person.patient_id AND later.id > person.id
    JOIN import_runs AS run ON run.id = later.run_id AND run.id <> person.run_id
    WHERE person.id = ${personId} AND has_journal AND later.outcome NOT IN ('undone', 'kept') ORDER BY later.id`;
  if (later === undefined) return;
  const written = changesOf(db, sql`person_id = ${later}`);
  const rows = new Set([...staying.keys(), ...written].map(({ table, key }) => `${table.name} ${key}`));
  const own = db.all<{ id: number; row: string }>`SELECT journal.id, name || ' ' || row_key AS row
    FROM import_journal AS journal JOIN import_journal_tables AS tables ON tables.id = table_id
    WHERE person_id = ${personId}`;
  const handed = own.filter(({ row }) => rows.has(row)).map(({ id }) => id);
  db.run`UPDATE import_journal SET person_id = ${later} WHERE id IN ${sql.list(handed)}`;
}

/** The bytes of a document that the run has added go with its row. */
function deleteBytes({ doctor, db }: DoctorData, { table, key, before }: RowChange): void {
  if (table.name !== 'files' || before !== null) return;
  const file = db.get<StoredFileRef>`SELECT uuid, type FROM files WHERE id = ${key}`;
  if (file) afterCommit(() => void deleteStoredFiles(doctor, [file]), `${doctor} ${key}`);
}

/** Writes a row back as it was. Belongs inside a transaction. */
export function revert({ db }: DoctorData, { table, key, before, columnsBefore }: RowChange): void {
  const name = sql.named(table.name).text;
  const where = keyIs(table, key);
  const columns = columnsBefore.map((column) => sql.named(column).text).join();
  if (before === null) db.script(`DELETE FROM ${name} WHERE ${where}`);
  else if (db.connection.prepare(`SELECT 1 FROM ${name} WHERE ${where}`).get())
    db.script(`UPDATE ${name} SET (${columns}) = (${before}) WHERE ${where}`);
  // Without a primary key, earlier entries know the row by its rowid.
  else if (table.key[0] === 'rowid')
    db.script(`INSERT OR IGNORE INTO ${name} (rowid, ${columns}) VALUES (${key}, ${before})`);
  else db.script(`INSERT OR IGNORE INTO ${name} (${columns}) VALUES (${before})`);
}
