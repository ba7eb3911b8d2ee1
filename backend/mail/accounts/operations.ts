/*
 * Offers the operations that list, add, change, check and delete mail accounts. Adding or changing
 * a login first saves it through the store, then signs in with it and records how that went, so a
 * failed login leaves the account in place with an error status. OAuth accounts take one step
 * more: the desktop operation runs the browser sign-in, then passes its result to the stored
 * operations. Each answer about an account is read back from the database and carries no secret.
 */
import { z } from 'zod';
import { isEmail } from '#shared/email.ts';
import type { EmailAccount, OAuthProvider } from '#shared/mail/mail.ts';
import { flag, oneOf, record, rowId, shortText } from '../../core/calls/fields.ts';
import { isKeyringSilent } from '../../core/data/sealed.ts';
import { type DoctorData, sql } from '../../core/database.ts';
import { operation } from '../../core/operation.ts';
import { refuse } from '../../core/refusal.ts';
import { fail, failureText } from '../mail-error.ts';
import { forgetMailbox, mailboxOf } from '../mailboxes/open-mailboxes.ts';
import { isProviderConfigured } from './oauth.ts';
import { cancelOAuthSignIn, runOAuthSignIn } from './sign-in.ts';
import {
  changeEmailAccount,
  deleteEmailAccount,
  type EmailAccountInput,
  getEmailAccount,
  insertEmailAccount,
  listEmailAccounts,
  updateEmailAccount,
} from './store.ts';

/**
 * Asked for by every operation here that changes or checks an account. The three that only read
 * ask for a user.
 */
const needs = 'settings.access';
/** A check may wait for two servers. */
const seconds = 90;

/**
 * Trimmed before the test, so an address pasted with spaces around it passes.
 */
const email = shortText.trim().refine(isEmail);
const port = z.number().int().min(1).max(65_535);
const provider = oneOf('gmail', 'outlook');
/**
 * Shared by adding and updating. A missing password becomes empty here, and each operation decides
 * what empty means.
 */
const imapForm = {
  email,
  imap_host: shortText.trim().min(1),
  imap_port: port,
  imap_username: shortText.trim().min(1),
  imap_password: shortText.default(''),
  smtp_host: shortText.trim().nullish(),
  smtp_port: port.nullish(),
};
/**
 * Has the shape that runOAuthSignIn returns. An unusable display name becomes null and doesn't
 * stop the sign-in from being saved.
 */
const oauth = record({
  email,
  displayName: shortText.nullable().catch(null),
  tokens: z.object({
    accessToken: z.string(),
    refreshToken: z.string(),
    expiresAt: z.number(),
    scope: z.string().min(1).optional(),
  }),
});

/**
 * connect-oauth-email-account passes these very objects to `call.ask`, so they have a name of
 * their own.
 */
const stored = {
  'get-email-accounts': operation('GET email-accounts', {
    needs: 'user',
    reads: 'mail-accounts',
    run: (_, { db }) => listEmailAccounts(db),
  }),
  'get-email-provider-availability': operation('GET email-accounts/availability', {
    needs: 'user',
    run: () => ({ gmail: isProviderConfigured('gmail'), outlook: isProviderConfigured('outlook') }),
  }),
  'get-email-account': operation('GET email-accounts/:id', {
    needs: 'user',
    reads: 'mail-accounts',
    refusals: { not_found: [404, { error: 'NOT_FOUND' }] },
    input: { id: rowId },
    run: ({ id }, { db }) => getEmailAccount(db, id),
  }),

  'add-imap-email-account': operation('POST email-accounts/imap', {
    needs,
    seconds,
    status: 201,
    input: imapForm,
    run(form, call) {
      // A new account has no stored password that an empty one could keep.
      if (!form.imap_password) refuse('mail_password_needed');
      return checkEmailAccount(call, insertEmailAccount(call, imapInput(form)));
    },
  }),
  /** An empty password keeps the stored one, as long as it goes to the same servers under the same name. */
  'update-imap-email-account': operation('PUT email-accounts/:id/imap', {
    needs,
    seconds,
    input: { id: rowId, ...imapForm },
    run({ id, ...form }, call) {
      const before = getEmailAccount(call.db, id);
      if (before.provider !== 'imap') fail('invalid');
      const isLost = before.last_status_message === 'mail_password_lost';
      // With an empty password, a new email address or port is accepted, but a new IMAP host or
      // username is refused. A password that can't be unsealed any more can't be kept either, so
      // it must be typed again.
      if (!form.imap_password && (isLost || !isSameLogin(before, form))) refuse('mail_password_needed');
      updateEmailAccount(call, id, imapInput(form));
      return checkEmailAccount(call, id);
    },
  }),
  'add-oauth-email-account': operation('POST email-accounts/oauth', {
    needs,
    seconds,
    status: 201,
    input: { provider, oauth },
    run: ({ provider, oauth }, call) =>
      checkEmailAccount(call, insertEmailAccount(call, { ...oauth, provider })),
  }),
  'reauthorize-email-account': operation('PUT email-accounts/:id/oauth-reauthorize', {
    needs,
    seconds,
    refusals: {
      not_found: [404, { error: 'NOT_FOUND' }],
      mail_invalid: [400, { error: 'NOT_OAUTH_ACCOUNT' }],
    },
    input: { id: rowId, oauth },
    run({ id, oauth }, call) {
      // The provider comes from the stored account, not from the caller, and an IMAP account fails
      // here before anything is written. The email is that of the new sign-in, so signing in under
      // another address changes the account's address.
      updateEmailAccount(call, id, { ...oauth, provider: oauthProviderOf(getEmailAccount(call.db, id)) });
      return checkEmailAccount(call, id);
    },
  }),
  'check-email-account': operation('POST email-accounts/:id/check', {
    needs,
    seconds,
    input: { id: rowId },
    run: ({ id }, call) => checkEmailAccount(call, id),
  }),

  'set-email-account-esante-codes': operation('PUT email-accounts/:id/esante-codes', {
    needs,
    input: { id: rowId, value: flag },
    // The fragment becomes part of the SET clause in changeEmailAccount, which also sets the time
    // of change, refuses an unknown id and announces the change.
    run: ({ id, value }, call) => changeEmailAccount(call, id, sql`is_for_esante = ${value}`),
  }),
  'set-email-account-practice': operation('PUT email-accounts/:id/practice', {
    needs,
    input: { id: rowId, value: flag },
    run: ({ id, value }, call) => changeEmailAccount(call, id, sql`is_practice = ${value}`),
  }),
  'set-email-account-signature': operation('PUT email-accounts/:id/signature', {
    needs,
    input: { id: rowId, signature: z.string().max(10_000).default('') },
    stored: ({ id }, { db }) => ({ signature: getEmailAccount(db, id).signature }),
    run: ({ id, signature }, call) => changeEmailAccount(call, id, sql`signature = ${signature}`),
  }),
  'delete-email-account': operation('DELETE email-accounts/:id', {
    needs,
    input: { id: rowId },
    run({ id }, call) {
      deleteEmailAccount(call, id);
      forgetMailbox(call.doctor, id);
    },
  }),
};

