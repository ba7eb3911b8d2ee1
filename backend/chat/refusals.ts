/*
 * Turns a refusal into the status and body of an answer. A faulty input field gives 400 with a
 * text for that field, a refusal with a known name gives 200 with success false, and the rest
 * gives undefined. Entries passed by the caller go before the shared tables.
 */
import type { Refusal } from '../core/refusal.ts';

/** With which text a request is turned down whose field is missing or wrong. */
const fields: Record<string, string> = {
  backendPatientId: 'Invalid patient ID',
  patientId: 'Invalid patient ID',
  local_patient_id: 'Invalid patient ID',
  messageId: 'Invalid message ID',
  broadcastId: 'Invalid broadcast ID',
  sender_role: 'Invalid sender role',
  last_read_message_id: 'Invalid last read message ID',
  last_message_id: 'Invalid last message ID',
  media_group_id: 'Invalid media group ID',
  document_id: 'Invalid dossier document reference',
  upload: 'No file uploaded',
};

const outcomes: Record<string, string> = {
  chat_album_too_large: 'album_too_large',
  chat_broadcast_refused: 'broadcast_failed',
  chat_empty: 'Empty message body',
  chat_file_incomplete: 'file_metadata_incomplete',
  chat_file_not_there_yet: 'file_not_uploaded_yet',
  chat_file_too_large: 'file_too_large',
  chat_file_unreadable: 'invalid_wrapped_content_key',
  chat_no_patient_key: 'no_patient_key',
  chat_not_set_up: 'Doctor backend key is not configured',
  chat_other_patient: 'patient_identity_mismatch',
  chat_storage_unavailable: 'storage_unavailable',
  chat_too_long: 'content_too_long',
  chat_too_many_broadcasts: 'broadcast_rate_limit',
  'Doctor secret public key not found': 'Doctor backend key is not configured',
  file_empty: 'empty_file',
};

/**
 * Other programs of the practice read a failure from a successful answer, under names of their own. Our workstations
 * find the refusal beside it.
 */
export const refusalsWith =
  (own: Record<string, string> = {}) =>
  ({ code, detail }: Refusal) => {
    // A field that no table lists leaves this undefined, and the refusal goes on to the lookup by
    // code.
    const wrong = code === 'invalid_input' && { ...fields, ...own }[String(detail.field)];
    if (wrong) return [400, { error: wrong, refusal: { code, detail } }] as const;
    const reason = code === 'not_found' || code === 'chat_broadcast_refused' ? detail.reason : undefined;
    // The first hit wins, so chat_broadcast_refused becomes broadcast_failed just when its detail
    // has no reason. chat_empty becomes 'Empty message body', and service_refused, which no shared
    // table lists, keeps its own name.
    const error = reason ?? own[code] ?? outcomes[code] ?? (code.startsWith('service_') ? code : undefined);
    return error ? ([200, { success: false, error, refusal: { code, detail } }] as const) : undefined;
  };
