/*
 * Fetches a patient's attachment from the online storage and decrypts it on this computer. The
 * doctor's private key opens the file's own key, and that key opens the content. Whatever goes
 * wrong on the way ends in the same refusal, and the cause is written only to the log.
 */
import type { DoctorData } from '../../core/database.ts';
import { refuse } from '../../core/refusal.ts';
import { callOnlineService, getDoctorKeyPair, open, openContent } from '../../online/online.ts';

interface SealedFile {
  patientSecretPubKeyHash: string;
  storageFileId: number;
  /** The file's own key, sealed for the doctor. */
  keyWrappedForDoctor: string | null;
}

const KEY_BYTES = 32;

/** Downloads and opens a file that a patient attached to a booking request. */
export async function loadAppointmentAttachment({ db }: DoctorData, file: SealedFile) {
  const { patientSecretPubKeyHash: patient, storageFileId, keyWrappedForDoctor: wrapped } = file;
  try {
    // The key is checked before the download, since without it the content couldn't be opened.
    if (!wrapped) throw new Error('it has no key for the doctor');
    const { privateKey } = getDoctorKeyPair(db) ?? refuse('Doctor secret public key not found');
    const key = open(wrapped, privateKey).plaintext;
    if (key.length !== KEY_BYTES) throw new Error('its key has the wrong length');
    // The hash is encoded because it comes from the request and could hold a slash, which would
    // change the path.
    const path = `/patients/appointment-attachments/${encodeURIComponent(patient)}/${storageFileId}`;
    const { ok, status, headers, body } = await callOnlineService('onlineStorage', {
      path,
      timeoutMs: 30_000,
    });
    if (!ok) throw new Error(`the storage answered ${status}`);
    const mimeType = headers['content-type'] ?? 'application/octet-stream';
    // The bytes travel as base64 text, about a third longer than the file.
    return { success: true, mimeType, data: openContent(body, key).toString('base64') };
  } catch (error) {
    console.error('Failed to load appointment attachment:', (error as Error).message);
    return refuse('appointment_attachment_unavailable');
  }
}
