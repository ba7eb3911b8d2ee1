/*
 * Keeps the chats between doctors and patients in memory and answers the practice's requests about
 * them. `ChatService` holds the messages, broadcasts, reactions and the state of each
 * conversation; `chatRoutes` reads and changes them for the doctor of the request. New and changed
 * messages are announced as live events that carry ids alone, and the text is fetched through the
 * routes. Clients catch up by id or by time of change, which relies on `now` never giving the same
 * time twice. A text from the practice must open with the patient's current key, and `renewKeys`
 * makes texts for the former key stale.
 */
import { createHash, randomBytes } from 'node:crypto';
import { json } from '../harness.ts';
import type { AppAccount, Backend, RegisteredDoctor } from './backend.ts';
import { openFor, sealFor, sealWith } from './cipher.ts';
import { bodyOf, forSignedDoctors, type Routes, refusal } from './routes.ts';
import { storedFiles } from './storage.ts';

/**
 * A message as it is stored. `shown` takes off `doctorId` and `opened` before it goes out. Ids
 * come from the counter that the whole backend shares, so they rise but have gaps.
 */
interface Message {
  id: number;
  doctorId: number;
  patient_id: number;
  conversation_id: number;
  sender_role: string;
  content_for_doctor?: string;
  /** As the patient's app reads it. */
  // biome-ignore lint/suspicious/noExplicitAny: the practice writes it, and tests look into it
  opened?: any;
  /**
   * The text of a broadcast, which isn't sealed because all recipients get the same one.
   */
  content_plain?: string;
  is_broadcast?: boolean;
  broadcast_id?: number;
  reply_to_message_id?: number;
  media_group_id?: string;
  /**
   * The present state, at most one per reactor. The history is in `ChatService.reactions`.
   */
  reactions: { reactor: string; emoji: string }[];
  file?: Record<string, unknown>;
  created_at: string;
  edited_at?: string;
  /**
   * Deleting sets this mark and leaves the message in the list, so that a client asking for
   * changes learns of it.
   */
  deleted_at?: string;
  /**
   * Moves on with every edit and deletion, and serves as the cursor for `updated_after`.
   */
  updated_at: string;
}

/**
 * The doctor's own record of a broadcast. Each recipient also gets a `Message` that points here by
 * `broadcast_id`. `total_recipients` is fixed at sending.
 */
interface Broadcast {
  id: number;
  doctorId: number;
  content: string;
  sender_role: string;
  total_recipients: number;
  created_at: string;
  updated_at: string;
  edited_at?: string;
  deleted_at?: string;
}

/**
 * What the practice has done with one patient's chat. `read` and `dismissed` are message ids, with
 * 0 for none yet.
 */
interface Conversation {
  read: number;
  dismissed: number;
  muted: boolean;
  /**
   * The time of the block, which also serves as the flag; undefined when not blocked.
   */
  blocked?: string;
}

/** The chats of all doctors. A repeated client id makes a second message: nothing here recognises it. */
export class ChatService {
  messages: Message[] = [];
  /**
   * A log that grows with each change, removals included, so that clients can ask for what came
   * after an id.
   */
  reactions: { id: number; doctorId: number; message_id: number; reactor: string; emoji: string | null }[] =
    [];
  broadcasts: Broadcast[] = [];
  /**
   * By doctor. One who never chose counts as available.
   */
  available = new Map<number, boolean>();
  /** By account, how often its key changed. A text for an older key is refused once it is stale. */
  keyVersions = new Map<number, number>();
  readonly #conversations = new Map<string, Conversation>();
  readonly #backend: Backend;
  /**
   * The last time given out, in milliseconds.
   */
  #time = 0;

  constructor(backend: Backend) {
    this.#backend = backend;
  }

  /**
   * Returns the stored object itself, made at the first question. Callers write to its fields
   * directly, so a copy would lose their changes.
   */
  conversation(doctorId: number, account: number): Conversation {
    const key = `${doctorId}:${account}`;
    const known = this.#conversations.get(key) ?? { read: 0, dismissed: 0, muted: false };
    this.#conversations.set(key, known);
    return known;
  }

