import { type Database, type Sql, sql } from '../core/database.ts';
import type { ExchangeCatalog, ExchangeTableSpec } from './catalogue.ts';
import { ExchangeIdResolver } from './identities.ts';
import { type SerializedRow, serializeExchangeTable } from './records.ts';
import { liveRows, type RowSet } from './selected-rows.ts';

/*
 * Many rows don't say when they changed. So each export notes what it sent: the next one knows by that what is new, and
 * an import whether a row here is still the one that was sent.
 */

export class SentNotes {
  readonly #pieces: string[] = [];

  add(table: string, rows: readonly SerializedRow[]): void {
    if (rows.length) this.#pieces.push(JSON.stringify([table, rows.map(({ rid, hash }) => [rid, hash])]));
  }

  /**
   * Stores the notes in one transaction with what else belongs to them. Other writers wait only for the last statement.
   * A document whose file stayed behind is due again once files go along.
   */
  store(db: Database, sentFiles: readonly string[], andThen: () => void): void {
    db.script(`PRAGMA temp_store = MEMORY; DROP TABLE IF EXISTS temp.exchange_noted;
      CREATE TEMP TABLE exchange_noted (table_name, identity, content_hash, has_file DEFAULT 0);`);
    for (const piece of this.#pieces)
      db.run`INSERT INTO exchange_noted (table_name, identity, content_hash)
        SELECT ${piece} ->> 0, value ->> 0, unhex(value ->> 1) FROM json_each(${piece}, '$[1]')`;
    db.run`UPDATE exchange_noted SET has_file = 1
      WHERE table_name = 'files' AND identity IN ${sql.list(sentFiles)}`;
    db.transaction(() => {
      db.run`
        INSERT INTO exchange_sent (table_name, identity, content_hash, has_file)
        SELECT table_name, identity, content_hash, has_file FROM exchange_noted WHERE true
        ON CONFLICT (table_name, identity) DO UPDATE SET
          has_file = max(has_file, excluded.has_file), content_hash = excluded.content_hash
        WHERE content_hash <> excluded.content_hash OR has_file < excluded.has_file`;
      andThen();
    });
  }
}

/** Compares all rows of the chosen tables with the notes. Returns the condition for those that weren't sent as they are. */
export function findUnsent(
  db: Database,
  catalog: ExchangeCatalog,
  chosen: readonly ExchangeTableSpec[],
  everything: RowSet & { ids(spec: ExchangeTableSpec): number[] },
  withFiles: boolean,
): (spec: ExchangeTableSpec) => Sql {
  const resolver = new ExchangeIdResolver(db, everything);
  const unsent = new Map(
    chosen
      .filter(({ kind }) => kind === 'data')
      .map((spec) => {
        const ids: number[] = [];
        const isFile = withFiles && spec.name === 'files';
        for (const rows of serializeExchangeTable(db, catalog, spec, everything.ids(spec), resolver)) {
          const sent = notesOf(db, spec.name, rows);
          for (const { id, rid, hash } of rows) {
            const note = sent.get(rid);
            if (note?.hash !== hash || (isFile && !note.hasFile)) ids.push(id);
          }
        }
        return [spec, ids];
      }),
  );
  return (spec) => sql`id IN ${sql.list(unsent.get(spec) ?? [])}`;
}

const notesOf = (db: Database, table: string, rows: readonly SerializedRow[]) =>
  new Map(
    db.all<{ identity: string; hash: string; hasFile: number }>`
      SELECT identity, lower(hex(content_hash)) AS hash, has_file AS hasFile FROM exchange_sent
      WHERE table_name = ${table} AND identity IN ${sql.list(rows.map(({ rid }) => rid))}`.map((note) => [
      note.identity,
      note,
    ]),
  );

/** Whether a row and its lines are still as this database last sent them. */
export function isAsSent(
  db: Database,
  catalog: ExchangeCatalog,
  spec: ExchangeTableSpec,
  id: number,
): boolean {
  const resolver = new ExchangeIdResolver(db, liveRows(catalog));
  const areAsSent = (table: ExchangeTableSpec, ids: number[]) =>
    [...serializeExchangeTable(db, catalog, table, ids, resolver)].every((rows) => {
      const sent = notesOf(db, table.name, rows);
      return rows.every(({ rid, hash }) => sent.get(rid)?.hash === hash);
    });
  const lines = catalog.filter(({ ownedBy }) => ownedBy?.table === spec.name);
  return (
    areAsSent(spec, [id]) &&
    lines.every((table) =>
      areAsSent(
        table,
        db.all<{ id: number }>`SELECT id FROM ${sql.named(table.name)}
          WHERE ${sql.named(table.ownedBy!.column)} = ${id}`.map((line) => line.id),
      ),
    )
  );
}
