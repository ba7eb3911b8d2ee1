import { type ConnectionOptions, getCACertificates } from 'node:tls';
import { isSealedElsewhere, unseal } from '../../core/data/sealed.ts';
import { SerialQueue } from '../../core/processes/queue.ts';
import { fail, MailError, type MailErrorCode } from '../mail-error.ts';
import type { AccountState } from '../mailboxes/account-state.ts';
import { requestTokens } from './oauth.ts';
import { type OAuthTokenRecord, sealBytes } from './store.ts';

/** The login at the IMAP and SMTP servers. Secrets are decrypted only here, when a connection is opened. */
export async function loginOf(
  state: AccountState,
): Promise<{ user: string; pass?: string; accessToken?: string }> {
  const { id, provider, email, imap_username: user, imap_host, smtp_host } = state.account;
  if (provider === 'gmail') return { user: email, accessToken: await getAccessToken(state) };
  // A call that began before the account was changed must not take the new password to the former servers.
  const sealed = state.db.value<Buffer | null>`SELECT imap_password_encrypted FROM email_accounts
    WHERE id = ${id} AND imap_host IS ${imap_host} AND smtp_host IS ${smtp_host}`;
  const pass = sealed && open(sealed, 'password_lost');
  return user && pass ? { user, pass } : fail('mailbox', 'IMAP configuration is incomplete');
}

/** A practice's own mail server may have a certificate of a private authority. */
export const trustedAuthorities = (): { ca?: string[] } =>
  process.env.VUZO_MAIL_CA ? { ca: [...getCACertificates(), process.env.VUZO_MAIL_CA] } : {};

/** A mail program on this very computer signs its certificate itself. No other computer may do so. */
export const tlsFor = (host: string): ConnectionOptions =>
  /^(localhost|127(\.\d{1,3}){3}|::1)$/i.test(host) ? { rejectUnauthorized: false } : trustedAuthorities();

const RENEW_BEFORE_MS = 60_000;
const refreshes = new SerialQueue<AccountState>();

/** Callers take turns, so that one refresh serves them all. Pass a token that the server has refused to replace it. */
export function getAccessToken(state: AccountState, refused?: string): Promise<string> {
  return refreshes.run(state, async () => {
    const { id, provider } = state.account;
    const sealed = state.db
      .value<Buffer | null>`SELECT oauth_tokens_encrypted FROM email_accounts WHERE id = ${id}`;
    let tokens: OAuthTokenRecord = JSON.parse(open(sealed ?? fail('reauthorize'), 'reauthorize'));
    if (tokens.accessToken === refused || tokens.expiresAt - Date.now() <= RENEW_BEFORE_MS) {
      const grant = { grant_type: 'refresh_token', refresh_token: tokens.refreshToken };
      const renewed = (await requestTokens(provider === 'outlook' ? 'outlook' : 'gmail', grant)).tokens;
      tokens = { ...renewed, scope: renewed.scope ?? tokens.scope };
      // The user may have signed in again meanwhile.
      state.db.run`UPDATE email_accounts SET oauth_tokens_encrypted = ${sealBytes(JSON.stringify(tokens))}
        WHERE id = ${id} AND oauth_tokens_encrypted = ${sealed}`;
    }
    const scope = tokens.scope?.toLowerCase();
    if (provider === 'outlook' && scope && !(scope.includes('mail.readwrite') && scope.includes('mail.send')))
      fail('reauthorize');
    return tokens.accessToken;
  });
}

function open(sealed: Buffer, ifSealedElsewhere: MailErrorCode): string {
  try {
    return unseal(String(sealed));
  } catch (error) {
    throw isSealedElsewhere(error) ? new MailError(ifSealedElsewhere) : error;
  }
}