  /**
   * A time in UTC that is later than all those given before. Two calls at millisecond 1000 yield
   * 1000 and 1001, so it can run slightly ahead of the clock.
   */
  now(): string {
    // No two changes at the same moment, on however quick a computer.
    this.#time = Math.max(Date.now(), this.#time + 1);
    // Without the "T" and the final "Z" all times have the same 23 characters, so comparing them
    // as strings puts them in order of time.
    return new Date(this.#time).toISOString().replace('T', ' ').slice(0, 23);
  }

  /**
   * Stores a message and announces it. The fields of `message` come last and replace the defaults,
   * even where they are given as undefined. Doctor 7 and account 42 share conversation 700042,
   * which stays unique as long as account ids are below 100,000.
   */
  add(doctor: RegisteredDoctor, account: number, message: Partial<Message>): Message {
    const at = this.now();
    const added: Message = {
      ...{ id: this.#backend.nextId(), doctorId: doctor.id, patient_id: account, reactions: [] },
      ...{
        conversation_id: doctor.id * 100_000 + account,
        sender_role: 'patient',
        created_at: at,
        updated_at: at,
      },
      ...message,
    };
    // Stored before it is announced, because `emit` runs its listeners at once and they may look
    // for the message.
    this.messages.push(added);
    this.tell(doctor.id, 'chat_message', added);
    return added;
  }

  tell(doctorId: number, type: string, { id, patient_id }: Pick<Message, 'id' | 'patient_id'>): void {
    this.#backend.events.emit('doctor', doctorId, { type, patient_id, message_id: id });
  }

  /** A patient writes to a doctor, perhaps with a picture. */
  write(
    account: AppAccount,
    doctor: RegisteredDoctor,
    body: string,
    picture?: { name: string; bytes: Uint8Array },
  ): Message {
    const payload = { v: 1, type: picture ? 'file' : 'text', body, lang: 'fr', sender: { role: 'patient' } };
    if (!picture)
      return this.add(doctor, account.id, { content_for_doctor: sealText(doctor, payload), opened: payload });
    // Each picture gets a fresh key. The picture is sealed with that key, and the key in turn is
    // sealed for the doctor, who opens the two in reverse order.
    const [key, folder] = [randomBytes(32), createHash('sha256').update(account.publicKey).digest('hex')];
    const storageId = this.#backend.nextId();
    storedFiles.set(`/v2/patients/chat-files/${folder}/${storageId}`, sealWith(key, picture.bytes));
    const file = { name: picture.name, size: picture.bytes.length, mime: 'image/png' };
    return this.add(doctor, account.id, {
      content_for_doctor: sealText(doctor, { ...payload, file }),
      file: {
        ...{ file_extension: 'png', file_size: picture.bytes.length, storage_file_id: storageId },
        ...{ key_wrapped_for_doctor: sealFor(doctor.publicKey!, key), patient_storage_hash: folder },
      },
    });
  }
}

/**
 * Needs a doctor with a public key, so one who has activated the online agenda.
 */
const sealText = (doctor: RegisteredDoctor, payload: object) =>
  sealFor(doctor.publicKey!, Buffer.from(JSON.stringify(payload)));

export function chatRoutes(backend: Backend): Routes {
  const { chat } = backend;
  const accountOf = (id: string | undefined) => backend.accounts.find((each) => each.id === Number(id));
  // The doctor's messages in the order they were added, of one patient or, without an account, of
  // all.
  const of = (doctor: RegisteredDoctor | undefined, account?: string) =>
    chat.messages.filter(
      (each) => each.doctorId === doctor!.id && (!account || each.patient_id === Number(account)),
    );
  const shown = ({ opened, doctorId, ...message }: Message) => message;
  const limitOf = (url: URL) => Number(url.searchParams.get('limit') ?? 50);
  const found = (params: Record<string, string>, doctor: RegisteredDoctor | undefined) =>
    of(doctor, params.account).find(({ id }) => id === Number(params.message));
  /** Opens a text as the patient's app does. */
  const openedBy = (account: AppAccount, given: Record<string, unknown>) => {
    // Accounts that never changed their key are at version 1. A missing or different version fails
    // here, before any attempt to open the text.
    if (given.patient_key_version !== (chat.keyVersions.get(account.id) ?? 1)) return null;
    try {
      return JSON.parse(String(openFor(account, String(given.content_for_patient))));
    } catch {
      return null;
    }
  };
  // The one answer for a wrong version and for a text that doesn't open.
  const stale = refusal(409, 'stale_patient_key');
  // Every edit and deletion goes through here, so that `updated_at` moves on and the practice
  // hears of it.
  const change = (message: Message, fields: Partial<Message>) => {
    Object.assign(message, fields, { updated_at: chat.now() });
    chat.tell(message.doctorId, 'chat_message_updated', message);
    return json({ success: true });
  };

  return forSignedDoctors({
    'GET /calendar/chat/conversations': ({ url }, doctor) => {
      // The list is drawn from the messages, so an account without any doesn't appear, and `last`
      // below always exists.
      const accounts = [...new Set(of(doctor).map(({ patient_id }) => patient_id))];
      const all = accounts.map((account) => {
        const messages = of(doctor, String(account));
        const state = chat.conversation(doctor!.id, account);
        const last = messages.at(-1)!;
        // The latest message that isn't a broadcast, or undefined if the patient has received
        // nothing but broadcasts.
        const personal = messages.filter(({ is_broadcast }) => !is_broadcast).at(-1);
        // Unread are the patient's messages above the read mark. With the mark at 1004 and patient
        // messages 1003, 1006 and 1007, the count is 2.
        return {
          ...{ conversation_id: last.conversation_id, patient_id: account },
          external_patient_id: accountOf(String(account))?.cards?.[doctor!.id] ?? null,
          ...{
            last_message_at: last.created_at,
            last_message_id: last.id,
            last_message_sender_role: last.sender_role,
          },
          ...{
            last_personal_message_id: personal?.id ?? null,
            last_personal_sender_role: personal?.sender_role ?? null,
          },
          doctor_unread_count: messages.filter(
            (each) => each.sender_role === 'patient' && each.id > state.read,
          ).length,
          ...{ doctor_muted: state.muted, blocked: Boolean(state.blocked) },
          ...{ doctor_dismissed_message_id: state.dismissed, doctor_last_read_message_id: state.read },
        };
      });
      // Latest conversation first, sorted before the page is cut so that the offset counts in this
      // order.
      all.sort((one, other) => other.last_message_id - one.last_message_id);
      const offset = Number(url.searchParams.get('offset') ?? 0);
      return json({ conversations: all.slice(offset, offset + limitOf(url)) });
    },
    'GET /calendar/chat/conversations/:account/messages': ({ url, params }, doctor) => {
      // Pages backwards from `before_id`, each page with its oldest message first. Of the ids 1001
      // to 1005, before 1005 with a limit of 2 gives 1003 and 1004.
      const before = Number(url.searchParams.get('before_id') ?? Number.MAX_SAFE_INTEGER);
      const earlier = of(doctor, params.account).filter(({ id }) => id < before);
      return json({ messages: earlier.slice(-limitOf(url)).map(shown) });
    },
    'POST /calendar/chat/conversations/:account/messages': (request, doctor) => {
      const account = accountOf(request.params.account);
      if (!account) return refusal(422, 'no_patient_key');
      const given = bodyOf(request);
      const opened = openedBy(account, given);
      // Checked before the file is stored, so a refused text leaves no file behind.
      if (!opened) return stale;
      const { content_for_doctor, sender_role, reply_to_message_id, media_group_id } = given;
      let file: Record<string, unknown> | undefined;
      if (given.file) {
        // The folder follows the patient's current key. The message keeps the folder's name, so a
        // file sent before a change of key can still be found.
        const folder = createHash('sha256').update(account.publicKey).digest('hex');
        const storageId = backend.nextId();
        storedFiles.set(`/v2/patients/chat-files/${folder}/${storageId}`, given.file.data);
        file = {
          ...{ file_extension: given.file.extension, file_size: given.file.size, storage_file_id: storageId },
          ...{ key_wrapped_for_doctor: given.file.key_wrapped_for_doctor, patient_storage_hash: folder },
        };
      }
      // The patient's sealed text isn't kept; `opened` holds what it said.
      const sent = { content_for_doctor, sender_role, reply_to_message_id, media_group_id, opened, file };
      const message = chat.add(doctor!, account.id, sent);
      // A file without a text is announced by its name.
      backend.notifyPatient(account, opened.body ?? opened.file?.name);
      return json({ message: shown(message) });
    },
    'PUT /calendar/chat/conversations/:account/messages/:message': (request, doctor) => {
      // Looks among this doctor's messages with this patient, so an id from another chat gets 404
      // as well.
      const message = found(request.params, doctor);
      if (!message) return refusal(404, 'Message not found');
      const given = bodyOf(request);
      const opened = openedBy(accountOf(request.params.account)!, given);
      if (!opened) return stale;
      // An edit that names no sender role keeps the one the message had.
      const { content_for_doctor, sender_role = message.sender_role } = given;
      return change(message, { content_for_doctor, opened, sender_role, edited_at: chat.now() });
    },
    'DELETE /calendar/chat/conversations/:account/messages/:message': ({ params }, doctor) => {
      const message = found(params, doctor);
      return message ? change(message, { deleted_at: chat.now() }) : refusal(404, 'Message not found');
    },
    'PUT /calendar/chat/conversations/:account/messages/:message/reaction': (request, doctor) => {
      const message = found(request.params, doctor);
      if (!message) return refusal(404, 'Message not found');
      const { emoji, sender_role: reactor } = bodyOf(request);
      // The reactor's earlier emoji goes first, so a new one replaces it and an empty one just
      // removes it.
      message.reactions = message.reactions.filter((each) => each.reactor !== reactor);
      if (emoji) message.reactions.push({ reactor, emoji });
      // Logged for removals too. A reaction leaves the message's `updated_at` alone, so a client
      // polling for changed messages learns of it from this log.
      chat.reactions.push({
        id: backend.nextId(),
        doctorId: doctor!.id,
        message_id: message.id,
        reactor,
        emoji,
      });
      return json({ success: true });
    },
    'POST /calendar/chat/conversations/:account/read': (request, doctor) => {
      const account = Number(request.params.account);
      // Taken as sent, even if lower than before, in which case messages count as unread again.
      chat.conversation(doctor!.id, account).read = bodyOf(request).last_read_message_id;
      // The event concerns the whole conversation, so it carries 0 in place of a message id.
      chat.tell(doctor!.id, 'chat_read', { id: 0, patient_id: account });
      return json({ success: true });
    },
    'POST /calendar/chat/conversations/:account/dismiss': (request, doctor) => {
      chat.conversation(doctor!.id, Number(request.params.account)).dismissed =
        bodyOf(request).last_message_id;
      return json({ success: true });
    },
    'POST /calendar/chat/conversations/:account/mute': (request, doctor) => {
      const { muted } = bodyOf(request);
      chat.conversation(doctor!.id, Number(request.params.account)).muted = muted;
      return json({ doctor_muted: muted });
    },
    'POST /calendar/doctor-patients/:account/block': (request, doctor) => {
      const { blocked } = bodyOf(request);
      const conversation = chat.conversation(doctor!.id, Number(request.params.account));
      // Blocking again renews the time. While it is set, broadcasts pass this patient by.
      conversation.blocked = blocked ? chat.now() : undefined;
      return json({ blocked });
    },
    'GET /calendar/blocked-patients': (_, doctor) =>
      json(
        backend.accounts.flatMap(({ id, lastName, firstName, birthDate }) => {
          // Asking creates the conversation's state where there was none, which changes no answer,
          // since a new one isn't blocked.
          const { blocked } = chat.conversation(doctor!.id, id);
          return blocked
            ? {
                patient_id: id,
                last_name: lastName,
                first_name: firstName,
                birth_date: birthDate,
                blocked_at: blocked,
              }
            : [];
        }),
      ),
    'GET /calendar/chat/settings': (_, doctor) =>
      json({ doctor_chat_available: chat.available.get(doctor!.id) ?? true }),
    'PUT /calendar/chat/settings': (request, doctor) => {
      chat.available.set(doctor!.id, bodyOf(request).doctor_chat_available);
      return json({ doctor_chat_available: chat.available.get(doctor!.id) });
    },
    'GET /calendar/chat/messages': ({ url }, doctor) => {
      // With `updated_after` the answer holds changes, edits and deletions included, and
      // `after_id` decides between equal times. Without it the answer holds new messages by id
      // alone.
      const [after, id] = [
        url.searchParams.get('updated_after'),
        Number(url.searchParams.get('after_id') ?? 0),
      ];
      const later = after
        ? of(doctor)
            .filter((each) => each.updated_at > after || (each.updated_at === after && each.id > id))
            .sort((one, other) => (one.updated_at < other.updated_at ? -1 : 1))
        : of(doctor).filter((each) => each.id > id);
      // Cut after sorting from old to new, so the last message returned is the cursor for the next
      // request.
      return json({ messages: later.slice(0, limitOf(url)).map(shown) });
    },
    'GET /calendar/chat/reactions': ({ url }, doctor) => {
      const after = Number(url.searchParams.get('after_id') ?? 0);
      const later = chat.reactions.filter((each) => each.doctorId === doctor!.id && each.id > after);
      return json({ reactions: later.slice(0, limitOf(url)) });
    },
    'GET /calendar/chat/broadcasts': ({ url }, doctor) => {
      const after = url.searchParams.get('updated_after') ?? '';
      const own = chat.broadcasts.filter((each) => each.doctorId === doctor!.id && each.updated_at > after);
      // Newest first by creation; an edit brings a broadcast back into the answer but doesn't move
      // it up.
      return json({ broadcasts: own.toReversed().slice(0, limitOf(url)) });
    },
    'POST /calendar/chat/broadcasts': (request, doctor) => {
      const { content, sender_role } = bodyOf(request);
      const at = chat.now();
      // Settled once, so that the count and the messages sent below agree.
      const readers = backend.accounts.filter(({ id }) => !chat.conversation(doctor!.id, id).blocked);
      const broadcast = {
        ...{
          id: backend.nextId(),
          doctorId: doctor!.id,
          content,
          sender_role,
          created_at: at,
          updated_at: at,
        },
        total_recipients: readers.length,
      };
      // Stored ahead of the messages, so a listener that follows `broadcast_id` finds it.
      chat.broadcasts.push(broadcast);
      // Each recipient's message is a full one with its own id, time and live event.
      for (const { id } of readers)
        chat.add(doctor!, id, {
          sender_role,
          content_plain: content,
          is_broadcast: true,
          broadcast_id: broadcast.id,
        });
      return json({ success: true, ...broadcast });
    },
    'PUT /calendar/chat/broadcasts/:broadcast': (request) => {
      const broadcast = chat.broadcasts.find(({ id }) => id === Number(request.params.broadcast));
      if (!broadcast) return refusal(404, 'Broadcast not found');
      const at = chat.now();
      // One moment for both fields. The later `updated_at` brings the broadcast to clients that
      // already had it.
      Object.assign(broadcast, { content: bodyOf(request).content, edited_at: at, updated_at: at });
      return json({ success: true });
    },
    'DELETE /calendar/chat/broadcasts/:broadcast': ({ params }) => {
      const broadcast = chat.broadcasts.find(({ id }) => id === Number(params.broadcast));
      if (!broadcast) return refusal(404, 'Broadcast not found');
      const at = chat.now();
      // Marked rather than removed, so that clients asking for changes are told of the deletion.
      Object.assign(broadcast, { deleted_at: at, updated_at: at });
      return json({ success: true });
    },
    'GET /calendar/chat/broadcast-recipients-count': () => json({ count: backend.accounts.length }),
  });
}

/** A new telephone: what was sealed for the old key can no longer be read there. */
export function renewKeys(
  backend: Backend,
  account: AppAccount,
  keys: Pick<AppAccount, 'publicKey' | 'privateKey'>,
): void {
  // Changes the account in place, so whoever holds it opens texts with the new private key from
  // now on.
  Object.assign(account, keys);
  // The default of 1 must match the one in `chatRoutes`: a first change leads from 1 to 2, and a
  // text sent with version 1 is then refused.
  backend.chat.keyVersions.set(account.id, (backend.chat.keyVersions.get(account.id) ?? 1) + 1);
}
