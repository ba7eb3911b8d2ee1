/*
 * Sends one stored letter as a PDF to several colleagues, in such a way that the same call can be
 * repeated until everybody has it. What must hold for the whole letter is checked first and
 * refuses the call; after that, a failure concerns a single colleague and comes back as isSent
 * false. A success leaves a row in messaging_letters, which is looked up before the next attempt.
 * A failure leaves none, so that colleague is tried again.
 */
import { createHash } from 'node:crypto';
import { z } from 'zod';
import { rowId, shortText } from '../core/calls/fields.ts';
import type { Database, DoctorData } from '../core/database.ts';
import { desktop } from '../core/processes/desktop.ts';
import { SerialQueue } from '../core/processes/queue.ts';
import { refuse } from '../core/refusal.ts';
import { callService } from '../network/services.ts';
import { noteReceipt, texts } from '../prescriptions/prescriptions.ts';
import { requireOwnDocument } from '../record/record.ts';
import { callMessaging } from './service.ts';
import { readMessagingSettings } from './sessions.ts';

export const letterInput = {
  /** The stored letter, which notes who has it. */
  letterId: rowId,
  /** Names what the letter says, however often it is sent, printed or saved. */
  letterKey: z.uuid(),
  fileName: z.string().min(1).max(200),
  messageText: z.string().max(100_000),
  /** One for each colleague, by his id in the directory of doctors, which the service uses too. */
  letters: z.array(z.object({ colleagueId: rowId, name: shortText, html: z.string().min(1) })).min(1),
};
type LetterInput = z.output<z.ZodObject<typeof letterInput>>;

export interface SentLetter {
  colleagueId: number;
  isSent: boolean;
  /** The colleague hasn't registered yet, and needs this code. */
  inviteCode: string | null;
}

const sending = new SerialQueue();
const UPLOAD_SECONDS = 30;

/** Sends a letter to each colleague in turn. One who has it already doesn't get it again. */
export async function sendLetters(
  here: DoctorData,
  { letters, ...letter }: LetterInput,
): Promise<SentLetter[]> {
  const { db } = here;
  const stored = texts.get(db, letter.letterId) ?? refuse('prescription_missing');
  requireOwnDocument(db, 'texts', stored);
  const token = readMessagingSettings(db).chat_session_token ?? refuse('messaging_signed_out');
  // Lookup and sending must stay together in the queue under the letter's key: two overlapping
  // calls could otherwise both find no row and both send.
  return sending.run(letter.letterKey, async () => {
    const results: SentLetter[] = [];
    for (const colleague of letters) {
      const sent = sentBefore(db, letter.letterKey, colleague.colleagueId);
      results.push(sent ?? (await sendLetter(here, token, { ...letter, ...colleague })));
    }
    return results;
  });
}

function sentBefore(db: Database, letterKey: string, colleagueId: number): SentLetter | undefined {
  const row = db.get<{ inviteCode: string | null }>`
    SELECT invite_code AS inviteCode FROM messaging_letters
    WHERE letter_key = ${letterKey} AND colleague_id = ${colleagueId}`;
  // A row counts as sent even if its invite code is null, as it is for a colleague who has
  // registered.
  return row && { colleagueId, isSent: true, inviteCode: row.inviteCode };
}

interface Letter extends Omit<LetterInput, 'letters'> {
  colleagueId: number;
  name: string;
  html: string;
}

const chatAnswer = z.object({
  chat_id: z.number().optional(),
  id: z.number().optional(),
  peer_is_registered: z.boolean().optional(),
});
const inviteAnswer = z.object({ invite_code: z.string() });
const ticketAnswer = z.object({ upload_token: z.string(), upload_id: z.union([z.string(), z.number()]) });
const uploadAnswer = z.object({ upload_id: z.union([z.string(), z.number()]) });

async function sendLetter(here: DoctorData, token: string, letter: Letter): Promise<SentLetter> {
  const { colleagueId, letterKey, fileName, messageText } = letter;
  const post = (path: string, json: object) => callMessaging(token, path, { json, ifLost: 'repeat' });
  try {
    // Made before the first request, so that a letter that can't be turned into a PDF opens no
    // chat and invites nobody.
    const pdf = await desktop().hidden.pdf(letter.html);
    const chat = chatAnswer.parse(await post('chats/private', { peer_user_id: colleagueId }));
    const chatId = chat.chat_id ?? chat.id;
    if (chatId === undefined) throw new Error('no chat');
    // Must come before the message: if the invitation fails, nothing has been sent or stored yet,
    // and the next call can still fetch the code. A missing peer_is_registered counts as
    // registered; it takes an explicit false to invite.
    const inviteCode =
      chat.peer_is_registered === false
        ? inviteAnswer.parse(await post(`users/${colleagueId}/invite`, { invited_via: 'app' })).invite_code
        : null;
    const ticket = ticketAnswer.parse(await post('uploads/message-ticket', { chat_id: chatId }));
    const uploadId = await uploadPdf(ticket.upload_token, fileName, pdf);
    // If just the answer is lost, no row is written although the message may have arrived, and the
    // next call goes through all the steps again. The upload may then have another id, but the
    // hash depends on the key and the colleague alone. 32 of its 64 hex digits are used.
    await post(`chats/${chatId}/messages`, {
      upload_ids: [uploadId],
      attachments_meta: [
        {
          upload_id: uploadId,
          filename: fileName,
          mime_type: 'application/pdf',
          file_size: pdf.length,
          kind: 'pdf',
        },
      ],
      text: messageText || fileName,
      // The same for every attempt, by which the service knows a message that it has already.
      client_message_id: createHash('sha256')
        .update(`${letterKey} ${colleagueId}`)
        .digest('hex')
        .slice(0, 32),
    });
    const at = new Date().toISOString();
    // Row and receipt are written together or not at all. With a row but no receipt, the next call
    // would skip this colleague and the receipt would stay missing.
    here.db.transaction(() => {
      here.db.run`
        INSERT OR IGNORE INTO messaging_letters (letter_key, colleague_id, invite_code, sent_at)
        VALUES (${letterKey}, ${colleagueId}, ${inviteCode}, ${at})`;
      noteReceipt(here, letter.letterId, letterKey, { id: colleagueId, name: letter.name, at });
    });
    return { colleagueId, isSent: true, inviteCode };
  } catch (error) {
    // The error ends here, so that the loop in sendLetters goes on to the next colleague.
    console.error('[messaging] a letter was not sent:', reasonOf(error));
    return { colleagueId, isSent: false, inviteCode: null };
  }
}

/** Never the service's answer, which may hold a code. */
const reasonOf = (error: unknown) =>
  error instanceof z.ZodError ? 'unexpected answer' : (error as Error).message;

async function uploadPdf(uploadToken: string, fileName: string, pdf: Uint8Array): Promise<string | number> {
  const form = new FormData();
  form.append('file', new Blob([Buffer.from(pdf)], { type: 'application/pdf' }), fileName);
  // The Response encodes the form and names its boundary in the content-type header. Header and
  // bytes must come from this same object, or the boundary wouldn't match.
  const body = new Response(form);
  const response = await callService('messaging', {
    path: '/upload/attachment',
    headers: { 'x-upload-token': uploadToken, 'content-type': body.headers.get('content-type')! },
    body: Buffer.from(await body.arrayBuffer()),
    timeoutMs: UPLOAD_SECONDS * 1000,
    ifLost: 'repeat',
  });
  if (!response.ok) throw new Error(`HTTP ${response.status}`);
  return uploadAnswer.parse(JSON.parse(response.body.toString())).upload_id;
}
