/*
 * Sends files into a patient's conversation and reads back those of cached messages. On the way
 * out, sendFile turns the source into bytes, checks and seals them, posts them, and caches the
 * message with the storage place and the wrapped key. On the way back, readChatFile takes that
 * place and key from the cached row, fetches the sealed bytes and opens them with the doctor's
 * private key. A message must therefore be in the cache before its file can be read.
 */
import { readFile } from 'node:fs/promises';
import { type ChatMessage, MAX_CHAT_FILE_BYTES, type PracticeRole } from '#shared/chat/chat.ts';
import { extensionOfName, fileNameFor, mediaTypeOf } from '#shared/files/file-types.ts';
import { parseJson } from '#shared/json.ts';
import type { DoctorData } from '../core/database.ts';
import { Refusal, refuse } from '../core/refusal.ts';
import { callOnlineService, sendBackendRequest } from '../online/online.ts';
import { findPatientDocument } from '../record/record.ts';
import { type ChatFileInfo, messageRow } from './cache.ts';
import { conversationPath } from './conversation.ts';
import { accountOfCard } from './inbox.ts';
import { cipher, doctorKeys, reasonOf, statusOf, withPatientKey } from './keys.ts';
import type { ChatPayload } from './payload.ts';
import { cacheSent, sendOnce } from './sending.ts';

/**
 * The two shapes are told apart by whether they have bytes, so the first must never get a field of
 * that name.
 */
export type ChatFileSource =
  | { kind: string; documentId: number; addressee?: number; localPatientId: number }
  | { name: string; bytes: Uint8Array };

interface NewFile {
  account: number;
  clientMsgId: string;
  senderRole: PracticeRole;
  caption: string | null;
  lang: string;
  mediaGroupId: string | null;
  userId: number | null;
  after: number | null;
  source: ChatFileSource;
}

/**
 * Three minutes for one request. Reading may take that twice, once for each folder that
 * fetchSealed tries.
 */
const TRANSFER_MS = 180_000;

export async function sendFile(here: DoctorData, given: NewFile): Promise<ChatMessage> {
  const { account, clientMsgId, senderRole, lang, mediaGroupId, userId } = given;
  const caption = given.caption?.trim() || null;
  const { name, bytes } = await readSource(here, account, given.source);
  // Size is checked before sendOnce is entered, so a file that can't go out starts no send. A file
  // of exactly MAX_CHAT_FILE_BYTES is still accepted.
  if (!bytes.length) refuse('file_empty', { name });
  if (bytes.length > MAX_CHAT_FILE_BYTES) refuse('chat_file_too_large', { name });
  const extension = extensionOfName(name);
  const described = { name, size: bytes.length, mime: mediaTypeOf(extension) };
  return sendOnce(here, given, { body: '', senderRole, replyTo: null }, async (ifLost) => {
    const payload: ChatPayload = {
      v: 1,
      type: 'file',
      file: described,
      body: caption,
      lang,
      sender: { role: senderRole },
      client_msg_id: clientMsgId,
      sent_at: new Date().toISOString(),
    };
    // The same string is sealed for the doctor here and handed to fileBody with the patient's
    // public key, so both sides get the same payload, down to sent_at.
    const text = JSON.stringify(payload);
    const { publicKey: doctorKey } = doctorKeys(here);
    // The size is that of the plain bytes, not of the sealed ones.
    const sealed = { ...(await cipher.sealFile(bytes, doctorKey)), extension, size: bytes.length };
    const open = {
      content_for_doctor: await cipher.seal(text, doctorKey),
      sender_role: senderRole,
      client_msg_id: clientMsgId,
      ...(mediaGroupId && { media_group_id: mediaGroupId }),
    };
    // The body is built inside the callback because the key and its version must belong together.
    // If the callback runs again with another key, the body is made anew, while the doctor's part
    // stays as it was sealed above.
    const answer = await withPatientKey(here, account, async ({ publicKey, version }) =>
      sendBackendRequest(here, {
        path: conversationPath(account),
        method: 'POST',
        headers: { 'content-type': 'application/json' },
        body: await cipher.fileBody({ ...open, patient_key_version: version }, sealed, text, publicKey),
        timeoutMs: TRANSFER_MS,
        ifLost,
      }),
    ).catch((error) => refuseFile(error, name));
    const stored = storedFileOf(answer);
    // readChatFile needs the wrapped key and both storage values later. If the answer names no
    // storage place, these are cached as null and reading the file is refused as incomplete.
    const file = { ...described, extension, keyWrappedForDoctor: sealed.keyWrappedForDoctor, ...stored };
    const sent = { account, senderRole, lang, body: caption, userId, clientMsgId, mediaGroupId, file };
    return cacheSent(here, answer, sent);
  });
}

/**
 * Gives three known answers of the service a refusal of their own. Everything else is thrown on
 * unchanged, so a refusal raised earlier in the chain keeps its code.
 */
