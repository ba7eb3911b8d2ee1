/*
 * Turns scanned images or a PDF into PDF/A-1b, files it as a document of the patient and links it
 * to the course through scanFileId. Reading goes the other way, from the course to the document
 * and its bytes as base64. The slow conversion comes before the storing, so a failed one leaves
 * the course untouched.
 */
import { readFile } from 'node:fs/promises';
import { localDay } from '#shared/dates.ts';
import type { OrdonnanceRecord } from '#shared/healthnet/records.ts';
import type { DoctorData } from '../../core/database.ts';
import { convertToPdfA1b } from '../../documents/documents.ts';
import { readDocument, storeDocument } from '../../files/files.ts';
import { buildScannedPagesPdf } from '../../scanning/scanning.ts';
import { refuseHealthNet } from '../healthnet-operation.ts';
import { changeCourse, requireCourse, requireEditable, updateReadiness } from './courses.ts';

const TITLE = 'Ordonnance médicale : Diététique';

/** Stores the scanned prescription in the form that the CNS takes: PDF/A-1b. */
export async function storeOrdonnanceScan(
  here: DoctorData,
  id: number,
  { images, pdfBase64 }: { images: readonly string[]; pdfBase64: string },
): Promise<OrdonnanceRecord> {
  // Checked first, so that no conversion is started for a course that can't be edited.
  const { patientId } = requireEditable(here.db, id);
  if (!images.length && !pdfBase64) refuseHealthNet('scan');
  // The cause goes to the log, while the user gets the 'pdfa' refusal.
  const bytes = await pdfA(images, pdfBase64).catch((error: Error) => {
    console.error('[healthnet] PDF/A conversion failed', error.message);
    return refuseHealthNet('pdfa');
  });
  return storeDocument(here, {
    source: 'scan',
    parts: [{ name: `Ordonnance dietetique ${localDay()}.pdf`, type: 'pdf', bytes }],
    patient: patientId,
    details: { title: TITLE },
    place(_, insert) {
      // Checked again, because the course may have changed during the awaited conversion. The scan
      // is linked before updateReadiness, which has to see it.
      requireEditable(here.db, id);
      changeCourse(here, id, { scan_file_id: insert() });
      return updateReadiness(here, id);
    },
  });
}

async function pdfA(images: readonly string[], pdfBase64: string): Promise<Uint8Array> {
  // Images win if both are given, and become one PDF. In decoded, text without a comma gives index
  // -1, so the slice starts at 0 and keeps everything.
  const pdf = images.length ? await buildScannedPagesPdf(images.map(decoded)) : decoded(pdfBase64);
  return convertToPdfA1b(pdf, { title: TITLE });
}

/** Takes base64 with or without the head of a data URL. */
const decoded = (text: string): Buffer => Buffer.from(text.slice(text.indexOf(',') + 1), 'base64');

export async function readOrdonnanceScan(here: DoctorData, id: number): Promise<{ base64: string }> {
  const { scanFileId } = requireCourse(here.db, id);
  const { path } = await readDocument(here, scanFileId ?? refuseHealthNet('scan'));
  return { base64: (await readFile(path)).toString('base64') };
}
