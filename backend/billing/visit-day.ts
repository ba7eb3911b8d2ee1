import { localDay, startOfDay } from '#shared/dates.ts';
import { type Database, sql } from '../core/database.ts';

/**
 * Returns, by patient, the earlier day under which his visit was stored today, if that is what is billed next: nobody has
 * written on since, and nothing was billed or prepared. Visits of imports and colleagues don't count.
 */
export function findVisitDays(db: Database, patientIds: readonly number[]): Map<number, string> {
  const today = localDay();
  const finished = db.all<{ patientId: number; day: string }>`
    SELECT patient_id AS patientId, substr(max(created_at), 1, 10) AS day FROM consultation_data AS visit
    WHERE patient_id IN ${sql.list(patientIds)} AND deleted_at IS NULL
      AND inserted_at >= ${startOfDay(today)} AND batch_id IS NULL
      AND NOT EXISTS (
        SELECT 1 FROM exchange_authors WHERE table_name = 'consultation_data' AND local_id = visit.id)
    GROUP BY patient_id`;
  const isNext = ({ patientId, day }: { patientId: number; day: string }) =>
    day < today &&
    !db.value`
      SELECT 1 FROM consultation_data
        WHERE patient_id = ${patientId} AND deleted_at IS NULL AND created_at >= date(${day}, '+1 day')
      UNION ALL SELECT 1 FROM auto_savings
        WHERE patient_id = ${patientId} AND consultation_data_type_id IS NOT NULL AND trim(text) <> ''
      UNION ALL SELECT 1 FROM invoices
        WHERE patient_id = ${patientId} AND created_at >= ${startOfDay(day)} AND parent_id IS NULL
          AND deleted_at IS NULL AND fully_deleted_at IS NULL
      UNION ALL SELECT 1 FROM invoices_preview
        WHERE patient_id = ${patientId} AND created_at >= ${startOfDay(day)}`;
  return new Map(finished.filter(isNext).map(({ patientId, day }) => [patientId, day]));
}
