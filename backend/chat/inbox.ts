import { z } from 'zod';
import type { ChatConversation, ChatMessage } from '#shared/chat/chat.ts';
import { localDay } from '#shared/dates.ts';
import { fullName } from '#shared/documents/people.ts';
import { asArray, asObject } from '#shared/json.ts';
import { shownIdentity } from '#shared/patients/card.ts';
import { findStrangers } from '../agenda/agenda.ts';
import { type Database, type DoctorData, sql } from '../core/database.ts';
import { sendBackendRequest } from '../online/online.ts';
import { getPatientBackendPatientId, type PatientRow } from '../patients/patients.ts';
import { joinBroadcast, messageOf, type ShownRow, shownColumns } from './cache.ts';

const number = z.coerce.number().nullish().catch(null);
const conversation = z.object({
  patient_id: z.coerce.number(),
  conversation_id: z.coerce.number(),
  external_patient_id: number,
  last_message_at: z.string().nullish().catch(null),
  last_message_id: number,
  last_message_sender_role: z.string().nullish().catch(null),
  // Older services leave both out. Then the last message of all decides.
  last_personal_message_id: z.coerce.number().nullable().optional().catch(undefined),
  last_personal_sender_role: z.string().nullish().catch(null),
  doctor_unread_count: z.coerce.number().catch(0),
  doctor_muted: z.coerce.boolean().catch(false),
  doctor_dismissed_message_id: number,
  doctor_last_read_message_id: number,
  blocked: z.coerce.boolean().optional().catch(undefined),
});
/** The newest part of the list. */
export const HEAD = 50;
const PAGE = 200;

const readPage = (here: DoctorData, limit: number, offset: number) =>
  sendBackendRequest(here, {
    path: '/calendar/chat/conversations',
    query: { limit: String(limit), offset: String(offset) },
    timeoutMs: 15_000,
  });

/** The service's list as it is, with the block that was set here if it doesn't know of any. */
export async function readConversations(here: DoctorData, limit: number, offset: number) {
  const answer = asObject(await readPage(here, limit, offset));
  const isBlockedHere = (account: unknown) =>
    here.db.value`SELECT blocked FROM chat_conversations WHERE backend_patient_id = ${Number(account)}` === 1;
  const listed = asArray(answer.conversations).map(asObject);
  const conversations = listed.map((each) => ({
    ...each,
    blocked: each.blocked === undefined ? isBlockedHere(each.patient_id) : Boolean(each.blocked),
  }));
  const unreadTotal = Number(answer.unread_total) || 0;
  const unreadTotalUnmuted = Number(answer.unread_total_unmuted ?? unreadTotal) || 0;
  return { success: true, conversations, unreadTotal, unreadTotalUnmuted };
}

/** Takes over the service's list: its newest part, or all of it. Then what it no longer lists goes. */
export async function refreshInbox(here: DoctorData, isWhole: boolean): Promise<void> {
  const limit = isWhole ? PAGE : HEAD;
  const accounts = new Set<number>();
  for (let offset = 0; ; offset += limit) {
    const answer = asObject(await readPage(here, limit, offset));
    const listed = z.array(z.unknown()).parse(answer.conversations);
    const isLast = listed.length < limit;
    const read = listed.flatMap((each) => conversation.safeParse(each).data ?? []);
    const cards = await checkCards(here, read);
    here.db.transaction(() => {
      for (const each of read) {
        store(here, each, cards.get(each.patient_id));
        accounts.add(each.patient_id);
      }
      if (isWhole && isLast)
        here.db
          .run`DELETE FROM chat_conversations WHERE backend_patient_id NOT IN ${sql.list([...accounts])}`;
    });
    if (!isWhole || isLast) return;
  }
}

type Conversation = z.output<typeof conversation>;
interface CheckedCard {
  external_patient_id: number | null;
  /**
   * Null once the number is known to be his. Else the version of the card and the day when that was asked last, or
   * "unchecked" from before the update.
   */
  refused_card: string | null;
}

/**
 * The service's card numbers, without those that name somebody else at this place. Each account is read once, or once a day
 * after a refusal: the family that a parent keeps in the app may grow. Who has left the app keeps the card that he had.
 */
