import type { SummaryForm } from '#shared/esante/summary/fields.ts';
import { mergeSummaries } from '#shared/esante/summary/merge.ts';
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
  data_json: SummaryForm;
}

/** The latest first. A patient has several after a merge of two cards, or with a colleague's file. */
const rowsOfPatient = (db: Database, patientId: number) =>
  db.all<{ id: number; data_json: string }>`
    SELECT id, data_json FROM adult_patient_summary WHERE patient_id = ${patientId} ORDER BY updated_at DESC, id DESC`;

const formOf = (rows: readonly { data_json: string }[]): SummaryForm =>
  mergeSummaries(rows.map(({ data_json }) => asObject(parseJson(data_json))));

export function listAdultPatientSummaries(db: Database): SummaryRow[] {
  const rows = db.all<Omit<SummaryRow, 'data_json'> & { data_json: string }>`
    SELECT s.id, s.patient_id, s.created_at, s.updated_at, s.data_json, p.name, p.surname, p.matricule,
      max(s.sent_to_esante_at) OVER (PARTITION BY s.patient_id) AS sent_to_esante_at
    FROM adult_patient_summary s JOIN patients p ON p.id = s.patient_id
    ORDER BY sent_to_esante_at DESC, s.updated_at DESC, s.id DESC`;
  return [...Map.groupBy(rows, (row) => row.patient_id).values()].map((all) => ({
    ...all[0]!,
    data_json: formOf(all),
  }));
}

/** How many summaries were last sent on that day or before. */
export const countSummariesSentUntil = (db: Database, day: string): number =>
  db.value<number>`SELECT count(*) FROM patients p WHERE date((
    SELECT max(sent_to_esante_at) FROM adult_patient_summary WHERE patient_id = p.id), 'localtime') <= ${day}` ??
  0;

export function getAdultPatientSummary(db: Database, patientId: number): SummaryForm | null {
  const rows = rowsOfPatient(db, patientId);
  return rows.length ? formOf(rows) : null;
}

/** Into every row: a line that was deleted from one would come back from the others. */
export function saveAdultPatientSummary(
  { db, doctor }: DoctorData,
  patientId: number,
  form: SummaryForm,
): void {
  const json = JSON.stringify(form);
  const { changes } =
    db.run`UPDATE adult_patient_summary SET data_json = ${json}, updated_at = datetime('now')
    WHERE patient_id = ${patientId}`;
  if (!changes)
    db.run`INSERT INTO adult_patient_summary (patient_id, data_json) VALUES (${patientId}, ${json})`;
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
  const [latest] = rowsOfPatient(data.db, patientId);
  if (latest) updateAdultPatientSummarySentDate(data, latest.id);
}
