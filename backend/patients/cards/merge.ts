import { trustOfNumber } from '#shared/patients/card.ts';
import { normalizeMatricule } from '#shared/patients/matricule.ts';
import { compareCards, personOf } from '#shared/patients/same-person.ts';
import { runHooks } from '../../core/data/hooks.ts';
import type { DoctorData } from '../../core/database.ts';
import { type Database, sql } from '../../core/database.ts';
import { announce } from '../../core/events.ts';
import { refuse } from '../../core/refusal.ts';
import { otherDoctors } from '../../db/doctor-databases.ts';
import { propagateCardChange } from '../practice/colleagues.ts';
import { passAnswersOn } from '../practice/same-person.ts';
import { setPatientBackendId } from './app-account.ts';
import { type PatientRow, readCard } from './card.ts';
import { takeLaterFields } from './imports.ts';
import { movePatientToDeleted } from './removal.ts';

/**
 * Merges two cards that, as the caller says, are one person's. The one with the national number survives, else the first; it takes over the
 * other's whole record and fills its own empty fields. Returns its id.
 */
export function mergePatients(here: DoctorData, id: number, otherId: number): { patientId: number } {
  const { db, doctor } = here;
  const [one, other] = [id, otherId].map((each) => readCard(db, each) ?? refuse('patient_missing')) as [
    PatientRow,
    PatientRow,
  ];
  const isRefused = id === otherId || compareCards(personOf(one), personOf(other)) === 'different';
  if (isRefused) refuse('patients_differ');
  const [survivor, gone] = trustOfNumber(other) > trustOfNumber(one) ? [other, one] : [one, other];
  db.transaction(() => {
    // The person may have begun anew in the patient app. The account that was linked last is the one in use.
    const account = db.value<number>`SELECT backend_patient_id FROM patients
      WHERE id IN (${survivor.id}, ${gone.id}) AND backend_patient_id IS NOT NULL
      ORDER BY coalesce(backend_patient_id_changed_at, '') DESC, id = ${survivor.id} DESC`;
    runHooks('patients-merging', db, { doctor, survivorId: survivor.id, goneId: gone.id });
    moveRecord(db, survivor.id, gone.id);
    movePatientToDeleted(here, gone.id);
    db.run`UPDATE deleted_patients SET merged_into = (SELECT uuid FROM patients WHERE id = ${survivor.id})
      WHERE id = ${gone.id}`;
    takeLaterFields(here, readCard(db, survivor.id)!, gone);
    if (account && account !== survivor.backend_patient_id) setPatientBackendId(here, survivor.id, account);
    runHooks('patient-changed', db, { doctor, patientId: survivor.id });
    passAnswersOn([db, ...otherDoctors(doctor).map((colleague) => colleague.db)], gone, survivor);
    // The colleagues may know the person by the number that is gone.
    const oldMatricule = normalizeMatricule(gone.matricule);
    const change = { doctor, patientId: survivor.id, oldMatricule, formerly: personOf(gone), userId: null };
    propagateCardChange(here, change);
  });
  for (const kind of ['patients', 'pinnedPatients', 'invoices'] as const) announce(kind, doctor);
  return { patientId: survivor.id };
}

/**
 * Moves every row that refers to the patient, in any feature's table. Rows that would be duplicates stay with the
 * deleted card.
 */
function moveRecord(db: Database, survivor: number, gone: number): void {
  db.run`DELETE FROM pinned_patients WHERE patient_id = ${gone}
    AND EXISTS (SELECT 1 FROM pinned_patients WHERE patient_id = ${survivor})`;
  const relativeOf = (card: number) => sql`iif(patient_id = ${card}, related_patient_id, patient_id)`;
  db.run`DELETE FROM patient_relations WHERE ${gone} IN (patient_id, related_patient_id)
    AND ${relativeOf(gone)} IN (SELECT ${survivor} UNION
      SELECT ${relativeOf(survivor)} FROM patient_relations WHERE ${survivor} IN (patient_id, related_patient_id))`;
  const places = db.all<{ table: string; column: string }>`
    SELECT tables.name AS "table", columns.name AS "column"
    FROM sqlite_master AS tables JOIN pragma_table_info(tables.name) AS columns
    WHERE tables.type = 'table' AND columns.name IN ('patient_id', 'related_patient_id')`;
  for (const { table, column } of places) {
    db.run`UPDATE OR IGNORE ${sql.named(table)} SET ${sql.named(column)} = ${survivor}
      WHERE ${sql.named(column)} = ${gone}`;
  }
  db.run`UPDATE files SET patient_uuid = (SELECT uuid FROM patients WHERE id = ${survivor})
    WHERE patient_uuid = (SELECT uuid FROM patients WHERE id = ${gone})`;
}
