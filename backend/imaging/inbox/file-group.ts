import { readFileSync } from 'node:fs';
import { IMAGING_LABEL } from '#shared/labs/type-words.ts';
import type { Database, DoctorData } from '../../core/database.ts';
import {
  createFileNotification,
  findStoredFile,
  getFileData,
  markNoticesOfFiles,
  type NewDocument,
  type StoredFileRef,
  storeDocument,
  updateFileData,
} from '../../files/files.ts';
import { printReport } from '../studies/print-report.ts';
import type { Arrival, GroupContent, ImageSource } from './arrival.ts';
import { areKnown, listReportsOf, rememberKeys } from './keys.ts';
import { logImaging } from './log.ts';
import { matchImagePatient } from './match-patient.ts';

/** Stores the documents of a group that was read. Whatever is stored already is left out, so it may run again. */
export async function fileGroup(
  data: DoctorData,
  source: ImageSource,
  content: GroupContent,
  signal: AbortSignal,
): Promise<void> {
  for (const { keys, reason } of content.refused ?? []) {
    logImaging(`${source} ${keys.join(', ')}: rejected — ${reason}`);
    data.db.transaction(() => rememberKeys(data.db, source, keys, null));
  }
  for (const arrival of content.arrivals) await fileArrival(data, source, arrival, signal);
}

async function fileArrival(
  data: DoctorData,
  source: ImageSource,
  arrival: Arrival,
  signal: AbortSignal,
): Promise<void> {
  const { keys, name, content } = arrival;
  const bytes = content instanceof Uint8Array ? content : await printReport(content, { signal });
  const { note } = await storeDocument(data, imageDocument(data, source, arrival, bytes));
  logImaging(`${source} ${name} (${keys.length} images, ${keys[0]}): ${note}`);
}

export interface FiledImage {
  /** Null for an image that waits among the incoming documents. */
  patientId: number | null;
  /** It was stored before, so nothing has come. */
  isHere?: boolean;
  note: string;
}

interface ImageImport {
  /** Somebody has decided whose the image is. */
  patientId?: number | undefined;
  /** Somebody wants it a second time. */
  isAgain?: boolean;
}

/** An image's document, to be stored. Old ones that an import brings are no news. */
export function imageDocument(
  data: DoctorData,
  source: ImageSource,
  { keys, name, takenAt, sourcePath, person }: Omit<Arrival, 'content'>,
  bytes: NewDocument<unknown>['parts'][number]['bytes'],
  imported?: ImageImport,
): NewDocument<FiledImage> {
  const { db } = data;
  const { patientId: decided, isAgain } = imported ?? {};
  return {
    source,
    parts: [{ name, bytes }],
    details: { createdAt: takenAt, contentType: IMAGING_LABEL },
    place([image], insert) {
      if (!isAgain && areKnown(db, source, keys))
        return { patientId: null, isHere: true, note: 'already imported, skipped' };
      const { patientId, note } = decided
        ? { patientId: decided, note: `linked to patient #${decided} by the user` }
        : matchImagePatient(db, person);
      const stored =
        patientId !== null
          ? !isAgain && findInRecord(db, source, { keys, takenAt }, patientId)
          : source === 'sidexis' && takenAt && findSameImage(data, takenAt, image!.path);
      if (stored) {
        for (const [index, key] of keys.entries()) rememberKeys(db, source, [key], stored[index]!);
        return { patientId, isHere: true, note: `already stored, skipped — ${note}` };
      }
      const reports = source === 'dicom' ? keys.flatMap((key) => listReportsOf(db, key)) : [];
      const elsewhere = reports.filter((report) => patientId === null || report.patientId !== patientId);
      // Without a patient, somebody has to look at it.
      const notify = imported ? 'read' : 'unread';
      const fileId = insert({ patient: patientId, notify: patientId === null ? notify : undefined });
      if (sourcePath) db.run`UPDATE files SET source_path = ${sourcePath} WHERE id = ${fileId}`;
      rememberKeys(db, source, keys, fileId);
      for (const id of new Set(elsewhere.map((report) => report.id))) returnReport(data, id);
      return { patientId, note: `imported as file #${fileId} — ${note}` };
    },
  };
}

/**
 * Finds the documents that hold these images in a patient's record. A study comes again after its name was corrected,
 * and a panorama whenever it is exported.
 */
function findInRecord(
  db: Database,
  source: ImageSource,
  { keys, takenAt }: Pick<Arrival, 'keys' | 'takenAt'>,
  patientId: number,
): number[] | null {
  const found = keys.flatMap((key) => {
    if (source === 'dicom')
      return listReportsOf(db, key).find((report) => report.patientId === patientId)?.id ?? [];
    if (source !== 'sidexis' || !takenAt) return [];
    return (
      db.value<number>`SELECT id FROM files
        WHERE patient_id = ${patientId} AND source = 'sidexis' AND created_at = ${takenAt}` ?? []
    );
  });
  return found.length === keys.length ? found : null;
}

/** Without a patient, the time alone could be that of somebody else's image. It may have been filed since. */
function findSameImage({ db, doctor }: DoctorData, takenAt: string, path: string): number[] | null {
  const sameTime = db.all<StoredFileRef & { id: number }>`
    SELECT id, uuid, type FROM files
    WHERE source = 'sidexis' AND created_at = ${takenAt} AND parent_id IS NULL`;
  const found = sameTime.find((file) => {
    const stored = findStoredFile(doctor, file);
    return stored && readFileSync(stored).equals(readFileSync(path));
  });
  return found ? [found.id] : null;
}

const RENAMED = 'Renvoyé par l’appareil sous un autre nom';

/** The device names somebody else for a study now, so its first report may lie in the wrong record: somebody has to look. */
function returnReport(data: DoctorData, fileId: number): void {
  const lines = getFileData(data.db, fileId)?.description?.split('\n') ?? [];
  if (!lines.includes(RENAMED)) updateFileData(data, fileId, { description: [...lines, RENAMED].join('\n') });
  if (data.db.value`SELECT 1 FROM notifications WHERE file_id = ${fileId}`)
    markNoticesOfFiles(data, [fileId], false);
  else createFileNotification(data, fileId, false);
}
