/*
 * Keeps one open mailbox for each doctor and account, so that later calls find it again instead of
 * signing in anew. `mailboxOf` loads the class for the account's provider when it is needed, then
 * reuses the entry in `opened` or replaces it if the login details differ. The other two functions
 * close mailboxes and drop their entries.
 */
import type { EmailAccount } from '#shared/mail/mail.ts';
import type { DoctorCode } from '../../core/data/doctor-code.ts';
import type { DoctorData } from '../../core/database.ts';
import { requireAccount } from '../accounts/store.ts';
import { AccountState } from './account-state.ts';
import type { Mailbox } from './mailbox.ts';

export interface OpenMailbox {
  account: EmailAccount;
  state: AccountState;
  mailbox: Mailbox;
}

const loadImap = async () => (await import('./imap/imap-mailbox.ts')).ImapMailbox;
const loadKind: Record<EmailAccount['provider'], () => Promise<new (state: AccountState) => Mailbox>> = {
  imap: loadImap,
  gmail: loadImap,
  outlook: async () => (await import('./graph/graph-mailbox.ts')).GraphMailbox,
  demo: async () => (await import('./demo/demo-mailbox.ts')).DemoMailbox,
};

const opened = new Map<string, OpenMailbox>();

/** Returns an account's mailbox, which stays open for the next call. */
export async function mailboxOf(data: DoctorData, accountId: number): Promise<OpenMailbox> {
  const Kind = await loadKind[requireAccount(data, accountId).provider]();
  // The account is read again because it may have changed or gone during the import. From here to
  // `opened.set` nothing waits, so two calls at once can't both open a mailbox under one key.
  const account = requireAccount(data, accountId);
  const key = `${data.doctor} ${accountId}`;
  const known = opened.get(key);
  // A restored backup may have put another account under the same id.
  if (known && loginOf(known.account) === loginOf(account)) return { ...known, account };
  known?.mailbox.close();
  const state = new AccountState(data.doctor, account);
  const open = { account, state, mailbox: new Kind(state) };
  opened.set(key, open);
  return open;
}

/**
 * Joins the columns that tell one login from another. A new signature isn't among them and keeps
 * the mailbox open.
 */
const loginOf = (account: EmailAccount) =>
  (['provider', 'email', 'imap_host', 'imap_port', 'imap_username', 'smtp_host', 'smtp_port'] as const)
    .map((column) => account[column])
    .join('\n');

export function forgetMailbox(doctor: DoctorCode, accountId: number): void {
  opened.get(`${doctor} ${accountId}`)?.mailbox.close();
  opened.delete(`${doctor} ${accountId}`);
}

export function closeMailboxes(): void {
  for (const { mailbox } of opened.values()) mailbox.close();
  opened.clear();
}
