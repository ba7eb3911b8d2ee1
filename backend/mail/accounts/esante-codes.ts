/*
 * Finds login codes in mail from esante.lu in the inbox of an account set aside for them, and
 * flags or deletes the message that brought one. A caller can first take a mark naming the newest
 * message, then poll with it in `after` until a later message holds a code. That answer also gives
 * a `ref`, which the two follow-up operations take back. They look for a code in that message
 * again before they touch it.
 */
import { setTimeout as sleep } from 'node:timers/promises';
import { z } from 'zod';
import type { MessageRef, MessageSummary } from '#shared/mail/mail.ts';
import { count, rowId } from '../../core/calls/fields.ts';
import type { DoctorData } from '../../core/database.ts';
import { operation } from '../../core/operation.ts';
import { serverId } from '../fields.ts';
import { fail } from '../mail-error.ts';
import type { Mailbox } from '../mailboxes/mailbox.ts';
import { mailboxOf } from '../mailboxes/open-mailboxes.ts';
import { renderMessageContent } from '../reading/display.ts';
import { jsonOf } from './oauth.ts';

/** The code opens the shared care record. These operations reveal and touch no other mail, so they need no mail right. */
const needs = 'patients.profile';
const POLL_MS = 2000;

export const esanteCodeOperations = {
  /** With `mark`, names the newest message. Otherwise waits for a code that came after that mark, or since a time. */
  'get-last-esante-code': operation('GET email-accounts/:id/last-esante-code', {
    needs,
    seconds: 90,
    input: {
      id: rowId,
      mark: z.unknown().optional(),
      since: z.iso.datetime({ offset: true }).optional(),
      after: serverId.optional(),
      wait: count(0, 30_000),
    },
    async run({ id, mark, since, after, wait }, call) {
      const inbox = await inboxOf(call, id);
      if (mark !== undefined) return { mark: markOf((await newest(inbox))[0]) };
      const deadline = Date.now() + wait;
      // The last pause is cut to end at the deadline: with `wait` 5000 and instant reads, the
      // inbox is read at 0, 2000, 4000 and 5000 ms. With `wait` 0 it is read once.
      for (let next = after; ; await sleep(Math.max(0, Math.min(POLL_MS, deadline - Date.now())))) {
        const arrived = arrivedAfter(await newest(inbox), next, since);
        const found = await firstCode(inbox.mailbox, arrived);
        // Moving the mark on keeps the next round from opening the same messages again. If nothing
        // arrived, the old mark stays.
        if (next && arrived[0]) next = markOf(arrived[0]);
        if (!found && Date.now() < deadline) continue;
        // `next` is returned even without a code, so that the caller can go on from there.
        if (after) return { code: null, receivedAt: null, ...found, next };
        return found ? { code: found.code, receivedAt: found.receivedAt } : null;
      }
    },
  }),
  'mark-esante-code-seen': onCodeMail('seen', (mailbox, { folder, id }) =>
    mailbox.setFlags(folder, [id], { seen: true }),
  ),
  'delete-esante-code': onCodeMail('delete', (mailbox, { folder, id }) => mailbox.remove(folder, [id])),
};

function onCodeMail(action: string, act: (mailbox: Mailbox, ref: MessageRef) => Promise<void>) {
  return operation(`POST email-accounts/:id/esante-code-${action}`, {
    needs,
    input: { id: rowId, ref: serverId },
    async run({ id, ref }, call) {
      const { mailbox, folder } = await inboxOf(call, id);
      const { envelope } = await mailbox.read({ accountId: id, folder, id: String(read(ref).id) });
      // The ref comes from the caller and could name any message, so one without a code counts as
      // not found.
      if (!(await firstCode(mailbox, [envelope]))) fail('not_found');
      await act(mailbox, envelope.ref);
      return { ok: true };
    },
  });
}

async function inboxOf(data: DoctorData, id: number) {
  const { mailbox, account } = await mailboxOf(data, id);
  if (!account.is_for_esante) fail('invalid');
  // Both IMAP and Graph know the inbox by this name.
  return { mailbox, folder: account.provider === 'outlook' ? 'inbox' : 'INBOX' };
}

const newest = async ({ mailbox, folder }: { mailbox: Mailbox; folder: string }) =>
  (await mailbox.page({ folder, previews: false })).items;

/**
 * For an empty inbox both fields are null, and arrivedAfter then lets every message through.
 */
const markOf = (message?: MessageSummary) =>
  JSON.stringify({ receivedAt: message?.date ?? null, id: message?.ref.id ?? null });
const read = (mark: string) => jsonOf(Buffer.from(mark));

/**
 * Counts on the newest message coming first. If the marked message has left the page, dates decide
 * instead: an equal, missing or unreadable date counts as arrived, so a code is rather seen twice
 * than missed.
 */
function arrivedAfter(messages: MessageSummary[], mark?: string, since?: string): MessageSummary[] {
  const { id, receivedAt } = mark ? read(mark) : { id: null, receivedAt: since };
  const marked = messages.findIndex(({ ref }) => ref.id === id);
  if (marked >= 0) return messages.slice(0, marked);
  return messages.filter(({ date }) => !date || !(Date.parse(date) < Date.parse(String(receivedAt))));
}

async function firstCode(mailbox: Mailbox, messages: MessageSummary[]) {
  for (const { ref, from, date } of messages) {
    if (!/[@.]esante\.lu$/i.test(from?.address ?? '')) continue;
    const { text } = await renderMessageContent((await mailbox.read(ref, { withText: true })).segments);
    // Takes 6 to 8 digits at most 120 non-digits after the keyword: "Votre code : 123456" gives
    // 123456, while "code 12345" gives nothing.
    const code = /(?:code|passe?|otp)\D{0,120}\b(\d{6,8})\b/i.exec(text)?.[1];
    if (code) return { code, receivedAt: date, ref: JSON.stringify({ id: ref.id }) };
  }
}
