import type { LabReport } from '#shared/labs/report.ts';
import type { DoctorCode } from '../core/data/doctor-code.ts';
import type { Database, DoctorData } from '../core/database.ts';
import { askWorker } from '../core/processes/worker.ts';
import { resolveStoredFile } from '../files/files.ts';
import type { tasks } from './reports.worker.ts';

export const reportReader = askWorker<typeof tasks>('labs-reports');

const CACHED_REPORTS = 2000;
/** Keyed by the stored path, which holds the uuid. New bytes get a new uuid, so an entry is never stale. */
const cache = new Map<string, LabReport | null>();

/** Returns the report in a stored XML file, or null if its bytes are missing or malformed. Don't change it: it is cached. */
export async function storedLabReport(
  doctor: DoctorCode,
  file: Parameters<typeof resolveStoredFile>[1],
): Promise<LabReport | null> {
  const path = await resolveStoredFile(doctor, file);
  if (!path) return null;
  const report = cache.has(path) ? cache.get(path)! : await reportReader.readPath(path);
  cache.delete(path);
  cache.set(path, report);
  if (cache.size > CACHED_REPORTS) cache.delete(cache.keys().next().value!);
  return report;
}

/** For an XML that an earlier version couldn't read: its values are offered beside the document from now on. */
export const offerValues = (db: Database, xmlId: number): void =>
  void db.run`UPDATE files SET regibox_has_lab_data = 1
    WHERE regibox_has_lab_data = 0 AND id IN (${xmlId}, (SELECT parent_id FROM files WHERE id = ${xmlId}))`;

/** Lists a patient's lab reports as JSON texts, newest first. Older results have no XML, and hold theirs in `content`. */
export async function listPatientAnalyses({ db, doctor }: DoctorData, patientId: number) {
  const rows = db.all<{ id: number; uuid: Buffer | null; type: string | null; content: string | null }>`
    SELECT id, uuid, type, content FROM files WHERE patient_id = ${patientId}
      AND (content_type = 1 OR (type = 'xml' AND regibox_has_lab_data = 1)) ORDER BY id DESC`;
  const xmlRows = rows.filter(({ type }) => type === 'xml');
  if (!xmlRows.length) return rows.flatMap(({ id, content }) => (content === null ? [] : { id, content }));
  const reports = await Promise.all(xmlRows.map((row) => storedLabReport(doctor, row)));
  return xmlRows.flatMap(({ id }, index) =>
    reports[index]?.sections.length ? { id, content: JSON.stringify(reports[index]) } : [],
  );
}
