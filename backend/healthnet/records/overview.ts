/*
 * Gathers what the other record queries load into two answers, one for a single patient and one
 * for the whole practice. The patient's answer leaves deleted memos out and holds only the files
 * that the memos name; the other has every file and the deleted memos. A separate helper joins a
 * patient's fixed texts of one type.
 */
import type { HealthNetPatientData } from '#shared/healthnet/records.ts';
import { type Database, type DoctorData, sql } from '../../core/database.ts';
import { getPatientAggregateFixedData } from '../../record/record.ts';
import { billerCodeOf, readConnection } from '../exchange/connection.ts';
import { queryCnsFiles } from './files.ts';
import { queryCnsMemos } from './memos.ts';
import { ordonnancesOfPatient, queryCnsOrdonnances } from './ordonnances.ts';
import { loadPatientsById } from './people.ts';

export function loadHealthNetPatient(
  db: Database,
  patientId: number,
): Omit<HealthNetPatientData, 'problems'> {
  const memos = queryCnsMemos(db, sql`memo.patient_id = ${patientId}`);
  // A missing id becomes an empty array, which flat() removes: fileId 7 without a rejectedFileId
  // gives [7].
  const fileIds = memos.flatMap(({ fileId, rejectedFileId }) => [fileId ?? [], rejectedFileId ?? []].flat());
  return {
    patient: loadPatientsById(db, [patientId])[patientId] ?? null,
    ordonnances: ordonnancesOfPatient(db, patientId),
    memos,
    files: fileIds.length ? queryCnsFiles(db, sql`file.id IN ${sql.list(fileIds)}`) : [],
    billerCode: billerCodeOf(db),
  };
}

const ACTIVE_PROBLEMS = 1;

/** Empty if a colleague keeps them and they can't be read now: they only begin a report. */
export function activeProblemsOf(here: DoctorData, patientId: number): string {
  const { fixedData } = getPatientAggregateFixedData(here, patientId);
  const texts = fixedData.filter(({ fixed_data_type_id }) => fixed_data_type_id === ACTIVE_PROBLEMS);
  // Null and blank texts drop out as empty arrays, so they leave no empty lines.
  return texts.flatMap(({ text }) => text?.trim() || []).join('\n');
}

/** Everything at once, deleted memos included. */
export function healthNetOverview(db: Database) {
  const ordonnances = queryCnsOrdonnances(db);
  // Passing undefined keeps the default condition, which matches every memo.
  const memos = queryCnsMemos(db, undefined, { withDeleted: true });
  return {
    connection: readConnection(db),
    ordonnances,
    memos,
    files: queryCnsFiles(db),
    patients: loadPatientsById(
      db,
      [...ordonnances, ...memos].map(({ patientId }) => patientId),
    ),
  };
}
