import { createHash } from 'node:crypto';
import { type Database, type DoctorData, insert, sql } from '../../core/database.ts';
import { changesOf, type RowChange } from '../journal/changes.ts';
import { findStaying } from '../journal/staying.ts';
import { readRows, tablesOf } from '../journal/tables.ts';
import { isShared, revert } from '../journal/take-back.ts';
import type { ImportInvoice, ImportRecord } from '../source.ts';

interface Reference {
  reference: string;
  digest: string;
  written: string | null;
  firstEntry: number;
  lastEntry: number;
}

/** What earlier imports have made of a person's records, by their references. */
export class KnownRecords {
  readonly #references: Map<string, Reference>;
  readonly #identityId: number;

  constructor(db: Database, identityId: number) {
    this.#identityId = identityId;
    const rows = db.all<Reference>`
      SELECT reference, digest, written, first_entry AS firstEntry, last_entry AS lastEntry
      FROM import_references WHERE identity_id = ${identityId}`;
    this.#references = new Map(rows.map((row) => [row.reference, row]));
  }

  /** "changed" if the export says something else than when it was imported. */
  stateOf(reference: string, digest: string): 'new' | 'known' | 'changed' {
    const known = this.#references.get(reference);
    if (!known) return 'new';
    return known.digest === digest ? 'known' : 'changed';
  }

  /** The rows that a record has become or has changed, as they were written. */
  rowsOf(db: Database, reference: string): RowChange[] {
    const { written, firstEntry, lastEntry } = this.#references.get(reference)!;
    const rows =
      written === null
        ? changesOf(db, sql`id BETWEEN ${firstEntry} AND ${lastEntry}`)
        : rowsAsWritten(db, JSON.parse(written));
    return rows.filter(({ table, after }) => after !== null && !isShared(table.name));
  }

  /** Runs in the transaction that writes the record. */
  note(db: Database, reference: string, digest: string, write: () => void): void {
    const lastEntry = () => db.value<number | null>`SELECT max(id) FROM import_journal` ?? 0;
    const firstEntry = lastEntry() + 1;
    write();
    const entry = { reference, digest, written: null, firstEntry, lastEntry: lastEntry() };
    db.run`INSERT OR REPLACE INTO import_references (identity_id, reference, digest, first_entry, last_entry)
      VALUES (${this.#identityId}, ${reference}, ${digest}, ${firstEntry}, ${entry.lastEntry})`;
    this.#references.set(reference, entry);
  }

  forget(db: Database, reference: string): void {
    db.run`DELETE FROM import_references WHERE identity_id = ${this.#identityId} AND reference = ${reference}`;
    this.#references.delete(reference);
  }
}

/** Removes a record that nobody has touched or used, so that its new state can take its place. */
export function removeUntouched(here: DoctorData, rows: readonly RowChange[]): boolean {
  // Without rows, nobody knows any more what the record has become.
  if (!rows.length || findStaying(here.db, rows).size) return false;
  for (const row of rows.toReversed()) revert(here, row);
  return true;
}

/** Who a person of an export is here, if he has come to this patient before. */
export const findIdentity = (
  db: Database,
  source: string,
  person: string,
  patientId: number,
): number | undefined =>
  db.value<number>`SELECT id FROM import_identities
    WHERE source = ${source} AND person = ${person} AND patient_id = ${patientId}`;

/** The same, or adds him. */
export function identify(
  db: Database,
  source: string,
  person: string,
  patientId: number,
  card: unknown,
): { id: number; isNew: boolean } {
  const id = findIdentity(db, source, person, patientId);
  if (id !== undefined) return { id, isNew: false };
  const values = { source, person, patient_id: patientId, digest: digestOf(card) };
  return { id: insert(db, 'import_identities', values), isNew: true };
}

/** A short text that changes with the content. Files count by name and bytes, or by name and size where they are found by path. */
export function digestOf(content: unknown): string {
  const text = JSON.stringify(content, (key, value) => {
    if (key === 'path' || key === 'entry') return undefined;
    return value instanceof Uint8Array ? sha1(value) : value;
  });
  return sha1(text);
}

/** Of what is written. Where it is counted and what the report says of it don't matter. */
export function digestOfRecord({ reference: _, ...record }: ImportRecord | ImportInvoice): string {
  const content = { ...record, countedAs: undefined, notes: undefined };
  return digestOf(content.isUndated ? withoutDates(content) : content);
}

/** They are those of the import: tomorrow's would make each record another one. */
const withoutDates = (content: unknown): unknown =>
  JSON.parse(JSON.stringify(content, (key, value) => (key === 'at' || key === 'date' ? undefined : value)));

const sha1 = (content: string | Uint8Array): string => createHash('sha1').update(content).digest('base64url');

/** A row as it was written, once the journal is gone. */
type WrittenRow = [table: string, key: string | number, digest: string];

export const writtenRows = (rows: readonly RowChange[]): string =>
  JSON.stringify(rows.map(({ table, key, after }): WrittenRow => [table.name, key, sha1(after!)]));

function rowsAsWritten(db: Database, written: readonly WrittenRow[]): RowChange[] {
  const tables = new Map(tablesOf(db).map((table) => [table.name, table]));
  return written.flatMap(([name, key, digest]) => {
    const table = tables.get(name);
    if (!table) return [];
    const present = readRows(db, table, [key]).get(key);
    const after = present !== undefined && sha1(present) === digest ? present : digest;
    return { table, key, before: null, after, columnsBefore: table.columns, entry: 0 };
  });
}
