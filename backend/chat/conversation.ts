import { setTimeout as wait } from 'node:timers/promises';
import { asArray, asObject } from '#shared/json.ts';
import type { DoctorData } from '../core/database.ts';
import { announce } from '../core/events.ts';
import { Refusal } from '../core/refusal.ts';
import { sendBackendRequest } from '../online/online.ts';
import { ingest, readMessages } from './ingest.ts';

export const conversationPath = (account: number) => `/calendar/chat/conversations/${account}/messages`;

/** Reads one patient's newest messages, or those before one, and stores them. */
export async function readPage(
  here: DoctorData,
  account: number,
  { before, limit }: { before?: number; limit: number },
): Promise<void> {
  const query = { limit: String(limit), ...(before && { before_id: String(before) }) };
  const answer = asObject(
    await sendBackendRequest(here, { path: conversationPath(account), query, timeoutMs: 15_000 }),
  );
  const messages = await readMessages(here, asArray(answer.messages));
  here.db.transaction(() => {
    for (const each of messages) ingest(here, each, account);
  });
}

/** How long stored messages are kept back for a service that is slow to answer. */
const PATIENCE_MS = 2000;

/** Like `readPage`, for a page that can also be shown as it is stored. Returns whether it is up to date. */
export async function refreshPage(
  here: DoctorData,
  account: number,
  page: { before?: number; limit: number },
): Promise<boolean> {
  const newest = () =>
    here.db.value<number | null>`SELECT max(backend_message_id) FROM chat_messages_cache
      WHERE backend_patient_id = ${account}` ?? null;
  const stored = newest();
  const reading = readPage(here, account, page).then(
    () => true,
    (error) => (error instanceof Refusal ? false : Promise.reject(error)),
  );
  if (stored === null) return reading;
  const isSettled = reading.then(
    () => true,
    () => true,
  );
  if (await Promise.race([isSettled, wait(PATIENCE_MS, false, { ref: false })])) return reading;
  void reading
    .then(() => {
      if (newest() !== stored) announce('chat', here.doctor, { backendPatientId: account });
    })
    .catch((error) => console.error('[chat] a conversation was not read:', (error as Error).message));
  return false;
}
