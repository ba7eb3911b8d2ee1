import type { Database } from '../../core/database.ts';

/** An undo asks for each patient, and reading all appointments takes a while. */
const FRESH_MS = 30_000;
const known = new WeakMap<Database, { ids: Set<number>; readAt: number }>();

/** The patients who have an appointment in the online agenda, as far as its copy here knows them. */
export function bookedPatients(db: Database): ReadonlySet<number> {
  const last = known.get(db);
  if (last && performance.now() - last.readAt < FRESH_MS) return last.ids;
  const rows = db.all<{ id: number }>`SELECT DISTINCT json ->> '$.externalPatientId' AS id
    FROM calendar_copy_appointments WHERE json_valid(json) AND json ->> '$.externalPatientId' IS NOT NULL`;
  const ids = new Set(rows.map(({ id }) => id));
  known.set(db, { ids, readAt: performance.now() });
  return ids;
}
