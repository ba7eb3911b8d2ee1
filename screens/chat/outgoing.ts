/*
 * Keeps what the practice writes until it has arrived: messages on their way, drafts, and
 * corrections that were begun. `OutgoingMessages` holds the unsent messages by conversation,
 * mirrors them in `localStorage` and sends those of one conversation one after the other. Drafts
 * and corrections go straight to `localStorage` under keys of their own. Chosen files live in
 * memory only, so the window is told which names would be lost with it.
 */
import type { ChatMessage, PracticeRole, UnsentChatMessage } from '#shared/chat/chat.ts';
import { groupBy } from '#shared/group-by.ts';
import { parseJson } from '#shared/json.ts';
import { Observable } from '../data/observable.ts';
import { makeRequest, upload } from '../data/operations.ts';
import { askBeforeFilesAreLost } from '../ui/pages/unsaved.ts';
import { rowKey } from './scope.ts';

export interface ChatAttachment {
  key: string;
  name: string;
  /** A file from this computer. After a restart it must be chosen again. */
  file?: File;
  /** A document of the patient's record. */
  mark?: { kind: string; documentId: number; addressee?: number; localPatientId: number };
}

export interface Outgoing extends UnsentChatMessage {
  attachment?: ChatAttachment;
  mediaGroupId?: string;
  status: 'sending' | 'sent' | 'error';
  /** The message that it has become. */
  sentId?: number;
  error?: Error;
}

interface State {
  /** What is on its way, or couldn't leave, by conversation. */
  messages: Record<string, Outgoing[]>;
}

/** Outlives the page and the window: nothing that was written is lost before it has arrived. */
export class OutgoingMessages extends Observable<State> {
  constructor() {
    super({ messages: readKept() });
  }

  /** Sends in order, so that a text follows the one before it. */
  readonly #tails = new Map<string, Promise<unknown>>();

  /**
   * The time is an ISO string in UTC, so comparing two of them as text also puts them in order of
   * time.
   */
  add(doctor: string, account: number, lang: string, message: Omit<Outgoing, 'status' | 'writtenAt'>): void {
    this.#send(doctor, account, lang, { ...message, writtenAt: new Date().toISOString() }, false);
  }

  /** It may have been overtaken by its own correction. Then it is refused with "chat_overtaken". */
  retry(doctor: string, account: number, lang: string, message: Omit<Outgoing, 'status'>): void {
    // A first attempt sends no `after` at all, a retry always does. Without a known message it is
    // 0.
    this.#send(doctor, account, lang, { ...message, after: message.after ?? 0 }, true);
  }

  #send(
    doctor: string,
    account: number,
    lang: string,
    given: Omit<Outgoing, 'status'>,
    isRetry: boolean,
  ): void {
    const key = rowKey(doctor, account);
    this.#put(key, { ...given, status: 'sending' });
    // Waits for the conversation's previous message. Other conversations have their own tail and
    // aren't held up.
    const sent = (this.#tails.get(key) ?? Promise.resolve()).then(async () => {
      // What arrived meanwhile may have been written before it.
      const message =
        this.state.messages[key]?.find((each) => each.clientMsgId === given.clientMsgId) ?? given;
      // A failure ends here and becomes a status, so the tail doesn't reject and the next message
      // still gets its turn.
      try {
        const { message: sent } = await send(doctor, account, lang, message, isRetry);
        // Then raises `after` of messages written later. If this one became 50 and the next was
        // written after 40, the next now has 50, so a retry doesn't take this message for an
        // answer it hadn't seen. One whose `after` is lower than this message's is left as it was.
        this.#put(key, { ...message, status: 'sent', sentId: sent.id });
        // An earlier answer of the practice may still have overtaken it.
        for (const later of this.state.messages[key] ?? [])
          if (later.writtenAt > message.writtenAt && (later.after ?? 0) >= (message.after ?? 0))
            this.#put(key, { ...later, after: Math.max(later.after ?? 0, sent.id) });
      } catch (error) {
        this.#put(key, { ...message, status: 'error', error: error as Error });
      }
    });
    this.#tails.set(key, sent);
  }

  remove(key: string, clientMsgId: string): void {
    localStorage.removeItem(keptKey(key, clientMsgId));
    const left = (this.state.messages[key] ?? []).filter((each) => each.clientMsgId !== clientMsgId);
    this.update({ messages: { ...this.state.messages, [key]: left } });
  }

  /**
   * Storage is written before the state. A sent message leaves storage but stays in the state
   * until `remove`.
   */
  #put(key: string, message: Outgoing): void {
    const place = keptKey(key, message.clientMsgId);
    if (message.status === 'sent') localStorage.removeItem(place);
    else localStorage.setItem(place, JSON.stringify(keptForm(message)));
    const present = this.state.messages[key] ?? [];
    const isKnown = present.some(({ clientMsgId }) => clientMsgId === message.clientMsgId);
    // Replaced in place, so a retried message keeps its position in the conversation.
    const next = isKnown
      ? present.map((each) => (each.clientMsgId === message.clientMsgId ? message : each))
      : [...present, message];
    this.update({ messages: { ...this.state.messages, [key]: next } });
  }
}

