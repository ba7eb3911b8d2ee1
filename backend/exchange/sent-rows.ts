import { setTimeout as wait } from 'node:timers/promises';
import { type Database, type Sql, sql } from '../core/database.ts';
import { type ExchangeCatalog, type ExchangeTableSpec, isWholeLine } from './catalogue.ts';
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
   * Stores the notes little by little, so that nobody waits for them. A row without one is only sent again. A document
   * whose file stayed behind is due again once files go along.
   */
  async store(db: Database, logId: number, sentFiles: readonly string[]): Promise<void> {
    for (const [index, piece] of this.#pieces.entries()) {
      db.run`
        INSERT INTO exchange_sent (table_name, identity, content_hash, has_file, log_id)
        SELECT ${piece} ->> 0, value ->> 0, unhex(value ->> 1),
          ${piece} ->> 0 = 'files' AND value ->> 0 IN ${sql.list(sentFiles)}, ${logId}
        FROM json_each(${piece}, '$[1]') WHERE true
        ON CONFLICT (table_name, identity) DO UPDATE SET
          has_file = max(has_file, excluded.has_file), content_hash = excluded.content_hash,
          log_id = iif(content_hash = excluded.content_hash, log_id, excluded.log_id)
        WHERE content_hash <> excluded.content_hash OR has_file < excluded.has_file`;
      if (index % 4 === 3) await wait(2);
    }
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
    db.all<{ identity: string; hash: string; hasFile: number; logId: number }>`
      SELECT identity, lower(hex(content_hash)) AS hash, has_file AS hasFile, log_id AS logId FROM exchange_sent
      WHERE table_name = ${table} AND identity IN ${sql.list(rows.map(({ rid }) => rid))}`.map((note) => [
      note.identity,
      note,
    ]),
  );

/** Whether a row and its lines are still as this database sent them, with this export or an earlier one. */
export function isAsSent(
  db: Database,
  catalog: ExchangeCatalog,
  spec: ExchangeTableSpec,
  id: number,
  lastExport: number,
): boolean {
  const resolver = new ExchangeIdResolver(db, liveRows(catalog));
  const areAsSent = (table: ExchangeTableSpec, ids: number[]) =>
    [...serializeExchangeTable(db, catalog, table, ids, resolver)].every((rows) => {
      const sent = notesOf(db, table.name, rows);
      return rows.every(({ rid, hash }) => {
        const note = sent.get(rid);
        return note?.hash === hash && note.logId <= lastExport;
      });
    });
  const lines = catalog.filter(({ ownedBy }) => ownedBy?.table === spec.name);
  return (
    areAsSent(spec, [id]) &&
    lines.every((table) =>
      areAsSent(
        table,
        db.all<{ id: number }>`SELECT id FROM ${sql.named(table.name)}
          WHERE ${sql.named(table.ownedBy!.column)} = ${id} AND ${isWholeLine(table)}`.map((line) => line.id),
      ),
    )
  );
}
