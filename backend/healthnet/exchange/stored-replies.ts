/*
 * Writes a received file to its table, announces the change and returns the row's id, which
 * callers can use to link further data.
 */
import type { HealthNetFile } from '#shared/healthnet/records.ts';
import { type Columns, type DoctorData, insert, sql, update } from '../../core/database.ts';
import { announce } from '../../core/events.ts';

/** Records a received file. One that failed before gets its row again. */
export function storeReply(
  { db, doctor }: DoctorData,
  kind: HealthNetFile['kind'],
  name: string,
  xml: string,
  columns: Columns & { state: HealthNetFile['state'] },
): number {
  // The caller's columns come last and so win over these defaults. The null reason clears what a
  // failed attempt may have left in a reused row.
  const row = {
    kind,
    direction: 'down',
    name,
    content: Buffer.from(xml),
    reply_at: sql`datetime('now')`,
    reject_reason: null,
    indexed_at: sql`datetime('now')`,
    ...columns,
  };
  const known = db.value<number>`
    SELECT id FROM cns_files WHERE direction = 'down' AND name = ${name} AND state = 'error'`;
  if (known) update(db, 'cns_files', known, { ...row, updated_at: sql`datetime('now')` });
  announce('healthnet', doctor);
  return known ?? insert(db, 'cns_files', row);
}
