/*
 * Sends, lists, corrects and deletes broadcasts at the online service and keeps the local cache in
 * step. The service goes first each time, and the cache is written only after it has accepted, so
 * a refused change leaves no trace here. Answers of the service are checked and brought into one
 * shape by broadcastOf before anything else uses them. Its known reasons for refusing become
 * refusals of this program.
 */
import { z } from 'zod';
import { type ChatBroadcast, LONGEST_BROADCAST, type PracticeRole } from '#shared/chat/chat.ts';
import { asArray, asObject } from '#shared/json.ts';
import type { DoctorData } from '../core/database.ts';
import { refuse } from '../core/refusal.ts';
import { sendBackendRequest } from '../online/online.ts';
import { cacheBroadcast, markBroadcastDeleted } from './cache.ts';
import { reasonOf } from './keys.ts';

/**
 * A value of the wrong type becomes null, so that one odd field doesn't cost the whole broadcast.
 */
const text = z.string().nullish().catch(null);
const serviceBroadcast = z.object({
  id: z.coerce.number().optional(),
  broadcast_id: z.coerce.number().optional(),
  content: text,
  sender_role: text,
  total_recipients: z.coerce.number().nullish().catch(null),
  created_at: text,
  edited_at: text,
  deleted_at: text,
});
const PATH = '/calendar/chat/broadcasts';

/**
 * Null if there is no usable id, as nothing could be cached or compared without one. A role other
 * than 'doctor' counts as 'secretary'.
 */
export function broadcastOf(given: unknown): ChatBroadcast | null {
  const { data } = serviceBroadcast.safeParse(given);
  const id = data?.id ?? data?.broadcast_id;
  if (!data || !id) return null;
  return {
    id,
    senderRole: data.sender_role === 'doctor' ? 'doctor' : 'secretary',
    content: data.content ?? '',
    totalRecipients: data.total_recipients ?? null,
    createdAt: data.created_at ?? null,
    editedAt: data.edited_at ?? null,
    deletedAt: data.deleted_at ?? null,
  };
}

export async function listBroadcasts(here: DoctorData, limit: number): Promise<ChatBroadcast[]> {
  const answer = asObject(
    await sendBackendRequest(here, { path: PATH, query: { limit: String(limit) }, timeoutMs: 15_000 }),
  );
  // Entries without an id fall out: an empty array adds nothing to the flattened list.
  const broadcasts = asArray(answer.broadcasts).flatMap((each) => broadcastOf(each) ?? []);
  // Deleted broadcasts are cached as well, since this is how the cache learns of a deletion made
  // elsewhere. They are left out only of what is returned.
  here.db.transaction(() => {
    for (const broadcast of broadcasts) cacheBroadcast(here.db, broadcast);
  });
  return broadcasts.filter(({ deletedAt }) => !deletedAt);
}

/**
 * The limit applies to the trimmed text, so surrounding blanks don't count.
 */
function checked(content: string): string {
  const trimmed = content.trim();
  if (!trimmed) refuse('chat_empty');
  if (trimmed.length > LONGEST_BROADCAST) refuse('chat_too_long', { most: LONGEST_BROADCAST });
  return trimmed;
}

/**
 * Sends a text to all patients. A broadcast carries no id of ours: `after` is the highest one from before the first
 * try, and a later one with the same text is that try, whose answer was lost.
 */
export async function sendBroadcast(
  here: DoctorData,
  { content, senderRole }: { content: string; senderRole: PracticeRole },
  after: number | null,
): Promise<ChatBroadcast> {
  // The trimmed text is both sent and compared below. Comparing the raw one would miss an earlier
  // try that differs by a final blank.
  const text = checked(content);
  if (after !== null) {
    // With `after` 40, an equal text under id 41 is the lost try and is returned instead of sent
    // again; one under 39 was a broadcast of its own.
    const known = (await listBroadcasts(here, 100)).find(
      (each) => each.id > after && each.content === text && each.senderRole === senderRole,
    );
    if (known) return known;
  }
  const answer = asObject(
    await sendBackendRequest(here, {
      path: PATH,
      json: { content: text, sender_role: senderRole },
      ifLost: 'tell',
    }).catch(refused),
  );
  // A refusal can also come inside an answer that arrived normally, so it is handled apart from
  // the failed request.
  if (answer.success === false) refused(answer.error);
  // Later entries win: the fields of the nested broadcast over those around it, and our own text
  // and role over both. What is cached is thus what was sent.
  const broadcast = broadcastOf({
    ...answer,
    ...asObject(answer.broadcast),
    content: text,
    sender_role: senderRole,
  });
  // Without an id nobody can tell whether the patients got it. Calling it a failure would invite
  // sending it twice.
  if (!broadcast) refuse('service_outcome_unknown', { service: 'onlineBackend' });
  cacheBroadcast(here.db, broadcast);
  return broadcast;
}

/**
 * Takes a thrown error or the reason as text. Two reasons get a refusal of their own; another
 * error is thrown on unchanged, and a mere reason is wrapped. It never returns, so it can stand in
 * `catch` without changing the type of the answer.
 */
function refused(error: unknown): never {
  const reason = typeof error === 'string' ? error : reasonOf(error);
  if (reason === 'broadcast_rate_limit') refuse('chat_too_many_broadcasts');
  if (reason === 'content_too_long') refuse('chat_too_long', { most: LONGEST_BROADCAST });
  throw error instanceof Error ? error : refuse('chat_broadcast_refused', { reason });
}

export async function editBroadcast(here: DoctorData, id: number, content: string): Promise<void> {
  const text = checked(content);
  await sendBackendRequest(here, { method: 'PUT', path: `${PATH}/${id}`, json: { content: text } }).catch(
    refused,
  );
  // The clock of this computer serves until a later listing brings the service's own time.
  const editedAt = new Date().toISOString();
  here.db
    .run`UPDATE chat_broadcasts_cache SET content = ${text}, edited_at = ${editedAt} WHERE broadcast_id = ${id}`;
}

export async function deleteBroadcast(here: DoctorData, id: number): Promise<void> {
  await sendBackendRequest(here, { method: 'DELETE', path: `${PATH}/${id}` });
  markBroadcastDeleted(here.db, id, new Date().toISOString());
}

/** Throws if it can't be had: nobody should be asked about "0 patients". */
export async function countRecipients(here: DoctorData): Promise<number> {
  const answer = await sendBackendRequest(here, { path: '/calendar/chat/broadcast-recipients-count' });
  // A missing count becomes NaN, which the schema refuses by throwing.
  return z.object({ count: z.coerce.number() }).parse(answer).count;
}
