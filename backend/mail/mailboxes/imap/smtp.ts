/*
 * Submits one message over SMTP, or only tries the login, and turns a failed attempt into a
 * `MailError` whose code tells how far it got. Connecting, signing in and sending are nested
 * callbacks inside one promise, so whichever event settles it first decides the result. The catch
 * block then weighs the error's code, the server's reply code and whether the message had begun to
 * leave.
 */
import { Readable } from 'node:stream';
import SMTPConnection from 'nodemailer/lib/smtp-connection';
import XOAuth2 from 'nodemailer/lib/xoauth2';
import type { SendResult } from '#shared/mail/mail.ts';
import { loginOf, tlsFor } from '../../accounts/credentials.ts';
import { fail, MailError } from '../../mail-error.ts';
import type { AccountState } from '../account-state.ts';

interface SmtpError extends Error {
  code?: string;
  response?: string;
  responseCode?: number;
}

/** Signs in at the account's SMTP server and submits the message. Without one, it only checks the login. */
export async function sendRawSmtp(
  state: AccountState,
  mail?: { to: string[]; raw: Buffer },
): Promise<SendResult> {
  const { account } = state;
  const isOAuth = account.provider === 'gmail';
  // Port 465 speaks TLS from the first byte. On another port, such as 587, `secure` is false and
  // `requireTLS` demands the upgrade before the login.
  const port = isOAuth ? 465 : (account.smtp_port ?? 587);
  const host = isOAuth ? 'smtp.gmail.com' : (account.smtp_host ?? fail('no_smtp'));
  const { user, pass, accessToken } = await loginOf(state);
  const connection = new SMTPConnection({
    host,
    port,
    secure: port === 465,
    requireTLS: true,
    tls: tlsFor(host),
    connectionTimeout: 15_000,
    greetingTimeout: 15_000,
    socketTimeout: Number(process.env.VUZO_SMTP_TIMEOUT_MS) || 60_000,
  });
  // The message is read only once the server has asked for it.
  let isHandedOver = false;
  // A generator's body runs at the first read, not at the call, so creating the stream leaves the
  // flag false.
  function* handOver(raw: Buffer) {
    isHandedOver = true;
    yield raw;
  }

  try {
    return await new Promise<SendResult>((resolve, reject) => {
      // An `end` that follows a result changes nothing, since a promise settles once.
      connection.on('error', reject).on('end', () => reject(new Error('The server closed the connection')));
      const submit = () => {
        if (!mail) return resolve({ rejected: [], rejectedReason: null });
        connection.send(
          { from: account.email, to: mail.to },
          Readable.from(handOver(mail.raw)),
          (error, info) => {
            if (error || !info) return reject(error);
            const [first] = info.rejectedErrors ?? [];
            resolve({ rejected: info.rejected, rejectedReason: first?.response ?? first?.message ?? null });
          },
        );
      };
      const login = accessToken ? { user, oauth2: new XOAuth2({ user, accessToken }) } : { user, pass };
      connection.connect((error) =>
        error ? reject(error) : connection.login(login, (error) => (error ? reject(error) : submit())),
      );
    });
  } catch (error) {
    const { code, response, responseCode, message } = error as SmtpError;
    const text = response ?? message;
    if (code === 'EAUTH') throw new MailError(isOAuth ? 'reauthorize' : 'mailbox', text);
    if (code === 'EENVELOPE' || code === 'EMESSAGE') {
      // A reply of 550 gives `rejected`, 451 gives `offline`. Without a reply code, the flag below
      // decides.
      if (responseCode) throw new MailError(responseCode >= 500 ? 'rejected' : 'offline', text);
    }
    // Once the message has begun to flow, a broken connection leaves open whether the server took
    // it.
    throw new MailError(isHandedOver ? 'unconfirmed' : 'offline', text);
  } finally {
    connection.close();
  }
}
