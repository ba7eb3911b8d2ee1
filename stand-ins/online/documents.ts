/*
 * Keeps the documents that doctors send to patients and hands out the notes that patients write to
 * doctors. Incoming content is opened with the patient's keys, so a document sealed for another
 * key is refused before it is stored. Notes take the other direction: writeNote seals the text for
 * the doctor, stores the pictures sealed under keys of their own, and the note routes return these
 * sealed parts as they are. Documents live on the backend, notes in a map beside it.
 */
import { createHash, randomBytes } from 'node:crypto';
import { json } from '../harness.ts';
import type { AppAccount, Backend, RegisteredDoctor } from './backend.ts';
import { openFor, sealFor, sealWith } from './cipher.ts';
import { bodyOf, forSignedDoctors, type Routes, refusal } from './routes.ts';
import { storedFiles } from './storage.ts';

export interface PatientDocument {
  id: number;
  doctorId: number;
  accountId: number;
  shelf: 'files' | 'prescriptions';
  requestKey: string;
  /** Its open fields, and the sealed ones as the patient reads them. */
  fields: Record<string, unknown>;
  /**
   * Holds the opened bytes, or null when the document came without sealed content.
   */
  content: Buffer | null;
}

interface Note {
  id: number;
  accountId: number;
  doctorId: number;
  sealed: string;
  /**
   * The picture itself is not here: folder and storageFileId lead to it in storedFiles, and the
   * wrapped key opens it.
   */
  files: { storageFileId: number; type: string; keyWrappedForDoctor: string; folder: string }[];
}
/**
 * Keyed by backend, so that two backends don't share notes and the notes can go when their backend
 * does.
 */
const notesOf = new WeakMap<Backend, Note[]>();

