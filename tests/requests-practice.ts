import { join } from 'node:path';
import { closeAllDatabases, openDoctorDatabase } from '#backend/db/doctor-databases.ts';
import { defaultHistoryActions } from '#shared/records/layout/history-actions.ts';
import { addDoctor } from './application.ts';
import { addPractice } from './practice.ts';

/** A practice whose menu of new documents offers the genetics request, one CNS protocol and the care plans. */
export function addRequestsPractice(data: string): void {
  addPractice(data);
  const doctor = addDoctor(data);
  const showInMenu = ['demandeGenetique', 'protocoleCns-repatha', 'paiForms'];
  const config = JSON.stringify({ ...defaultHistoryActions, showInMenu });
  const db = openDoctorDatabase(doctor, join(data, 'multi-corvan-tide', doctor));
  db.run`INSERT OR REPLACE INTO settings (key, value) VALUES ('patientHistoryActionsConfig', ${config})`;
  closeAllDatabases();
}