function refuseFile(error: unknown, name: string): never {
  const [status, reason] = [statusOf(error), reasonOf(error)];
  if (status === 413) refuse('chat_file_too_large', { name });
  if (status === 400 && reason === 'album_too_large') refuse('chat_album_too_large');
  if (status === 502 && reason === 'storage_unavailable') refuse('chat_storage_unavailable');
  throw error;
}

/**
 * The answer may hold the message directly or under message, and the two values in its file or
 * beside it. Object() turns null and undefined into an empty object, so a missing level gives
 * undefined instead of throwing. For example, { storage_file_id: 7 } gives '7' and a null hash.
 */
function storedFileOf(answer: unknown): Pick<ChatFileInfo, 'storageFileId' | 'patientStorageHash'> {
  const given = Object(answer);
  const message = Object(given.message ?? given);
  const file = Object(message.file);
  const id = file.storage_file_id ?? message.storage_file_id;
  const hash = file.patient_storage_hash ?? message.patient_storage_hash;
  return {
    storageFileId: id === undefined || id === null ? null : String(id),
    patientStorageHash: hash === undefined || hash === null ? null : String(hash),
  };
}

async function readSource(
  here: DoctorData,
  account: number,
  source: ChatFileSource,
): Promise<{ name: string; bytes: Uint8Array }> {
  // A name that is blank after trimming becomes 'document'.
  if ('bytes' in source) return { name: source.name.trim() || 'document', bytes: source.bytes };
  const { kind, documentId, addressee, localPatientId: patientId } = source;
  // Must come before the lookup, so that no document of a card with another account is opened.
  requireOwnCard(here, account, patientId);
  const document =
    findPatientDocument(here, { patientId, kind, documentId, addressee }) ??
    refuse('not_found', { reason: 'dossier_document_unavailable' });
  const { name, content } = await document.open();
  return { name, bytes: 'path' in content ? await readFile(content.path) : content };
}

/** A card's documents go to that person's own account, and his files to that card. */
export function requireOwnCard({ db }: DoctorData, account: number, patientId: number): void {
  // A card without a known account gives null, which equals no account number, so it is refused
  // too.
  if (accountOfCard(db, patientId) !== account) refuse('chat_other_patient');
}

export async function readChatFile(
  here: DoctorData,
  account: number,
  messageId: number,
): Promise<{ name: string; type: string; extension: string | null; bytes: Uint8Array }> {
  const row = messageRow(here.db, messageId) ?? refuse('not_found', { reason: 'message_not_cached' });
  if (row.backend_patient_id !== account) refuse('chat_other_patient');
  const info = parseJson(row.file_json) as ChatFileInfo | null | undefined;
  // Tested before the missing file, because ingest stores a deleted message without its file_json.
  // The other way round, the reason would be that it has no file.
  if (row.deleted_at) refuse('not_found', { reason: 'message_deleted' });
  if (!info) refuse('not_found', { reason: 'message_has_no_file' });
  const { storageFileId, patientStorageHash, keyWrappedForDoctor, extension } = info;
  if (!storageFileId || !patientStorageHash || !keyWrappedForDoctor) refuse('chat_file_incomplete');
  const sealed = await fetchSealed(`${patientStorageHash}/${storageFileId}`);
  // A file that can't be opened becomes null and is refused below as unreadable. An error from
  // doctorKeys is thrown before this promise exists, so it isn't caught here and keeps its own
  // meaning.
  const bytes = await cipher
    .openFile(sealed, keyWrappedForDoctor, doctorKeys(here).privateKey)
    .catch(() => null);
  return {
    name: fileNameFor(info.name, extension),
    type: info.mime ?? mediaTypeOf(extension),
    extension,
    bytes: bytes ?? refuse('chat_file_unreadable'),
  };
}

/** The storage keeps files that were sent long ago at another path. */
async function fetchSealed(place: string): Promise<Uint8Array> {
  // Holds the result of the latest attempt. With 404 from both folders the file is not there yet,
  // but 404 followed by a refused call means that the storage is unavailable.
  let isMissing = false;
  for (const folder of ['/v2/patients/chat-files', '/patients/chat-files']) {
    try {
      const response = await callOnlineService('onlineStorage', {
        path: `${folder}/${place}`,
        timeoutMs: TRANSFER_MS,
      });
      if (response.ok && response.body.length) return response.body;
      // A successful answer with an empty body counts as missing, like a 404.
      isMissing = response.ok || response.status === 404;
    } catch (error) {
      // Only a refusal lets the loop go on to the older path. Any other error ends the read at
      // once.
      if (!(error instanceof Refusal)) throw error;
      isMissing = false;
    }
  }
  return refuse(isMissing ? 'chat_file_not_there_yet' : 'chat_storage_unavailable');
}