/** The documents that practices send to patients' apps, and the notes that come back. */
export function documentRoutes(backend: Backend): Routes {
  const { documents } = backend;
  const accountOf = (id: string | undefined) => backend.accounts.find((each) => each.id === Number(id));
  // An unknown account matches no note. The list of notes is then empty rather than a 404.
  const notesFrom = (account: AppAccount | undefined, doctor: RegisteredDoctor) =>
    (notesOf.get(backend) ?? []).filter(
      ({ accountId, doctorId }) => accountId === account?.id && doctorId === doctor.id,
    );

  // Builds the handler for one shelf, so files and prescriptions share their checks and differ in
  // the list of allowed types.
  const register =
    (shelf: PatientDocument['shelf']): Routes[string] =>
    (request, doctor) => {
      const account = accountOf(request.params.account);
      if (!account) return refusal(404, 'Patient not found', 'not_found');
      const { request_key, encrypted_data, encrypted_content, ...fields } = bodyOf(request);
      // A repeated request key gets the first document's id and the patient isn't notified again.
      // Documents without a key are added each time.
      const known = documents.find(({ requestKey }) => requestKey && requestKey === request_key);
      if (known) return json({ id: known.id });
      if (shelf === 'prescriptions' && !['medication', 'analysis', 'text'].includes(fields.type))
        return refusal(400, 'Unknown type');
      let content: Buffer | null = null;
      try {
        // The second field counts only when the first is null or absent; an empty first one leaves
        // content null.
        const sealed = encrypted_data ?? encrypted_content;
        if (sealed) content = openFor(account, sealed);
      } catch {
        // openFor throws when the authentication tag doesn't fit, as happens when the sender used
        // a key that isn't this account's. The code tells the sender which key is at fault.
        return refusal(422, 'Not sealed for this patient', 'stale_patient_key');
      }
      const place = { doctorId: doctor!.id, accountId: account.id, shelf, requestKey: request_key };
      documents.push({ id: backend.nextId(), ...place, fields, content });
      backend.notifyPatient(account, `new document (${fields.type ?? fields.file_extension})`);
      return json({ id: documents.at(-1)!.id });
    };
  const withdraw =
    (shelf: PatientDocument['shelf']): Routes[string] =>
    (request, doctor) => {
      const { file_id, prescription_id } = bodyOf(request);
      // All four must agree, so a doctor can withdraw only his own documents, from the right
      // patient and shelf. The id in the body has to be a number, since it is compared without
      // conversion.
      const index = documents.findIndex(
        (each) =>
          each.id === (shelf === 'files' ? file_id : prescription_id) &&
          each.shelf === shelf &&
          each.doctorId === doctor!.id &&
          each.accountId === Number(request.params.account),
      );
      if (index < 0) return refusal(404, 'Document not found', 'not_found');
      documents.splice(index, 1);
      backend.notifyPatient(accountOf(request.params.account)!, 'a document was withdrawn');
      return json({ success: true, deleted_child_ids: [] });
    };

  return forSignedDoctors({
    'GET /calendar/doctor-patients/:account/key': ({ params }) => {
      const account = accountOf(params.account);
      // An account without a recorded key version counts as version 1.
      return account
        ? json({ public_key: account.publicKey, key_version: backend.chat.keyVersions.get(account.id) ?? 1 })
        : refusal(404, 'Patient not found', 'not_found');
    },
    'POST /calendar/doctor-patients/:account/files': register('files'),
    'DELETE /calendar/doctor-patients/:account/files': withdraw('files'),
    'POST /calendar/doctor-patients/:account/prescriptions': register('prescriptions'),
    'DELETE /calendar/doctor-patients/:account/prescriptions': withdraw('prescriptions'),

    'GET /calendar/doctor-patients/:account/consultation-notes': ({ params }, doctor) => {
      const notes = notesFrom(accountOf(params.account), doctor!);
      // Files of all notes come in one flat list. Each carries its noteId, which the route for a
      // single file needs in its path.
      return json({
        success: true,
        hasNotes: notes.length > 0,
        notes: notes.map(({ sealed }) => ({ content_encrypted_for_doctor: sealed, appointment_id: null })),
        files: notes.flatMap(({ id, files }) =>
          files.map(({ storageFileId, type }) => ({
            ...{ id: storageFileId, storageFileId, noteId: id, type },
            ...{ isImage: type === 'png', hasEncryptedContent: true },
          })),
        ),
      });
    },
    'GET /calendar/doctor-patients/:account/notes/:note/files/:file': ({ params }, doctor) => {
      const note = notesFrom(accountOf(params.account), doctor!).find(({ id }) => id === Number(params.note));
      const file = note?.files.find(({ storageFileId }) => storageFileId === Number(params.file));
      if (!file) return refusal(404, 'File not found', 'not_found');
      // Returns no bytes of the picture, just what is needed to fetch and open it: the wrapped
      // key, and the folder as patient_storage_hash.
      return json({
        success: true,
        file: {
          ...{ storage_file_id: file.storageFileId, file_extension: file.type },
          ...{ key_wrapped_for_doctor: file.keyWrappedForDoctor, patient_storage_hash: file.folder },
        },
      });
    },
  });
}

/** A patient writes a note for a doctor, with pictures. */
export function writeNote(
  backend: Backend,
  account: AppAccount,
  doctor: RegisteredDoctor,
  text: string,
  pictures: Uint8Array[] = [],
): void {
  // The hash is taken over the base64 text of the public key, not its bytes. Pictures of one
  // account share a folder as long as its key stays the same.
  const folder = createHash('sha256').update(account.publicKey).digest('hex');
  const files = pictures.map((picture) => {
    // A fresh key for each picture, 32 bytes long because AES-256 asks for that.
    const [storageFileId, key] = [backend.nextId(), randomBytes(32)];
    storedFiles.set(`/v2/patients/note-files/${folder}/${storageFileId}`, sealWith(key, picture));
    // Only the small key is sealed for the doctor: 1 version byte + 32 sender key + 12 nonce + 16
    // tag + 32 key = 93 bytes, or 124 characters in base64. The doctor must have a public key by
    // now, or sealing throws.
    return { storageFileId, type: 'png', folder, keyWrappedForDoctor: sealFor(doctor.publicKey!, key) };
  });
  const note = {
    ...{ id: backend.nextId(), accountId: account.id, doctorId: doctor.id },
    ...{ sealed: sealFor(doctor.publicKey!, Buffer.from(text)), files },
  };
  notesOf.set(backend, [...(notesOf.get(backend) ?? []), note]);
}
