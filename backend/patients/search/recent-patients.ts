import { z } from 'zod';
import { parseJson } from '#shared/json.ts';
import type { DoctorCode } from '../../core/data/doctor-code.ts';
import { getDoctorName, knownDoctors, userDataFile } from '../../core/data/installation.ts';
import { seal, unseal } from '../../core/data/sealed.ts';
import type { Database, DoctorData } from '../../core/database.ts';
import { announce } from '../../core/events.ts';
import { readJsonIfWhole, writeJson } from '../../core/files/files.ts';
import type { Call } from '../../core/operation.ts';
import { readJsonSetting, storeSetting } from '../../db/settings.ts';
import { sessionOf } from '../../sessions/sessions.ts';

/** The patients that a doctor pinned, in the order of pinning. */
export function listPinnedPatients(db: Database) {
  return db.all<{
    patient_id: number;
    patient_name: string;
    patient_maiden_name: string | null;
    patient_surname: string;
    patient_matricule: number;
  }>`SELECT patient_id, name AS patient_name, maiden_name AS patient_maiden_name, surname AS patient_surname,
      matricule AS patient_matricule
    FROM pinned_patients JOIN patients ON patients.id = patient_id ORDER BY pinned_patients.id`;
}

export function pinPatient({ db, doctor }: DoctorData, id: number): void {
  db.run`INSERT INTO pinned_patients (patient_id)
    SELECT ${id} WHERE NOT EXISTS (SELECT 1 FROM pinned_patients WHERE patient_id = ${id})`;
  announce('pinnedPatients', doctor);
}

/** One patient, or all of them. */
export function unpinPatients({ db, doctor }: DoctorData, id?: number): void {
  db.run`DELETE FROM pinned_patients WHERE ${id ?? null} IS NULL OR patient_id = ${id ?? null}`;
  announce('pinnedPatients', doctor);
}

const recentPatient = z.object({
  patientId: z.number(),
  patientName: z.string(),
  doctorCode: z.string(),
  doctorName: z.string(),
  openedAt: z.string(),
});
const MOST_RECENT = 50;
const recentFile = () => userDataFile('recentPatients.json');

const recentList = z.array(recentPatient).catch([]);
type RecentPatients = z.output<typeof recentList>;

/**
 * Whose records were opened last on this computer, with any of its doctors. A list that is damaged or was sealed on
 * another computer starts again.
 */
export function listRecentPatients(): RecentPatients {
  const stored = readJsonIfWhole(recentFile());
  // Earlier versions stored it in clear.
  if (typeof stored !== 'string') return recentList.parse(stored);
  try {
    return recentList.parse(parseJson(unseal(stored)));
  } catch {
    return [];
  }
}

/** Without a key or room for it, the record opens all the same. */
function storeRecentPatients(patients: RecentPatients): void {
  try {
    writeJson(recentFile(), seal(JSON.stringify(patients)));
  } catch (error) {
    console.warn(`[patients] the recent patients could not be stored: ${(error as Error).message}`);
  }
}

/** Nothing happens for a doctor who isn't set up here. */
export function addRecentPatient(doctorCode: DoctorCode, patientId: number, patientName: string): void {
  if (!knownDoctors().includes(doctorCode)) return;
  const others = listRecentPatients().filter(
    (recent) => recent.patientId !== patientId || recent.doctorCode !== doctorCode,
  );
  const doctorName = getDoctorName(doctorCode) ?? doctorCode;
  const opened = { patientId, patientName, doctorCode, doctorName, openedAt: new Date().toISOString() };
  storeRecentPatients([opened, ...others].slice(0, MOST_RECENT));
  announce('recentPatients', null);
}

/** Called for doctors who are removed from this computer. */
export function forgetRecentPatients(doctors: readonly DoctorCode[]): void {
  const recent = listRecentPatients();
  const others = recent.filter(({ doctorCode }) => !doctors.some((doctor) => doctor === doctorCode));
  if (others.length < recent.length) storeRecentPatients(others);
}

type Searcher = Pick<Call, 'db' | 'doctor' | 'user'>;
const searchesKey = ({ user }: Searcher) => `patient-searches/${user?.userId ?? 0}`;

/** What this user searched for last and found. */
export const listSearches = (searcher: Searcher): string[] =>
  z
    .array(z.string())
    .catch([])
    .parse(readJsonSetting(searcher.db, searchesKey(searcher)));

export function addSearch(searcher: Searcher, search: string): void {
  const others = listSearches(searcher).filter((before) => before !== search);
  storeSetting(searcher.db, searchesKey(searcher), JSON.stringify([search, ...others].slice(0, 5)));
  announce('recentPatients', searcher.doctor);
}

interface CurrentPatient {
  doctorCode: DoctorCode;
  patientId: number;
}
/** The patient that each window shows, and whose account it has open. The window that changed last comes last. */
const shown = new Map<string, CurrentPatient & { account: DoctorCode | null }>();

export function setCurrentPatient(window: string, patient: CurrentPatient | null): void {
  shown.delete(window);
  if (patient) shown.set(window, { ...patient, account: sessionOf(window).doctor });
}

/**
 * The patient whom the person has in front of him, for helpers that work beside the window. Read him with the rights of
 * that window. Once it has left the doctor's account, it shows nobody.
 */
export function getCurrentPatientOfWindow(): (CurrentPatient & { window: string }) | null {
  const [window, patient] = [...shown].at(-1) ?? [];
  if (!window || !patient || sessionOf(window).doctor !== patient.account) return null;
  return { window, doctorCode: patient.doctorCode, patientId: patient.patientId };
}
