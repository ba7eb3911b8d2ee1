/*
 * Answers the calls about the patient app: reading consultation notes, filing a note's file in the
 * record, and sending documents on behalf of other programs. Each operation asks for the same
 * permission. The two uploads go through one helper that registers the document with the service
 * at once, without a row in patient_app_copies or an outbox task. For a file, the caller then
 * reports the id it got through mark-file-uploaded, which records the copy. The preview at the end
 * loads a note's file without storing it.
 */
import { randomUUID } from 'node:crypto';
import { z } from 'zod';
import { mediaTypeOf } from '#shared/files/file-types.ts';
import type { MobileDocumentCategory } from '#shared/files/mobile-categories.ts';
import { file } from '../core/calls/bytes.ts';
import { number, oneOf, rowId } from '../core/calls/fields.ts';
import type { DoctorData } from '../core/database.ts';
import { operation } from '../core/operation.ts';
import { Refusal, refuse } from '../core/refusal.ts';
import {
  findSameDocument,
  isMobileDocumentCategoryShared,
  type previewSources,
  storeDocument,
} from '../files/files.ts';
import { extractSecretPublicKeyFromSeed } from '../online/online.ts';
import { recordCopy } from './copies.ts';
import { getPatientConsultationNotes, loadAppointmentNoteFile } from './notes.ts';
import { type Content, registerCopy, type Shelf } from './service.ts';

const needs = 'patients.profile';
/**
 * Translates the type in a request into the category whose sharing the doctor can switch off: an
 * "analysis" is skipped when "analyses" isn't shared.
 */
const categoryOfType = { medication: 'medications', analysis: 'analyses', text: 'texts' } as const;

/**
 * "skipped" means that nothing was attempted, "error" that sending was tried and failed. Only the
 * successful form has an id, which is how the operations below tell them apart.
 */
type Uploaded =
  { success: true; id: number } | { success: false; skipped: true } | { success: false; error: string };

/** For other programs, which send a document at once and keep its id themselves. */
async function uploadNow(
  here: DoctorData,
  patientId: number,
  category: MobileDocumentCategory,
  shelf: Shelf,
  content: Content,
): Promise<Uploaded> {
  const account = here.db.value<
    number | null
  >`SELECT backend_patient_id FROM patients WHERE id = ${patientId}`;
  // Besides deciding whether to send, this constant lets TypeScript treat the account as a number
  // once canSend has been checked.
  const canSend = account && extractSecretPublicKeyFromSeed(here.db);
  if (!canSend || !isMobileDocumentCategoryShared(here.db, category))
    return { success: false, skipped: true };
  try {
    // The key is new for each call and isn't stored, so a later call can't ask for this copy again
    // by its key.
    const id = await registerCopy(here, shelf, account, randomUUID(), content);
    return id ? { success: true, id } : { success: false, error: 'Patient public key not found' };
  } catch (error) {
    // A refusal becomes an ordinary answer with its code, which the other program can read.
    // Anything else is unexpected and is thrown on.
    if (error instanceof Refusal) return { success: false, error: error.code };
    throw error;
  }
}

