/*
 * Turns messages from the online service into rows of the local cache, in two steps. First
 * readMessages checks and opens a whole batch, which is asynchronous. Then ingest writes one
 * result at a time without waiting for anything, so a caller can store a page in a single
 * transaction. Broadcasts come as plain text and are cached on their own, and their message rows
 * carry no body. A message that couldn't be opened is stored all the same, marked as unreadable.
 */
import { z } from 'zod';
import { isSealedElsewhere } from '../core/data/sealed.ts';
import type { DoctorData } from '../core/database.ts';
import { getDoctorKeyPair } from '../online/online.ts';
import {
  type CachedMessage,
  type ChatFileInfo,
  cacheBroadcast,
  cacheMessage,
  hasBroadcast,
  readReactions,
} from './cache.ts';
import { cipher } from './keys.ts';
import type { ReceivedPayload } from './payload.ts';

/**
 * A bad value costs only its field, not the message: '12' is read as 12, and 'abc' as null. The
 * message's own id has no such fallback.
 */
const id = z.coerce.number().nullish().catch(null);
const text = z.coerce.string().nullish().catch(null);

/** A message as the online service gives it, as far as it is read. */
export const serviceMessage = z.object({
  id: z.coerce.number(),
  conversation_id: id,
  patient_id: id,
  sender_role: text,
  is_broadcast: z.coerce.boolean().catch(false),
  broadcast_id: id,
  content_plain: text,
  content_for_doctor: text,
  reply_to_message_id: id,
  media_group_id: text,
  reactions: z.array(z.unknown()).optional().catch(undefined),
  file: z
    .object({
      file_extension: text,
      file_size: id,
      storage_file_id: text,
      key_wrapped_for_doctor: text,
      patient_storage_hash: text,
    })
    .nullish()
    .catch(null),
  edited_at: text,
  deleted_at: text,
  created_at: text,
  updated_at: text,
});
export type ServiceMessage = z.output<typeof serviceMessage>;

/**
 * The payload is null when there was nothing to open and also when opening failed. Only ingest
 * tells the two apart.
 */
export type ReadMessage = { message: ServiceMessage; payload: ReceivedPayload | null };

/** Opens messages in a worker. Without the doctor's key of their time, none can be opened. */
export async function readMessages(here: DoctorData, given: readonly unknown[]): Promise<ReadMessage[]> {
  // An entry without a usable id is dropped here, so it doesn't spoil the rest of the batch.
  const messages = given.flatMap((each) => serviceMessage.safeParse(each).data ?? []);
  const isSealed = (message: ServiceMessage) => !message.deleted_at && !message.is_broadcast;
  // Deleted messages and broadcasts keep their place as null, because the results are matched to
  // the messages by index.
  const payloads = await cipher.openAll(
    messages.map((message) => (isSealed(message) ? (message.content_for_doctor ?? null) : null)),
    privateKeyOf(here),
  );
  return messages.map((message, index) => ({ message, payload: payloads[index]! }));
}

function privateKeyOf({ db }: DoctorData): string {
  try {
    return getDoctorKeyPair(db)?.privateKey ?? '';
  } catch (error) {
    // After a restore elsewhere. A keyring that is silent just now has the key, so nothing is passed over.
    if (isSealedElsewhere(error)) return '';
    // Ends the whole batch before anything is stored. Going on without the key would mark readable
    // messages as unreadable.
    throw error;
  }
}

/** Stores an opened message, inside the caller's transaction. */
export function ingest({ db }: DoctorData, { message, payload }: ReadMessage, account?: number): void {
  const isDeleted = Boolean(message.deleted_at);
  // Sealed content must really be present. A message that came without any gets a null body, but
  // isn't marked as unreadable.
  const isSealed = !isDeleted && !message.is_broadcast && Boolean(message.content_for_doctor);
  // The caller's account wins over the one in the message. A deleted message keeps neither body
  // nor file. Missing reactions stay undefined, while an empty list is still written as JSON.
  cacheMessage(db, {
    backend_message_id: message.id,
    backend_conversation_id: message.conversation_id ?? null,
    backend_patient_id: account ?? message.patient_id ?? null,
    sender_role: message.sender_role ?? null,
    is_broadcast: message.is_broadcast,
    broadcast_id: message.broadcast_id ?? null,
    reply_to_message_id: message.reply_to_message_id ?? null,
    reply_excerpt: payload?.reply_to?.excerpt ?? null,
    media_group_id: message.media_group_id || null,
    client_msg_id: payload?.client_msg_id,
    reactions_json: message.reactions && JSON.stringify(readReactions(message.reactions)),
    body: message.is_broadcast || isDeleted ? null : (payload?.body ?? null),
    lang: payload?.lang ?? null,
    file_json: !isDeleted && message.file ? JSON.stringify(fileInfoOf(message.file, payload)) : null,
    edited_at: message.edited_at ?? null,
    deleted_at: message.deleted_at ?? null,
    created_at: message.created_at ?? null,
    isUnreadable: isSealed && !payload,
  } satisfies CachedMessage);
  // A patient's copy may be older than the broadcast's last correction.
  if (message.is_broadcast && message.broadcast_id && !hasBroadcast(db, message.broadcast_id))
    cacheBroadcast(db, {
      id: message.broadcast_id,
      senderRole: message.sender_role === 'doctor' ? 'doctor' : 'secretary',
      content: message.content_plain ?? null,
      totalRecipients: null,
      createdAt: message.created_at ?? null,
      editedAt: message.edited_at ?? null,
      deletedAt: message.deleted_at ?? null,
    });
}

function fileInfoOf(
  file: NonNullable<ServiceMessage['file']>,
  payload: ReceivedPayload | null,
): ChatFileInfo {
  // The sender's own figure comes first, then the service's. If both are missing, Number gives
  // NaN, which is stored as 0.
  const size = Number(payload?.file?.size ?? file.file_size);
  // Without a name in the payload, a file with the extension pdf is called document.pdf, and one
  // without an extension document.bin.
  return {
    name: payload?.file?.name?.trim() || `document.${file.file_extension || 'bin'}`,
    size: Number.isFinite(size) ? size : 0,
    extension: file.file_extension ?? null,
    mime: payload?.file?.mime ?? null,
    storageFileId: file.storage_file_id ?? null,
    keyWrappedForDoctor: file.key_wrapped_for_doctor ?? null,
    patientStorageHash: file.patient_storage_hash ?? null,
  };
}
