import type { Call } from '../core/operation.ts';
import { Refusal } from '../core/refusal.ts';
import { esanteCodes } from '../mail/mail.ts';

export interface CodeMailboxIssue {
  email: string;
  reason: 'offline' | 'reauthorize' | 'mailbox';
}

export interface CodeMailbox {
  id: number;
  email: string;
}

export type CodeAnswer = {
  code?: string | null;
  receivedAt?: string | null;
  /** The mark for the next question. */
  next?: string;
  /** Names the mail with the code. */
  ref?: string;
} | null;

/** The mailboxes in which the doctor gets the codes of his eHealth sign-in, wherever his data are. */
export interface CodeMailboxes {
  /** Empty if they can't be listed. */
  list(): Promise<CodeMailbox[]>;
  /** Names the newest mail. */
  mark(id: number): Promise<string | undefined>;
  /** Waits for a code for some seconds. */
  code(id: number, question: { after?: string; since: string }): Promise<CodeAnswer>;
  markSeen(id: number, ref: string): Promise<unknown>;
  remove(id: number, ref: string): Promise<unknown>;
  reasonOf(error: unknown): CodeMailboxIssue['reason'];
}

const WAIT_MS = 15_000;

export const codeMailboxesOf = ({ ask }: Call): CodeMailboxes => ({
  list: async () => {
    const accounts = await ask(esanteCodes.accounts, {}).catch(() => []);
    return accounts.filter(({ is_for_esante }) => is_for_esante !== 0);
  },
  mark: async (id) => {
    const answer = await ask(esanteCodes.last, { id, mark: 1 });
    return answer && 'mark' in answer ? answer.mark : undefined;
  },
  code: async (id, question) => {
    const answer = await ask(esanteCodes.last, { id, ...question, wait: WAIT_MS });
    return answer && 'code' in answer ? answer : null;
  },
  markSeen: (id, ref) => ask(esanteCodes.markSeen, { id, ref }),
  remove: (id, ref) => ask(esanteCodes.remove, { id, ref }),
  reasonOf(error) {
    const code = error instanceof Refusal ? error.code : '';
    if (code === 'mail_offline' || code === 'server_unreachable') return 'offline';
    return code === 'mail_reauthorize' ? 'reauthorize' : 'mailbox';
  },
});
