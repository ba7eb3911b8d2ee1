import { asObject } from '#shared/json.ts';
import type { DoctorData } from '../core/database.ts';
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
  const messages = await readMessages(here, Array.isArray(answer.messages) ? answer.messages : []);
  here.db.transaction(() => {
    for (const each of messages) ingest(here, each, account);
  });
}
