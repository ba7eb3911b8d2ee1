import { parseConsultationData } from '#shared/records/consultations.ts';
import { type LatestMeasures, latestMeasuresOf, parseMeasurements } from '#shared/records/measures.ts';
import type { Database } from '../../core/database.ts';

export function latestMeasures(db: Database, patientId: number): LatestMeasures {
  const type = db.value<number>`SELECT id FROM consultation_data_types WHERE is_health_parameters = 1` ?? 0;
  const visits = db.all<{ data: string }>`SELECT data FROM consultation_data
    WHERE patient_id = ${patientId} AND deleted_at IS NULL ORDER BY created_at DESC, id DESC`;
  return latestMeasuresOf(visits.map(({ data }) => parseMeasurements(parseConsultationData(data)[type])));
}
