/*
 * Serves the chat's files: sending one to a patient, reading one back as content, as JSON or as a
 * local copy, and filing one in a patient's record. The handlers mostly translate a request's
 * fields into arguments for sendFile and readChatFile, which do the sealing and the transfer, and
 * shape what comes back. A file to send is either the upload or a document from the record, and
 * sourceOf decides which. Whatever reaches into a patient's record demands the 'patients.profile'
 * permission first.
 */
import { buffer } from 'node:stream/consumers';
import { z } from 'zod';
import { MAX_CHAT_FILE_BYTES } from '#shared/chat/chat.ts';
import { safePatientFileName } from '#shared/files/file-types.ts';
import { file } from '../core/calls/bytes.ts';
import { rowId, shortText, text, whole } from '../core/calls/fields.ts';
import { requirePermission } from '../core/calls/permission.ts';
import { type Call, operation } from '../core/operation.ts';
import { refuse } from '../core/refusal.ts';
import { findSameDocument, saveAs, storeDocument } from '../files/files.ts';
import { documentSignature } from '../printing/printing.ts';
import { listPatientDocuments } from '../record/record.ts';
import { type ChatFileSource, readChatFile, requireOwnCard, sendFile } from './files.ts';
import {
  changed,
  clientMsgId,
  conversation,
  lang,
  message,
  needs,
  refusals,
  senderRole,
  writtenAfter,
} from './inputs.ts';
import { syncSoon } from './sync.ts';

const fileMessage = { needs, refusals, seconds: 300, input: message } as const;
/**
 * Stands outside the table because 'save-chat-file-copy' below calls this same operation through
 * call.ask.
 */
const getChatFile = operation('GET chat/conversations/:backendPatientId/messages/:messageId/content', {
  ...fileMessage,
  run: async ({ backendPatientId, messageId }, call) => {
    const { name, type, bytes } = await readChatFile(call, backendPatientId, messageId);
    return file(bytes, { name, type });
  },
});

/**
 * The upload limit of 'send-chat-file' lies one byte above the chat's own. A file that is just too
 * large can so reach sendFile, which refuses it by name with 'chat_file_too_large'.
 */
export const chatFileOperations = {
  'send-chat-file': operation('POST chat/conversations/:backendPatientId/files', {
    needs,
    refusals,
    seconds: 300,
    upload: { maxBytes: MAX_CHAT_FILE_BYTES + 1, isOptional: true },
    input: {
      ...conversation,
      sender_role: senderRole,
      file_name: shortText.optional(),
      kind: shortText.optional(),
      document_id: rowId.optional(),
      addressee: whole.optional(),
      local_patient_id: rowId.optional(),
      caption: text().nullish(),
      lang,
      client_msg_id: clientMsgId,
      after: writtenAfter,
      media_group_id: z.uuid().nullish(),
    },
    run: async (input, call) => {
      const { backendPatientId: account, media_group_id, client_msg_id, sender_role } = input;
      const sent = await sendFile(call, {
        ...{ account, clientMsgId: client_msg_id, senderRole: sender_role, lang: input.lang },
        caption: input.caption ?? null,
        mediaGroupId: media_group_id ?? null,
        userId: call.user?.userId ?? null,
        after: input.after ?? null,
        source: await sourceOf(input, call),
      });
      // Reached only after sendFile has resolved, so a refused send leads neither to this nor to
      // the sync.
      changed(call, account);
      syncSoon(call); // The live events may be down.
      return { success: true, message: sent };
    },
  }),
  /** For other programs, whose answer is JSON. */
  'download-chat-file': operation('GET chat/conversations/:backendPatientId/messages/:messageId/file', {
    ...fileMessage,
    run: async ({ backendPatientId, messageId }, call) => {
      const { name, type, extension, bytes } = await readChatFile(call, backendPatientId, messageId);
      // Base64 writes 4 characters for every 3 bytes, so the answer is about a third larger than
      // the file.
      return { success: true, name, mime: type, extension, data: Buffer.from(bytes).toString('base64') };
    },
  }),
  'get-chat-file': getChatFile,
  /** To where the user of this computer chooses. */
  'save-chat-file-copy': operation('desktop', {
    needs: 'delegated',
    input: { ...message, name: shortText },
    run: async ({ name, ...place }, call) =>
      saveAs(
        {
          name: safePatientFileName(name),
          isUntrusted: true,
          // The file is fetched only when saveAs calls this. What remains of the input without the
          // name is just what the asked operation takes.
          open: async () => (await call.ask(getChatFile, place)).open().body,
        },
        call.language,
      ),
  }),
  'save-chat-file': operation(
    'POST chat/conversations/:backendPatientId/messages/:messageId/save-to-dossier',
    {
      ...fileMessage,
      once: true,
      input: { ...message, local_patient_id: rowId },
      run: async ({ backendPatientId, messageId, local_patient_id: patient }, call) => {
        requirePermission(call, 'patients.profile');
        // Comes before the download. Without it, a file from one person's conversation could be
        // filed in another person's record.
        requireOwnCard(call, backendPatientId, patient);
        const { name, extension, bytes } = await readChatFile(call, backendPatientId, messageId);
        // The search for an equal document and the insert run together inside call.once. When
        // findSameDocument has a match, its id is returned and insert is never called, so filing
        // the same file again adds no second document.
        return storeDocument(call, {
          source: 'from-patient',
          patient,
          parts: [{ name, type: extension ?? undefined, bytes }],
          // A colleague may have filed it already.
          place: ([stored], insert) =>
            call.once(() => ({
              success: true,
              fileId: findSameDocument(call, patient, { name: stored!.name, bytes }) ?? insert(),
            })),
        });
      },
    },
  ),
  'get-chat-signature-status': operation('GET chat/signature-status', {
    needs,
    reads: 'settings',
    // Answers only whether there is a signature, and doesn't hand it out.
    run: (_, { db }) => ({ hasSignature: documentSignature(db) !== null }),
  }),
  'get-chat-documents': operation('GET chat/dossier-documents/:patientId', {
    needs,
    refusals,
    reads: 'record',
    input: { patientId: rowId },
    run: ({ patientId }, call) => {
      requirePermission(call, 'patients.profile');
      return { success: true, types: listPatientDocuments(call, patientId) };
    },
  }),
};

/**
 * With a kind, these fields name a document in the record. Without one, only file_name matters.
 */
interface SourceInput {
  kind?: string;
  document_id?: number;
  addressee?: number;
  local_patient_id?: number;
  file_name?: string;
}

async function sourceOf(input: SourceInput, call: Call): Promise<ChatFileSource> {
  const { kind, document_id: documentId, local_patient_id: localPatientId, addressee, file_name } = input;
  // Without a kind the upload itself is the file. Nothing is read from the record then, so the
  // permission below isn't asked for.
  if (!kind) return { name: file_name ?? '', bytes: await buffer(call.upload) };
  requirePermission(call, 'patients.profile');
  // Both ids are required: one finds the document, the other is the card that readSource compares
  // with the account. As refuse throws, both count as numbers from here on.
  if (!documentId || !localPatientId) refuse('invalid_input', { field: 'document_id' });
  return { kind, documentId, addressee, localPatientId };
}
