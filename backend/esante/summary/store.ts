import type { SummaryForm } from '#shared/esante/summary/fields.ts';
import { asObject, parseJson } from '#shared/json.ts';
import type { Database, DoctorData } from '../../core/database.ts';
import { announce } from '../../core/events.ts';

export interface SummaryRow {
  id: number;
  patient_id: number;
  created_at: string;
  updated_at: string;
  sent_to_esante_at: string | null;
  name: string;
  surname: string;
  matricule: string | number | null;
  data_json?: SummaryForm;
}

/** The one summary of a patient. After a merge of two cards there may be two, of which the latest counts. */
const ofPatient = (db: Database, patientId: number) =>
  db.get<{ id: number; data_json: string }>`
    SELECT id, data_json FROM adult_patient_summary WHERE patient_id = ${patientId} ORDER BY updated_at DESC, id DESC LIMIT 1`;

export function listAdultPatientSummaries(db: Database): SummaryRow[] {
  return db.all<Omit<SummaryRow, 'data_json'> & { data_json: string | null }>`
    SELECT s.id, s.patient_id, s.created_at, s.updated_at, s.sent_to_esante_at, s.data_json,
      p.name, p.surname, p.matricule
    FROM adult_patient_summary s JOIN patients p ON p.id = s.patient_id
    WHERE s.id = (
      SELECT id FROM adult_patient_summary WHERE patient_id = s.patient_id ORDER BY updated_at DESC, id DESC LIMIT 1)
    ORDER BY s.sent_to_esante_at DESC`.map(({ data_json, ...row }) => ({
    ...row,
    ...(data_json && { data_json: asObject(parseJson(data_json)) }),
  }));
}

/** How many summaries were last sent on that day or before. */
export const countSummariesSentUntil = (db: Database, day: string): number =>
  db.value<number>`SELECT count(*) FROM patients p WHERE date((
    SELECT sent_to_esante_at FROM adult_patient_summary WHERE patient_id = p.id
    ORDER BY updated_at DESC, id DESC LIMIT 1), 'localtime') <= ${day}` ?? 0;

export function getAdultPatientSummary(db: Database, patientId: number): SummaryForm | null {
  const row = ofPatient(db, patientId);
  return row ? asObject(parseJson(row.data_json)) : null;
}

export function saveAdultPatientSummary(
  { db, doctor }: DoctorData,
  patientId: number,
  form: SummaryForm,
): void {
  const json = JSON.stringify(form);
  const row = ofPatient(db, patientId);
  if (row) {
    db.run`UPDATE adult_patient_summary SET data_json = ${json}, updated_at = datetime('now') WHERE id = ${row.id}`;
  } else {
    db.run`INSERT INTO adult_patient_summary (patient_id, data_json) VALUES (${patientId}, ${json})`;
  }
  announce('summaries', doctor, { patientId });
}

export function deleteAdultPatientSummary({ db, doctor }: DoctorData, patientId: number): void {
  db.run`DELETE FROM adult_patient_summary WHERE patient_id = ${patientId}`;
  announce('summaries', doctor, { patientId });
}

/** Records the current time, in UTC. */
export function updateAdultPatientSummarySentDate({ db, doctor }: DoctorData, id: number): void {
  db.run`UPDATE adult_patient_summary SET sent_to_esante_at = datetime('now') WHERE id = ${id}`;
  announce('summaries', doctor);
}

/** Other programs send summaries that aren't stored, and a stored one may be deleted meanwhile. */
export function markAdultPatientSummarySent(data: DoctorData, patientId: number): void {
  const row = ofPatient(data.db, patientId);
  if (row) updateAdultPatientSummarySentDate(data, row.id);
}