export const patientAppOperations = {
  'get-consultation-notes': operation('GET patients/:patientId/consultation-notes', {
    needs,
    input: { patientId: rowId },
    run: ({ patientId }, call) => getPatientConsultationNotes(call, patientId),
  }),

  /** It keeps no notice, and isn't sent back to the patient. */
  'save-consultation-note-file': operation(
    'POST patients/:patientId/consultation-notes/:noteId/files/:fileId',
    {
      needs,
      once: true,
      status: 201,
      seconds: 60,
      input: { patientId: rowId, noteId: rowId, fileId: rowId },
      async run({ patientId, noteId, fileId }, call) {
        const { bytes, type } = await loadAppointmentNoteFile(call, patientId, noteId, fileId);
        // The name is built from the ids alone, so the same file gets the same name each time,
        // such as note-12-34.png for file 34 of note 12.
        const part = { name: `note-${noteId}-${fileId}.${type}`, bytes };
        // The search for an equal document runs after the download, so it also finds one filed in
        // the meantime. Its id is then returned and insert isn't called.
        return storeDocument(call, {
          source: 'from-patient',
          parts: [part],
          patient: patientId,
          // A colleague may have filed it already.
          place: (_, insert) =>
            call.once(() => ({ id: findSameDocument(call, patientId, part) ?? insert() })),
        });
      },
    },
  ),

  'mark-file-uploaded': operation('POST files/:fileId/mark-uploaded', {
    needs,
    input: { fileId: rowId, backendFileId: number.nullish().catch(null) },
    refusals: { invalid_input: [400, { success: false, error: 'Invalid file id' }] },
    // A missing or malformed backendFileId arrives as null. That clears the file's mark instead of
    // being refused, whereas a bad fileId is answered with status 400.
    run({ fileId, backendFileId }, call) {
      recordCopy(call, fileId, backendFileId ?? null);
      return { success: true };
    },
  }),
  'upload-lab-content': operation('POST files/patient/:patientId/lab-content', {
    needs,
    seconds: 70,
    largeInput: true,
    input: { patientId: rowId, contentJson: z.string().min(1) },
    refusals: { invalid_input: [400, { success: false, error: 'Missing contentJson' }] },
    // The text is only checked for not being empty and is passed on as it came, without being
    // parsed. A skipped or failed upload is returned as a normal answer with success false.
    async run({ patientId, contentJson: text }, call) {
      const content = {
        open: { file_extension: 'xml', has_lab_content: true },
        sealed: { encrypted_content: { text } },
      };
      const answer = await uploadNow(call, patientId, 'regiboxLabData', 'files', content);
      return 'id' in answer ? { success: true, backendFileId: answer.id } : answer;
    },
  }),
  'upload-prescription': operation('POST prescriptions/patient/:patientId/encrypted', {
    needs,
    seconds: 70,
    input: {
      patientId: rowId,
      prescriptionData: z.record(z.string(), z.unknown()),
      prescriptionType: oneOf('medication', 'analysis', 'text'),
    },
    // The prescription's fields aren't checked one by one: the whole record is sealed as a single
    // JSON text, while its type stays in the open part.
    async run({ patientId, prescriptionData, prescriptionType: type }, call) {
      const content = {
        open: { type },
        sealed: { encrypted_data: { text: JSON.stringify(prescriptionData) } },
      };
      const answer = await uploadNow(call, patientId, categoryOfType[type], 'prescriptions', content);
      return 'id' in answer ? { success: true, backendPrescriptionId: answer.id } : answer;
    },
  }),
};

/** A file that the patient added to a note. */
export const appointmentNotePreview: Parameters<typeof previewSources.add>[0][string] = async (
  { patientId, noteUuid, fileUuid },
  here,
) => {
  // Despite their names, both values must be plain digits, as the list of notes supplies them.
  // "34" becomes 34, while "34a" or an empty string becomes 0, which the next line refuses
  // together with a missing patient.
  const [noteId, fileId] = [noteUuid, fileUuid].map((typed) => (/^\d+$/.test(typed) ? Number(typed) : 0));
  if (!patientId || !noteId || !fileId) refuse('invalid_input');
  const { bytes, type } = await loadAppointmentNoteFile(here, patientId, noteId, fileId);
  // The type decides both the media type and whether the browser may show the file. An unknown or
  // empty type is downloaded, and so is "PNG", because the check accepts lower case only.
  return file(bytes, { type: mediaTypeOf(type), name: `note.${type}`, download: !isShown(type) });
};

/** The file comes from a stranger: only pictures and PDFs are shown, the rest is saved. */
const isShown = (type: string) => /^(jpe?g|png|gif|webp|pdf)$/.test(type);