async function checkCards(here: DoctorData, listed: readonly Conversation[]) {
  const checked = new Map<number, CheckedCard>();
  const unknown = listed.flatMap(({ patient_id: account, external_patient_id: cardId }) => {
    if (!cardId) return [];
    const stored = here.db.get<CheckedCard>`
      SELECT external_patient_id, refused_card FROM chat_conversations WHERE backend_patient_id = ${account}`;
    const card = here.db.get<{ version: string }>`
      SELECT concat_ws(' ', id, updated_at, ${localDay()}) AS version FROM patients
      WHERE id = ${cardId} AND backend_patient_id IS NULL AND deleted_at IS NULL
        AND NOT EXISTS (SELECT 1 FROM patients WHERE backend_patient_id = ${account} AND deleted_at IS NULL)`;
    const isKept = stored?.external_patient_id === cardId;
    // Until it is checked again.
    if (isKept) checked.set(account, stored);
    if (!card || (isKept && !stored.refused_card)) return [];
    if (stored?.refused_card !== card.version) return { account, cardId, version: card.version };
    checked.set(account, stored);
    return [];
  });
  const strangers = await findStrangers(here, unknown);
  for (const { account, cardId, version } of unknown) {
    const isStranger = strangers.get(account);
    if (isStranger === undefined) continue;
    const known = isStranger === null ? checked.get(account)?.external_patient_id : null;
    checked.set(
      account,
      isStranger === false
        ? { external_patient_id: cardId, refused_card: null }
        : { external_patient_id: known ?? null, refused_card: version },
    );
  }
  return checked;
}

function store({ db }: DoctorData, given: Conversation, card?: CheckedCard): void {
  const personal =
    given.last_personal_message_id === undefined
      ? { id: given.last_message_id ?? null, role: given.last_message_sender_role ?? null }
      : { id: given.last_personal_message_id, role: given.last_personal_sender_role ?? null };
  db.run`
    INSERT INTO chat_conversations (backend_patient_id, conversation_id, external_patient_id, refused_card,
      last_message_at, last_message_id, last_message_sender_role, last_personal_message_id,
      last_personal_sender_role, doctor_unread_count, doctor_muted, doctor_dismissed_message_id,
      doctor_last_read_message_id, blocked)
    VALUES (${given.patient_id}, ${given.conversation_id},
      ${card?.external_patient_id ?? null}, ${card?.refused_card ?? null},
      ${given.last_message_at ?? null}, ${given.last_message_id ?? null}, ${given.last_message_sender_role ?? null},
      ${personal.id}, ${personal.role}, ${given.doctor_unread_count}, ${given.doctor_muted},
      ${given.doctor_dismissed_message_id ?? null}, ${given.doctor_last_read_message_id ?? null},
      ${given.blocked ?? false})
    ON CONFLICT (backend_patient_id) DO UPDATE SET
      conversation_id = excluded.conversation_id, external_patient_id = excluded.external_patient_id,
      refused_card = excluded.refused_card,
      last_message_at = excluded.last_message_at, last_message_id = excluded.last_message_id,
      last_message_sender_role = excluded.last_message_sender_role,
      last_personal_message_id = excluded.last_personal_message_id,
      last_personal_sender_role = excluded.last_personal_sender_role,
      doctor_unread_count = excluded.doctor_unread_count, doctor_muted = excluded.doctor_muted,
      doctor_dismissed_message_id = excluded.doctor_dismissed_message_id,
      doctor_last_read_message_id = excluded.doctor_last_read_message_id,
      blocked = ${given.blocked === undefined ? sql`blocked` : sql`excluded.blocked`}`;
}

interface InboxRow extends ShownRow, CardRow {
  patient_id: number;
  conversation_id: number;
  last_message_at: string | null;
  last_message_id: number | null;
  doctor_unread_count: number;
  doctor_last_read_message_id: number | null;
  doctor_muted: number;
  blocked: number;
  awaits: number;
  card_id: number | null;
}

