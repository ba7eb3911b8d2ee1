/*
 * Sets up what the mail tests need: a practice with a stubbed desktop, IMAP and SMTP servers on
 * this machine, and raw messages to deliver. The servers start once for a test file, and each
 * practice gets its own mailbox on them. Everything registers its own cleanup, so a test has
 * nothing to close.
 */
import { afterAll, beforeAll, onTestFinished, vi } from 'vitest';
import type { Desktop } from '#desktop/desktop.ts';
import { serverCertificate } from '#stand-ins/cns/certificates.ts';
import { MAIL_PASSWORD, startDovecot } from '#stand-ins/mail/dovecot.ts';
import { startSmtp } from '#stand-ins/mail/smtp.ts';
import { billingPractice } from '../billing/testing.ts';
import { setDesktop } from '../core/processes/desktop.ts';
import { testMigrationContext } from '../db/testing.ts';
import { mail } from './feature.ts';

/**
 * Both servers use this certificate, and the practice is told to accept its authority, so the
 * connections can be encrypted as in real use.
 */
export const identity = serverCertificate();

/** A practice with two patients and a user who may use mail. Its "PDF" is the page's HTML. */
export async function mailPractice() {
  // Call this only inside a running test, because the cleanup below is tied to the end of that
  // test.
  const practice = billingPractice();
  // A mock, so that a test can make the rendering fail. The prefix makes the result start like a
  // PDF.
  const pdf = vi.fn(async (html: string) => Buffer.from(`%PDF-${html}`));
  const openAddress = vi.fn(async (address: string): Promise<void> => void fetch(address));
  const { secure } = testMigrationContext;
  setDesktop({ secure, hidden: { pdf }, shell: { openAddress } } as unknown as Desktop);
  vi.stubEnv('VUZO_MAIL_CA', identity.ca);
  onTestFinished(mail.stop);
  practice.db.run`UPDATE patients SET email = 'Elise@example.org' WHERE id = 1`;
  return { ...practice, ask: await practice.userWithout(), pdf, openAddress };
}

let users = 0;

/** Runs an IMAP and an SMTP server for a test file. The returned function makes a practice with a new mailbox there. */
export function withMailServers(options: { capabilities?: string; hasOnlyInbox?: boolean } = {}) {
  // Both are set only in `beforeAll`, so the returned function must not be called while the test
  // file is still loading.
  let imap: Awaited<ReturnType<typeof startDovecot>>;
  let smtp: Awaited<ReturnType<typeof startSmtp>>;
  beforeAll(async () => {
    [imap, smtp] = await Promise.all([startDovecot({ ...identity, ...options }), startSmtp(identity)]);
  });
  afterAll(() => Promise.all([imap.close(), smtp.close()]));

  return async () => {
    const practice = await mailPractice();
    // A new name for each practice gives it an empty mailbox, though the server keeps those of
    // earlier tests.
    const user = `user${++users}`;
    const form = {
      email: `${user}@cabinet.lu`,
      imap_host: '127.0.0.1',
      imap_port: imap.port,
      imap_username: user,
      imap_password: MAIL_PASSWORD,
      smtp_host: '127.0.0.1',
      smtp_port: smtp.port,
    };
    const account = await practice.ask('add-imap-email-account', form);
    // Emptied in place, because the server keeps adding to this same array and earlier tests have
    // left their mails in it.
    smtp.received.length = 0;
    const deliver = (raw: string | Buffer) => imap.deliver(user, raw);
    const list = async (folder = 'INBOX') =>
      (await practice.ask('mail-messages', { accountId: account.id, folder })).items;
    return { ...practice, imap, smtp, form, account, accountId: account.id, deliver, list };
  };
}

export const rawMessage = (subject: string, body = 'Bonjour', headers = 'From: Elise <elise@example.org>') =>
  `${headers}\nSubject: ${subject}\nMessage-ID: <${subject.replace(/\W/g, '')}@example.org>\n\n${body}\n`;

/** A message with a text and these files. */
export function rawWithFiles(files: Record<string, string>): string {
  // The text is part 1 of the message, so the first file is part "2", the number by which a test
  // asks for it.
  const parts = Object.entries(files).map(
    ([name, content]) =>
      `--b\nContent-Type: application/pdf; name="${name}"\nContent-Transfer-Encoding: base64\n\n${btoa(content)}\n`,
  );
  // "=E0" is "à" in Latin-1, so the text reads "Voilà" only if both the encoding and the charset
  // are respected.
  const text =
    '--b\nContent-Type: text/plain; charset=iso-8859-1\nContent-Transfer-Encoding: quoted-printable\n\nVoil=E0\n';
  const headers = 'From: elise@example.org\nMIME-Version: 1.0\nContent-Type: multipart/mixed; boundary=b';
  return rawMessage('Radio', `${text}${parts.join('')}--b--`, headers);
}
