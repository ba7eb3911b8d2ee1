/*
 * Keeps the mail accounts in `email_accounts`, with passwords and tokens sealed before they are
 * written. Reads go through one list query, which tests whether each secret can be opened but
 * hands out only the other columns. Changes go through changeEmailAccount, which also announces
 * them; an insert writes a bare row and lets the update fill it. Opening the secrets is left to
 * the code that connects.
 */
import type { EmailAccount, MailProvider } from '#shared/mail/mail.ts';
import { seal, sealedState } from '../../core/data/sealed.ts';
import { type Database, type DoctorData, type Sql, sql } from '../../core/database.ts';
import { announce } from '../../core/events.ts';
import { type RefusalCode, refuse } from '../../core/refusal.ts';
import { fail } from '../mail-error.ts';
import { demoAccounts } from '../mailboxes/demo/accounts.ts';

export interface OAuthTokenRecord {
  accessToken: string;
  /**
   * Empty if the provider has given none.
   */
  refreshToken: string;
  /** In milliseconds since 1970. */
  expiresAt: number;
  /**
   * Absent if the provider didn't name it; getAccessToken then skips its check of the Outlook
   * rights.
   */
  scope?: string;
}

/**
 * An OAuth account brings `tokens` and an IMAP account `imap`. The columns of a missing `imap` are
 * cleared, but stored secrets stay.
 */
export interface EmailAccountInput {
  email: string;
  provider: MailProvider;
  displayName: string | null;
  tokens?: OAuthTokenRecord;
  imap?: {
    host: string;
    port: number;
    secure: boolean;
    username: string;
    /** Empty keeps the stored one. */
    password: string;
    smtpHost: string | null;
    smtpPort: number | null;
  };
}

/**
 * Names each column, so that the sealed ones stay out. A new column must be added here to reach
 * callers.
 */
const publicColumns = sql`id, email, provider, display_name, imap_host, imap_port, imap_secure, imap_username,
  smtp_host, smtp_port, last_status, last_status_message, last_checked_at, is_for_esante, is_practice, signature,
  created_at, updated_at`;

export const listEmailAccounts = (db: Database): EmailAccount[] =>
  db.all<EmailAccount & { secret: Buffer | null }>`SELECT ${publicColumns},
    iif(provider = 'imap', imap_password_encrypted, oauth_tokens_encrypted) AS secret
    FROM email_accounts ORDER BY id`.map(({ secret, ...account }) => ({
    ...account,
    ...problemOf(account, secret),
  }));

/** A mailbox whose secret can't be read is out of order, however its last check ended. */
function problemOf({ provider }: EmailAccount, secret: Buffer | null): Partial<EmailAccount> {
  // An IMAP password sealed elsewhere gives `mail_password_lost`, and OAuth tokens give
  // `mail_reauthorize`. Any other trouble is passed on under its own name. This overrides the
  // status only in the answer, not in the database.
  const state = sealedState(secret && String(secret));
  if (state === 'unset' || state === 'readable') return {};
  const lost: RefusalCode = provider === 'imap' ? 'mail_password_lost' : 'mail_reauthorize';
  return { last_status: 'error', last_status_message: state === 'sealed_elsewhere' ? lost : state };
}

export const getEmailAccount = (db: Database, id: number): EmailAccount =>
  listEmailAccounts(db).find((account) => account.id === id) ?? refuse('not_found');

/** The stored accounts, after the demo's. */
export const usableAccounts = (data: DoctorData): EmailAccount[] => [
  ...demoAccounts(data),
  ...listEmailAccounts(data.db),
];

/**
 * Unlike getEmailAccount, this finds demo accounts too.
 */
export const requireAccount = (data: DoctorData, id: number): EmailAccount =>
  usableAccounts(data).find((account) => account.id === id) ?? fail('not_found');

/**
 * An IMAP account without an SMTP host can only receive. The others need none.
 */
export const canSend = ({ provider, smtp_host }: EmailAccount): boolean =>
  provider !== 'imap' || Boolean(smtp_host);

/**
 * Gmail reached over plain IMAP counts too, as with `imap.gmail.com`.
 */
export const isGmail = ({ provider, imap_host }: Pick<EmailAccount, 'provider' | 'imap_host'>): boolean =>
  provider === 'gmail' || /^imap\.(gmail|googlemail)\.com$/i.test(imap_host ?? '');

/** Returns the new account's id. */
export function insertEmailAccount(data: DoctorData, input: EmailAccountInput): number {
  const { db } = data;
  // The transaction keeps a failed update from leaving a row with nothing but an address and a
  // provider.
  return db.transaction(() => {
    refuseDuplicate(db, input, 0);
    const { id } =
      db.run`INSERT INTO email_accounts (email, provider) VALUES (${input.email}, ${input.provider})`;
    updateEmailAccount(data, id, input);
    return id;
  });
}

export function updateEmailAccount(data: DoctorData, id: number, input: EmailAccountInput): void {
  const { email, provider, displayName, tokens, imap } = input;
  refuseDuplicate(data.db, input, id);
  const sealedTokens = tokens && sealBytes(JSON.stringify(tokens));
  // An empty password becomes null, and `coalesce` below then keeps the stored one. Missing tokens
  // work the same way.
  const sealedPassword = imap?.password ? sealBytes(imap.password) : null;
  changeEmailAccount(
    data,
    id,
    sql`email = ${email}, provider = ${provider}, display_name = ${displayName},
      imap_host = ${imap?.host}, imap_port = ${imap?.port}, imap_secure = ${imap?.secure},
      imap_username = ${imap?.username}, smtp_host = ${imap?.smtpHost}, smtp_port = ${imap?.smtpPort},
      oauth_tokens_encrypted = coalesce(${sealedTokens}, oauth_tokens_encrypted),
      imap_password_encrypted = coalesce(${sealedPassword}, imap_password_encrypted)`,
  );
}

export function changeEmailAccount({ db, doctor }: DoctorData, id: number, set: Sql): void {
  const { changes } = db.run`UPDATE email_accounts SET ${set}, updated_at = datetime('now') WHERE id = ${id}`;
  // Comes before the announcement, so an unknown id announces nothing.
  if (!changes) refuse('not_found');
  announce('mail-accounts', doctor);
}

/**
 * Deleting an account that is already gone is no error.
 */
export function deleteEmailAccount({ db, doctor }: DoctorData, id: number): void {
  db.run`DELETE FROM email_accounts WHERE id = ${id}`;
  announce('mail-accounts', doctor);
}

function refuseDuplicate(db: Database, { email, provider }: EmailAccountInput, id: number): void {
  const isTaken = db.value`SELECT 1 FROM email_accounts
    WHERE email = ${email} COLLATE NOCASE AND provider = ${provider} AND id <> ${id}`;
  if (isTaken) refuse('mail_account_exists');
}

/**
 * Stored as bytes; readers turn them back with String() before unsealing.
 */
export const sealBytes = (secret: string) => Buffer.from(seal(secret));