interface CardRow extends Pick<PatientRow, 'surname' | 'name' | 'matricule' | 'birth_date'> {}
const cardColumns = sql`p.surname, p.name, p.matricule, p.birth_date`;

/** A patient's message after whatever was marked as needing no answer. */
const awaits = sql`(last_personal_sender_role = 'patient'
  AND last_personal_message_id > coalesce(doctor_dismissed_message_id, 0))`;
/** The card that is linked to the account. The service's own link counts only for a live card without another one. */
const cardOf = sql`coalesce(
  (SELECT id FROM patients WHERE backend_patient_id = c.backend_patient_id AND deleted_at IS NULL ORDER BY id LIMIT 1),
  (SELECT id FROM patients WHERE id = c.external_patient_id AND backend_patient_id IS NULL AND deleted_at IS NULL))`;

/**
 * The account to write to for a card, by the same rule. A number that isn't known to be his, such as that of an account that
 * can't be read any more, may name a stranger, who must get no medical data.
 */
export const accountOfCard = (db: Database, patientId: number): number | null =>
  getPatientBackendPatientId(db, patientId) ??
  db.value<number>`SELECT backend_patient_id FROM chat_conversations c
    WHERE external_patient_id = ${patientId} AND refused_card IS NULL AND ${cardOf} = ${patientId}` ??
  null;

/** The card to which a conversation belongs, also one that nobody has begun. */
export const cardOfAccount = ({ db }: DoctorData, account: number): ChatConversation['card'] => {
  const row = db.get<CardRow & { id: number }>`
    SELECT p.id, ${cardColumns}
    FROM (SELECT ${account} AS backend_patient_id,
      (SELECT external_patient_id FROM chat_conversations WHERE backend_patient_id = ${account}) AS external_patient_id) c
    JOIN patients p ON p.id = ${cardOf}`;
  return row ? cardOfRow(row.id, row) : null;
};

const cardOfRow = (id: number, row: CardRow): ChatConversation['card'] => ({
  id,
  name: fullName(row),
  surname: row.surname,
  birthDate: shownIdentity(row).birth_date,
});

/** The conversations, the newest first. */
export function listConversations({ db }: DoctorData, limit = Number.MAX_SAFE_INTEGER): ChatConversation[] {
  return db.all<InboxRow>`
      SELECT ${shownColumns}, c.backend_patient_id AS patient_id, c.conversation_id, c.last_message_at,
        c.last_message_id, c.doctor_unread_count, c.doctor_last_read_message_id, c.doctor_muted, c.blocked, coalesce(${awaits}, 0) AS awaits,
        p.id AS card_id, ${cardColumns}
      FROM (SELECT * FROM chat_conversations
        ORDER BY replace(last_message_at, 'T', ' ') DESC, conversation_id DESC LIMIT ${limit}) c
      LEFT JOIN patients p ON p.id = ${cardOf}
      LEFT JOIN chat_messages_cache m
        ON m.backend_message_id = iif(${awaits}, c.last_personal_message_id, c.last_message_id)
      ${joinBroadcast}
      ORDER BY replace(c.last_message_at, 'T', ' ') DESC, c.conversation_id DESC`.map((row) => ({
    patient_id: row.patient_id,
    conversation_id: row.conversation_id,
    last_message_at: row.last_message_at,
    last_message_id: row.last_message_id,
    doctor_unread_count: row.doctor_unread_count,
    doctor_last_read_message_id: row.doctor_last_read_message_id,
    doctor_muted: row.doctor_muted === 1,
    blocked: row.blocked === 1,
    awaitsReply: row.awaits === 1,
    card: row.card_id ? cardOfRow(row.card_id, row) : null,
    lastMessage: row.backend_message_id ? previewOf(messageOf(row)) : null,
  }));
}

const PREVIEW = 200;
const previewOf = (message: ChatMessage): ChatMessage => ({
  ...message,
  body: message.body?.slice(0, PREVIEW) ?? null,
});

/** Muted conversations keep their number, and count for nothing. */
export const countUnread = ({ db }: DoctorData): number =>
  db.value<number>`SELECT coalesce(sum(doctor_unread_count), 0) FROM chat_conversations WHERE doctor_muted = 0` ??
  0;
