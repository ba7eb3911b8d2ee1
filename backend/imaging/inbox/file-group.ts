import type { DoctorData } from '../../core/database.ts';
import { type NewDocument, storeDocument } from '../../files/files.ts';
import { printReport } from '../studies/print-report.ts';
import type { Arrival, GroupContent, ImageSource } from './arrival.ts';
import { areKnown, rememberKeys } from './keys.ts';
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
  note: string;
}

/** An image's document, to be stored. Somebody may have decided whose it is, or wants it a second time. */
export function imageDocument(
  { db }: DoctorData,
  source: ImageSource,
  { keys, name, takenAt, sourcePath, person }: Omit<Arrival, 'content'>,
  bytes: NewDocument<unknown>['parts'][number]['bytes'],
  { patientId: decided, isAgain = false }: { patientId?: number | undefined; isAgain?: boolean } = {},
): NewDocument<FiledImage> {
  return {
    source,
    parts: [{ name, bytes }],
    details: { createdAt: takenAt },
    place(_, insert) {
      if (!isAgain && areKnown(db, source, keys))
        return { patientId: null, note: 'already imported, skipped' };
      const { patientId, note } = decided
        ? { patientId: decided, note: `linked to patient #${decided} by the user` }
        : matchImagePatient(db, person);
      // Without a patient, somebody has to look at it.
      const fileId = insert({ patient: patientId, notify: patientId === null ? 'unread' : undefined });
      if (sourcePath) db.run`UPDATE files SET source_path = ${sourcePath} WHERE id = ${fileId}`;
      rememberKeys(db, source, keys, fileId);
      return { patientId, note: `imported as file #${fileId} — ${note}` };
    },
  };
}