const KEPT = 'chat-outgoing';
const keptKey = (key: string, clientMsgId: string) => `${KEPT} ${key} ${clientMsgId}`;

/**
 * A `File` can't be written as JSON, and an error wouldn't survive it usefully. Name and `mark` of
 * the attachment stay.
 */
const keptForm = ({ attachment, error, ...message }: Outgoing) => ({
  ...message,
  attachment: attachment && { ...attachment, file: undefined },
});

/**
 * Whatever was still being sent when the window closed comes back as failed, since nobody waits
 * for its answer any more. The conversation is the second part of the storage name, so its key
 * must not contain a space.
 */
function readKept(): State['messages'] {
  const names = Object.keys(localStorage).filter((name) => name.startsWith(`${KEPT} `));
  const kept = names.flatMap((name) => {
    const message = parseJson(localStorage.getItem(name)) as ReturnType<typeof keptForm> | undefined;
    // Earlier versions didn't keep the time.
    return message
      ? { ...{ writtenAt: '' }, ...message, status: 'error' as const, key: name.split(' ')[1]! }
      : [];
  });
  kept.sort((one, other) => one.writtenAt.localeCompare(other.writtenAt));
  return Object.fromEntries(groupBy(kept, ({ key }) => key));
}

/**
 * Must stand below `KEPT`: the constructor reads storage at once and needs that constant.
 */
export const outgoing = new OutgoingMessages();

/**
 * Three ways out: plain text, a file uploaded from this computer, or a document of the record
 * named by its `mark`. An attachment must have one of the two by now. An empty caption is sent as
 * null.
 */
async function send(
  doctor: string,
  account: number,
  lang: string,
  { clientMsgId, body, senderRole, replyTo, attachment, mediaGroupId, after }: Omit<Outgoing, 'status'>,
  isRetry: boolean,
): Promise<{ message: ChatMessage }> {
  const place = {
    ...{ backendPatientId: account, sender_role: senderRole, lang, client_msg_id: clientMsgId },
    after: isRetry ? after : null,
  };
  if (!attachment) return makeRequest('send-chat-message', { ...place, body, reply_to: replyTo }, doctor);
  const described = { ...place, caption: body || null, media_group_id: mediaGroupId };
  if (attachment.file)
    return upload('send-chat-file', { ...described, file_name: attachment.name }, attachment.file, {
      doctor,
    });
  const { kind, documentId, addressee, localPatientId } = attachment.mark!;
  const mark = { kind, document_id: documentId, addressee, local_patient_id: localPatientId };
  return makeRequest('send-chat-file', { ...described, ...mark }, doctor);
}

/** The files that wait beside each draft. They can't outlive the window. */
const drafted = new Map<string, readonly ChatAttachment[]>();
export const readDraftedFiles = (doctor: string, account: number): readonly ChatAttachment[] =>
  drafted.get(rowKey(doctor, account)) ?? [];
export const keepDraftedFiles = (doctor: string, account: number, files: readonly ChatAttachment[]): void =>
  void drafted.set(rowKey(doctor, account), files);

// Names only attachments that hold a `File`. Documents of the record can be found again and don't
// cause a question.
askBeforeFilesAreLost(() =>
  [
    ...[...drafted.values()].flat(),
    ...Object.values(outgoing.state.messages)
      .flat()
      .flatMap(({ status, attachment }) => (attachment && status !== 'sent' ? attachment : [])),
  ].flatMap(({ name, file }) => (file ? name : [])),
);

export const draftKey = (doctor: string, account: number): string => `chat-draft ${rowKey(doctor, account)}`;
export const readDraft = (key: string): string => localStorage.getItem(key) ?? '';
/**
 * An emptied draft is removed, so `readDraft` gives an empty string for it as for one never begun.
 */
export function keepDraft(key: string, text: string): void {
  if (text) localStorage.setItem(key, text);
  else localStorage.removeItem(key);
}

/** A message that is being corrected. */
export interface Editing {
  id: number;
  body: string;
  role: PracticeRole;
}

/**
 * The space at the end matters, as `readEdits` searches by prefix: without it, a key ending in 1
 * would also match one ending in 12.
 */
const editKey = (doctor: string, account: number) => `chat-edit ${rowKey(doctor, account)} `;

/** The corrections that were begun in a conversation, with what was typed so far. */
export const readEdits = (doctor: string, account: number): (Editing & { typed: string })[] =>
  Object.keys(localStorage)
    .filter((name) => name.startsWith(editKey(doctor, account)))
    .flatMap(
      (name) => (parseJson(localStorage.getItem(name)) as (Editing & { typed: string }) | undefined) ?? [],
    );

export const keepEdit = (doctor: string, account: number, editing: Editing, typed: string): void =>
  localStorage.setItem(editKey(doctor, account) + editing.id, JSON.stringify({ ...editing, typed }));

export const forgetEdit = (doctor: string, account: number, messageId: number): void =>
  localStorage.removeItem(editKey(doctor, account) + messageId);