export const accountOperations = {
  ...stored,
  /**
   * Signs in with this computer's browser, then adds the account, or renews the one with this `id`. The tokens never
   * reach the page.
   */
  'connect-oauth-email-account': operation('desktop', {
    needs,
    input: { provider, loginHint: shortText.optional(), id: rowId.optional() },
    async run({ provider, loginHint, id }, call) {
      // `loginHint` counts only for a new account. With an `id`, the stored account gives both the
      // provider and the address to suggest, and the `provider` input is ignored.
      if (!id) {
        const oauth = await runOAuthSignIn(provider, loginHint);
        return call.ask(stored['add-oauth-email-account'], { provider, oauth });
      }
      // Read before the browser opens, so that an unknown id or an IMAP account is refused before
      // the user signs in for nothing.
      const account = await call.ask(stored['get-email-account'], { id });
      const oauth = await runOAuthSignIn(oauthProviderOf(account), account.email);
      return call.ask(stored['reauthorize-email-account'], { id, oauth });
    },
  }),
  'cancel-oauth-sign-in': operation('desktop', { needs, run: cancelOAuthSignIn }),
};

/** Signs in afresh and records the outcome. A failure is the account's status, not a refusal. */
async function checkEmailAccount(data: DoctorData, id: number): Promise<EmailAccount> {
  // Must come after the new login is saved and before mailboxOf, or the check could run on a
  // mailbox opened with the former login.
  forgetMailbox(data.doctor, id);
  const { mailbox } = await mailboxOf(data, id);
  // Only a failure of check() becomes a status; one from mailboxOf goes to the caller. A silent
  // keyring gives an empty pair, so the last recorded outcome stays as it was.
  const [status, message] = await mailbox.check().then(
    (line) => ['ok', line],
    (error) => (isKeyringSilent(error) ? [] : ['error', failureText(error)]),
  );
  // The list tells of a silent keyring for as long as that lasts.
  if (!status) return getEmailAccount(data.db, id);
  changeEmailAccount(
    data,
    id,
    sql`last_status = ${status}, last_status_message = ${message}, last_checked_at = datetime('now')`,
  );
  // Read again, so that the answer holds the new status and any trouble with the secret that
  // problemOf adds.
  return getEmailAccount(data.db, id);
}

type ImapForm = z.output<z.ZodObject<typeof imapForm>>;

/**
 * Port 143 gives `secure` false and any other port, such as 993, true. Without an SMTP host the
 * SMTP port is dropped too; with a host but no port it becomes 587.
 */
const imapInput = (form: ImapForm): EmailAccountInput => ({
  email: form.email,
  provider: 'imap',
  displayName: null,
  imap: {
    host: form.imap_host,
    port: form.imap_port,
    secure: form.imap_port !== 143,
    username: form.imap_username,
    password: form.imap_password,
    smtpHost: form.smtp_host || null,
    smtpPort: form.smtp_host ? (form.smtp_port ?? 587) : null,
  },
});

/**
 * Decides whether the stored password may be used again. An empty SMTP host passes, since the
 * password then goes to no new server. Ports don't count.
 */
const isSameLogin = (before: EmailAccount, form: ImapForm) =>
  form.imap_host === before.imap_host &&
  form.imap_username === before.imap_username &&
  (!form.smtp_host || form.smtp_host === before.smtp_host);

const oauthProviderOf = ({ provider }: EmailAccount): OAuthProvider =>
  provider === 'gmail' || provider === 'outlook' ? provider : fail('invalid', 'Account is not OAuth based');
