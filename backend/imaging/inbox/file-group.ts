import type { DoctorData } from '../../core/database.ts';
import { storeDocument } from '../../files/files.ts';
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
  const { db } = data;
  const { keys, name, content, takenAt, sourcePath } = arrival;
  const bytes = content instanceof Uint8Array ? content : await printReport(content, { signal });
  const note = await storeDocument(data, {
    source,
    parts: [{ name, bytes }],
    details: { createdAt: takenAt },
    place(_, insert) {
      if (areKnown(db, source, keys)) return 'already imported, skipped';
      const { patientId, note } = matchImagePatient(db, arrival.person);
      // Without a patient, somebody has to look at it.
      const fileId = insert({ patient: patientId, notify: patientId === null ? 'unread' : undefined });
      if (sourcePath) db.run`UPDATE files SET source_path = ${sourcePath} WHERE id = ${fileId}`;
      rememberKeys(db, source, keys, fileId);
      return `imported as file #${fileId} — ${note}`;
    },
  });
  logImaging(`${source} ${name} (${keys.length} images, ${keys[0]}): ${note}`);
}
