import { type Database, sql } from '../core/database.ts';
import type { ExchangeCatalog, ExchangeTableSpec } from './catalogue.ts';
import { contentHash, withoutMember } from './content.ts';
import { accountColumns } from './import/app-accounts.ts';

interface Identified {
  id: number;
  rid: string;
}

/** From which export a version of a row is known. */
export interface RowOrigin {
  doctorCode: string | null;
  exportedAt: string;
}

/** The version of a row that an import left last. */
export const importedVersion = (
  db: Database,
  table: string,
  identity: string,
): (RowOrigin & { hash: string }) | undefined =>
  db.get`SELECT content_hash AS hash, source_doctor_code AS doctorCode, exported_at AS exportedAt
    FROM exchange_ids
    WHERE table_name = ${table} AND foreign_id = ${identity} AND exported_at IS NOT NULL`;

/** Notes a row's identity, and its version if that comes from an import. An older export may say the same. */
export const recordIdentity = `
  INSERT INTO exchange_ids
    (table_name, foreign_id, local_id, content_hash, created_at, source_doctor_code, exported_at)
  VALUES (?, ?, ?, ?, ?, ?, ?) ON CONFLICT (table_name, foreign_id) DO UPDATE SET
    local_id = excluded.local_id,
    content_hash = coalesce(excluded.content_hash, content_hash),
    source_doctor_code = coalesce(excluded.source_doctor_code, source_doctor_code),
    exported_at = nullif(max(coalesce(exported_at, ''), coalesce(excluded.exported_at, '')), '')`;

/**
 * Returns the rows that are still as an import left them, by their ids. A package says so, since their owner may have
 * changed them meanwhile: he must not get his old version back as news.
 */
export function findAsReceived(
  db: Database,
  catalog: ExchangeCatalog,
  spec: ExchangeTableSpec,
  rows: readonly Identified[],
): ReadonlyMap<number, RowOrigin> {
  const imported = new Map(
    db.all<RowOrigin & { rid: string; hash: string }>`
      SELECT foreign_id AS rid, content_hash AS hash, source_doctor_code AS doctorCode,
        coalesce(exported_at, '') AS exportedAt FROM main.exchange_ids
      WHERE table_name = ${spec.name} AND foreign_id IN ${sql.list(rows.map(({ rid }) => rid))}
        AND content_hash IS NOT NULL`.map(({ rid, ...version }) => [rid, version]),
  );
  const versions = new Map(
    rows.flatMap(({ id, rid }) => (imported.has(rid) ? [[id, imported.get(rid)!]] : [])),
  );
  if (!versions.size) return new Map();
  const unsaid: readonly string[] = [
    'uuid',
    ...spec.skipColumns,
    ...(spec.name === 'patients' ? accountColumns : []),
  ];
  const columns = spec.allColumns.filter((column) => !unsaid.includes(column));
  const present = db.all<{ id: number }>`
    SELECT id, ${sql.join(columns.map(sql.named), ', ')} FROM ${sql.named(spec.name)}
    WHERE id IN ${sql.list([...versions.keys()])}`;
  const asReceived = present.flatMap(({ id, ...values }: { id: number } & Record<string, unknown>) => {
    for (const { column, key } of spec.jsonRefFields ?? [])
      values[column] = withoutMember(values[column], key);
    return contentHash(values) === versions.get(id)!.hash ? id : [];
  });
  const lines = catalog.filter(({ ownedBy }) => ownedBy?.table === spec.name);
  return new Map(
    lines
      .reduce((ids, table) => withLinesAsReceived(db, table, ids), asReceived)
      .map((id) => {
        const { doctorCode, exportedAt } = versions.get(id)!;
        return [id, { doctorCode, exportedAt }];
      }),
  );
}

/** Whoever edits a document writes all its lines anew. One without lines may have lost them. */
const withLinesAsReceived = (db: Database, { name, ownedBy }: ExchangeTableSpec, ids: readonly number[]) =>
  db.all<{ id: number }>`
    SELECT ${sql.named(ownedBy!.column)} AS id FROM ${sql.named(name)} AS line
    WHERE ${sql.named(ownedBy!.column)} IN ${sql.list(ids)} GROUP BY 1
    HAVING min(EXISTS (SELECT 1 FROM main.exchange_ids WHERE table_name = ${name} AND local_id = line.id))`.map(
    ({ id }) => id,
  );
