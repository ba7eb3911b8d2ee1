import { type Database, sql } from '../core/database.ts';
import type { ExchangeCatalog, ExchangeTableSpec } from './catalogue.ts';
import { contentHash, withoutMember } from './content.ts';
import { accountColumns } from './import/app-accounts.ts';

interface Identified {
  id: number;
  rid: string;
}

/**
 * Returns the ids of the rows that are still as an import left them. A package says so, since their owner may have
 * changed them meanwhile: he must not get his old version back as news.
 */
export function findAsReceived(
  db: Database,
  catalog: ExchangeCatalog,
  spec: ExchangeTableSpec,
  rows: readonly Identified[],
): ReadonlySet<number> {
  const hashes = new Map(
    db.all<{ rid: string; hash: string }>`
      SELECT foreign_id AS rid, content_hash AS hash FROM main.exchange_ids
      WHERE table_name = ${spec.name} AND foreign_id IN ${sql.list(rows.map(({ rid }) => rid))}
        AND content_hash IS NOT NULL`.map(({ rid, hash }) => [rid, hash]),
  );
  const hashById = new Map(rows.flatMap(({ id, rid }) => (hashes.has(rid) ? [[id, hashes.get(rid)]] : [])));
  if (!hashById.size) return new Set();
  const unsaid: readonly string[] = [
    'uuid',
    ...spec.skipColumns,
    ...(spec.name === 'patients' ? accountColumns : []),
  ];
  const columns = spec.allColumns.filter((column) => !unsaid.includes(column));
  const present = db.all<{ id: number }>`
    SELECT id, ${sql.join(columns.map(sql.named), ', ')} FROM ${sql.named(spec.name)}
    WHERE id IN ${sql.list([...hashById.keys()])}`;
  const asReceived = present.flatMap(({ id, ...values }: { id: number } & Record<string, unknown>) => {
    for (const { column, key } of spec.jsonRefFields ?? [])
      values[column] = withoutMember(values[column], key);
    return contentHash(values) === hashById.get(id) ? id : [];
  });
  const lines = catalog.filter(({ ownedBy }) => ownedBy?.table === spec.name);
  return new Set(lines.reduce((ids, table) => withLinesAsReceived(db, table, ids), asReceived));
}

/** Whoever edits a document writes all its lines anew. One without lines may have lost them. */
const withLinesAsReceived = (db: Database, { name, ownedBy }: ExchangeTableSpec, ids: readonly number[]) =>
  db.all<{ id: number }>`
    SELECT ${sql.named(ownedBy!.column)} AS id FROM ${sql.named(name)} AS line
    WHERE ${sql.named(ownedBy!.column)} IN ${sql.list(ids)} GROUP BY 1
    HAVING min(EXISTS (SELECT 1 FROM main.exchange_ids WHERE table_name = ${name} AND local_id = line.id))`.map(
    ({ id }) => id,
  );
