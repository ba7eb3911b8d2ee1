import type { Database } from '../../core/database.ts';

/** Who has prescribed before, the last one first. */
export const listPrescribers = (db: Database) =>
  db.all<{ code: string; name: string; address: string }>`
    SELECT prescriber_code AS code, coalesce(prescriber_name, '') AS name, coalesce(prescriber_address, '') AS address
    FROM cns_ordonnances WHERE id IN (
      SELECT max(id) FROM cns_ordonnances WHERE deleted_at IS NULL AND prescriber_code <> '' GROUP BY prescriber_code)
    ORDER BY id DESC`;
