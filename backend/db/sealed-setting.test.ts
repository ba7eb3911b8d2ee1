/*
 * Stores several secrets through the practice's own calls while decryption works, then makes
 * decryption throw and asks for them again. Readers of a secret must refuse with the error's code,
 * and the mailbox must show an error, so that a value that can't be opened isn't taken for one
 * that is missing.
 */
import { expect, test, vi } from 'vitest';
import { type Desktop, OtherComputerError, SilentKeyringError } from '#desktop/desktop.ts';
import { testPractice } from '../app/testing.ts';
import { setDesktop } from '../core/processes/desktop.ts';
import { insertEmailAccount } from '../mail/accounts/store.ts';
import { testMigrationContext } from './testing.ts';

// `hasPassword` also picks the final status: a secret sealed elsewhere counts as lost, one behind
// a silent keyring as still there.
test.each([
  ['on another computer', new OtherComputerError(), 'sealed_elsewhere', 'mail_password_lost', false],
  ['while the keyring is silent', new SilentKeyringError(), 'keyring_silent', 'keyring_silent', true],
])('%s, no stored secret passes for one that was never set', async (_, error, code, mailbox, hasPassword) => {
  const decrypt = vi.fn(testMigrationContext.secure.decrypt);
  setDesktop({ secure: { ...testMigrationContext.secure, decrypt } } as unknown as Desktop);
  const { doctor, db, userWithout } = testPractice();
  const ask = await userWithout();
  await ask('save-calendar-ics-url', { value: 'https://agenda.example/secret.ics' });
  await ask('set-backup-password', { value: 'a-long-backup-password' });
  await ask('save-esante-auth-state', { auto: true, autoPortal: true, username: '1', password: 'secret' });
  const imap = { host: '127.0.0.1', port: 1, secure: true, username: 'a', smtpHost: null, smtpPort: null };
  const id = insertEmailAccount(
    { doctor, db },
    { email: 'a@example.org', provider: 'imap', displayName: null, imap: { ...imap, password: 'secret' } },
  );
  db.run`UPDATE email_accounts SET last_status = 'ok'`;

  // From here on the stored values are unchanged, but opening one throws.
  decrypt.mockImplementation(() => {
    throw error;
  });
  await expect(ask('get-calendar-ics-url')).rejects.toThrow(code);
  await expect(ask('ics-queue')).rejects.toThrow(code);
  await expect(ask('get-backup-password')).rejects.toThrow(code);
  expect(await ask('get-esante-auth-state')).toMatchObject({ hasPassword });
  const broken = { last_status: 'error', last_status_message: mailbox };
  expect(await ask('get-email-accounts')).toMatchObject([broken]);
  expect(await ask('check-email-account', { id })).toMatchObject(broken);
  await expect(ask('mail-messages', { accountId: id, folder: 'INBOX' })).rejects.toThrow(mailbox);

  // The silent keyring was reported as an error above, yet the row keeps its 'ok'; only the lost
  // password is written down as 'error'.
  expect(db.value`SELECT last_status FROM email_accounts`).toBe(hasPassword ? 'ok' : 'error');
});
