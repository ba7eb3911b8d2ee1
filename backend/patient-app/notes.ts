/*
 * Fetches a patient's consultation notes and their files from the online service and opens them
 * with the doctor's private key. Both exported functions first turn the local patient id into an
 * app account, then ask the backend and read its untyped answer through small helpers that replace
 * unexpected values with empty ones. The list of notes carries the note and file ids with which a
 * single file is loaded later. Nothing is written to the database here.
 */
import { asObject } from '#shared/json.ts';
import type { NoteFile, PatientAppNotes } from '#shared/patient-app/notes.ts';
import type { DoctorData } from '../core/database.ts';
import { Refusal, refuse } from '../core/refusal.ts';
import {
  callOnlineService,
  extractSecretPublicKeyFromSeed,
  getDoctorKeyPair,
  open,
  openContent,
  sendBackendRequest,
} from '../online/online.ts';

/* What patients write to the doctor in their app. It is sealed for the doctor. */

export const noNotes: PatientAppNotes = {
  hasPatientKey: false,
  appointmentId: null,
  text: null,
  unreadable: 0,
  files: [],
};

const accountOf = ({ db }: DoctorData, patientId: number) =>
  db.value<number | null>`SELECT backend_patient_id FROM patients WHERE id = ${patientId}`;
const textOf = (value: unknown) => (typeof value === 'string' ? value : '');

export async function getPatientConsultationNotes(
  here: DoctorData,
  patientId: number,
): Promise<PatientAppNotes> {
  const account = accountOf(here, patientId);
  // Without a linked account or a doctor's key there is nothing to ask for, so no request goes
  // out.
  if (!account || !extractSecretPublicKeyFromSeed(here.db)) return noNotes;
  const answer = asObject(
    await sendBackendRequest(here, { path: `/calendar/doctor-patients/${account}/consultation-notes` }),
  );
  if (!answer.success) return noNotes;
  // A successful answer without notes still reports the patient's key, unlike the empty result for
  // a failed one.
  if (!answer.hasNotes) return { ...noNotes, hasPatientKey: true };
  const { privateKey } = getDoctorKeyPair(here.db)!;
  const notes = rowsOf(answer.notes);
  // Notes without text drop out here, so they don't count as unreadable below.
  const sealed = notes.map((note) => textOf(note.content_encrypted_for_doctor)).filter(Boolean);
  // Each text is opened on its own, so one sealed for earlier keys doesn't hide the others: of two
  // sealed texts with one failure, one is shown and unreadable is 1.
  const texts = sealed.flatMap((text) => {
    try {
      return String(open(text, privateKey).plaintext);
    } catch {
      return [];
    }
  });
  const unreadable = sealed.length - texts.length;
  if (unreadable) console.warn(`[patient-app] ${unreadable} notes can't be opened with the doctor's key`);
  // Takes the first note that has a positive id. A missing id becomes NaN or 0 and is passed over:
  // null, 0, 17 gives 17.
  const appointmentId = notes.map((note) => Number(note.appointment_id)).find((id) => id > 0);
  return {
    hasPatientKey: true,
    appointmentId: appointmentId ?? null,
    text: texts.join('\n\n') || null,
    unreadable,
    files: rowsOf(answer.files).map(
      (file): NoteFile => ({
        uuid: String(file.storageFileId),
        noteUuid: String(file.noteId),
        type: textOf(file.type),
        isImage: file.isImage === true,
      }),
    ),
  };
}

/** Returns the bytes of a file that a patient added to a note, and its type. */
export async function loadAppointmentNoteFile(
  here: DoctorData,
  patientId: number,
  noteId: number,
  fileId: number,
): Promise<{ bytes: Buffer; type: string }> {
  const account = accountOf(here, patientId) ?? refuse('File not found');
  const answer = asObject(
    await sendBackendRequest(here, {
      path: `/calendar/doctor-patients/${account}/notes/${noteId}/files/${fileId}`,
    }),
  );
  const file = asObject(answer.file);
  if (!answer.success || !answer.file) refuse('File not found');
  const storageId = Number(file.storage_file_id ?? fileId);
  const { privateKey } = getDoctorKeyPair(here.db) ?? refuse('Doctor secret public key not found');
  const type = textOf(file.file_extension) || textOf(file.file_type);
  const [wrappedKey, folder] = [textOf(file.key_wrapped_for_doctor), textOf(file.patient_storage_hash)];
  // A file comes in one of two forms. With both a wrapped key and a folder, the doctor's key opens
  // the content key, which opens the file. If either is missing, the file lies in the doctor's own
  // folder, sealed directly for the doctor's key.
  if (wrappedKey && folder) {
    const contentKey = open(wrappedKey, privateKey).plaintext;
    if (contentKey.length !== 32) refuse('File not found');
    const sealed = await readStored(`patients/note-files/${encodeURIComponent(folder)}/${storageId}`);
    return { bytes: openContent(sealed, contentKey), type };
  }
  const sealed = await readStored(
    `doctors/note-files/${extractSecretPublicKeyFromSeed(here.db)}/${storageId}`,
  );
  // Version 1 carries the bytes as base64 text, so they are decoded; otherwise the plaintext is
  // the bytes already.
  const { version, plaintext } = open(sealed, privateKey);
  return { bytes: version === 1 ? Buffer.from(String(plaintext), 'base64') : plaintext, type };
}

/** Files from before the storage's second version lie at the path without it. */
async function readStored(path: string): Promise<string> {
  const read = async (place: string) => {
    const { ok, body } = await callOnlineService('onlineStorage', { path: place, timeoutMs: 30_000 });
    return ok ? String(body) : '';
  };
  // A refusal here only means trying the older path. Other errors reach the caller, and so does a
  // refusal from the second attempt.
  const current = await read(`/v2/${path}`).catch((error) =>
    error instanceof Refusal ? '' : Promise.reject(error),
  );
  return current || (await read(`/${path}`)) || refuse('File not found');
}

const rowsOf = (value: unknown) => (Array.isArray(value) ? value.map(asObject) : []);
