/*
 * Tests the mail feature from the requests of the screens down to a mail server. A test opens a
 * practice of its own with `withMailServers`, puts raw messages into its mailbox with `deliver`,
 * and compares what the requests made through `ask` return. Where something has to change from
 * outside, a second IMAP client acts as another mail program. Some work goes on after a request
 * has returned, such as marking as read or filing the sent copy, and is awaited with `vi.waitFor`.
 * The last group repeats one test against servers with fewer capabilities.
 */
import { text } from 'node:stream/consumers';
import { setTimeout as sleep } from 'node:timers/promises';
import { ImapFlow } from 'imapflow';
import { describe, expect, onTestFinished, test, vi } from 'vitest';
import { ALL_FOLDERS } from '#shared/mail/mail.ts';
import { onChange } from '../../../core/events.ts';
import { tlsFor } from '../../accounts/credentials.ts';
import { identity, rawMessage, rawWithFiles, withMailServers } from '../../testing.ts';

const open = withMailServers();
/**
 * Vitest's `waitFor` gives up after one second by default, which can be too short for work that
 * has to connect again first.
 */
const patiently = { timeout: 60_000 };

/** Another mail program in the same mailbox. */
async function otherProgram({ form }: Awaited<ReturnType<typeof open>>) {
  const auth = { user: form.imap_username, pass: form.imap_password };
  const client = new ImapFlow({
    host: '127.0.0.1',
    port: form.imap_port,
    secure: true,
    auth,
    tls: identity,
    logger: false,
  });
  await client.connect();
  // Runs after a failed test too, so no connection is left open.
  onTestFinished(() => client.close());
  return client;
}

test('an account keeps its password secret, and only for the servers that it was typed for', async () => {
  const { ask, db, account, form, imap, userWithout } = await open();
  expect(account).toMatchObject({ last_status: 'ok', last_status_message: 'INBOX: 0 messages' });
  expect(String(db.value`SELECT imap_password_encrypted FROM email_accounts`)).not.toBe(form.imap_password);
  // Sends an empty password unless a test step gives one, which stands for keeping the stored one.
  const update = (change: object) =>
    ask('update-imap-email-account', { ...form, id: account.id, imap_password: '', ...change });

  expect(await update({ imap_port: imap.startTlsPort })).toMatchObject({ last_status: 'ok', imap_secure: 0 });
  // With another host or user name the stored password would go where it was not typed for, so it
  // has to be typed again. The change of port above needs no password.
  for (const field of ['imap_host', 'imap_username', 'smtp_host'])
    await expect(update({ [field]: 'elsewhere' })).rejects.toThrow('mail_password_needed');
  // The INBOX part shows that reading still works while only the SMTP settings are wrong.
  expect((await update({ smtp_port: 1 })).last_status_message).toMatch(/^SMTP: .* · INBOX: 0 messages$/);
  // The update is stored although its check fails, and from then on the account is reported as
  // broken.
  expect((await update({ imap_password: 'wrong' })).last_status).toBe('error');
  expect((await ask('mail-unread')).accounts).toMatchObject([{ broken: true }]);
  // The stored account has a different password by now, and the same form still counts as a
  // duplicate.
  await expect(ask('add-imap-email-account', form)).rejects.toThrow('mail_account_exists');

  const secretary = await userWithout('email.access', 'settings.access');
  await expect(secretary('mail-accounts')).rejects.toThrow('permission_denied');
  await expect(secretary('delete-email-account', { id: account.id })).rejects.toThrow('permission_denied');
});

test('a mail program on this computer may sign its own certificate, and no other server', async () => {
  const { ask, account, form, imap } = await open();
  vi.stubEnv('VUZO_MAIL_CA', '');
  const bridge = { ...form, id: account.id, imap_port: imap.startTlsPort };
  expect(await ask('update-imap-email-account', bridge)).toMatchObject({ last_status: 'ok' });
  // The first name only begins like the local address, and the second is another machine in a
  // private network. The empty options leave the usual certificate checks in force for both.
  expect(['127.0.0.1.example.org', '10.0.0.1'].map(tlsFor)).toEqual([{}, {}]);
});

test('pages and searches reach every message once, and a patient’s name finds her mail', async () => {
  const { ask, accountId, deliver } = await open();
  // With the question below this makes 54 messages, four more than a page holds, so the cursor is
  // put to use.
  for (let index = 1; index <= 53; index++)
    deliver(rawMessage(`Note ${index}`, 'Texte', 'From: a@example.net'));
  deliver(rawMessage('Question'));
  // Expects exactly two pages: a full first one of 50, and a second one that ends the list with a
  // null cursor.
  const all = async (request: { folder: string; query?: string }) => {
    const first = await ask('mail-messages', { accountId, ...request });
    const second = await ask('mail-messages', { accountId, ...request, cursor: first.cursor });
    expect([first.items.length, second.cursor]).toEqual([50, null]);
    return [...first.items, ...second.items];
  };
  const listed = await all({ folder: 'INBOX' });
  // The subjects all differ, so 54 of them show that no message was left out between the pages.
  expect(new Set(listed.map(({ subject }) => subject)).size).toBe(54);
  expect(listed[0]).toMatchObject({ subject: 'Question', preview: 'Bonjour', seen: false });

  // Moves 20 of the notes, which leaves 33 in the inbox. The search below therefore has to merge
  // two folders, and finds 53 hits as 50 and 3.
  await ask('mail-move', { refs: listed.slice(5, 25).map(({ ref }) => ref), toRole: 'archive' });
  const found = await all({ folder: ALL_FOLDERS, query: 'note' });
  expect([found.length, new Set(found.map(({ subject }) => subject)).size]).toEqual([53, 53]);
  // Only the mail with the default headers of `rawMessage` is found; the notes name a sender of
  // their own.
  const byName = await ask('mail-messages', { accountId, folder: 'INBOX', query: 'muller' });
  expect(byName.items).toMatchObject([{ subject: 'Question' }]);
});

test('new mail is announced and counted, read, and its attachment saved; a disguised program is not', async () => {
  const { ask, db, deliver, list } = await open();
  const unread = async () => (await ask('mail-unread')).accounts[0]!.unread;
  expect(await unread()).toBe(0);
  // Listens before the mail is delivered, or the notice could come too early to be heard.
  // `onChange` returns the function that stops listening, which runs at the end of the test.
  const notice = new Promise((resolve) =>
    onTestFinished(onChange(({ kind }) => kind === 'mail' && resolve(kind))),
  );
  // The second file is named as a PDF but begins with `MZ`, as Windows programs do. Its download
  // is refused below, while the first one comes through.
  deliver(rawWithFiles({ 'radio.pdf': '%PDF-1.4 radio', 'facture.pdf': 'MZ program' }));
  await notice;
  expect(await unread()).toBe(1);

  const { ref } = (await list())[0]!;
  const { message } = await ask('mail-message', { ref });
  expect(message).toMatchObject({ text: 'Voilà', seen: true, senderVerified: false, hasAttachments: true });
  // The answer above says `seen` at once, but the flag is set on the server in the background, so
  // the count follows later.
  await vi.waitFor(async () => expect(await unread()).toBe(0), patiently);
  expect(await text((await ask('mail-attachment', { ref, partId: '2' })).open().body)).toBe('%PDF-1.4 radio');
  await expect(ask('mail-attachment', { ref, partId: '3' })).rejects.toThrow('mail_blocked');
  expect((await ask('mail-source', { ref })).source.text).toContain('Subject: Radio');

  // The address leads to patient 1. The attempt for patient 2 is refused and stores nothing, so
  // the single row below comes from the second call.
  const saving = { ref, partId: '2', address: 'elise@example.org' };
  await expect(ask('mail-save-to-record', { ...saving, patientId: 2 })).rejects.toThrow(
    'mail_patient_changed',
  );
  await ask('mail-save-to-record', { ...saving, patientId: 1 });
  expect(db.all`SELECT name, source, patient_id FROM files`).toEqual([
    { name: 'radio.pdf', source: 'from-patient', patient_id: 1 },
  ]);
});

test('an attachment that a colleague has filed already is not filed twice', async () => {
  const { ask, db } = await open();
  const file = async (name: string, text: string, patientId = 1) => {
    const data = Buffer.from(text).toString('base64');
    return (await ask('mail-save-to-record', { patientId, name, data })).fileId;
  };
  const first = await file('radio.pdf', '%PDF-1.4 radio');
  expect(await file('radio.pdf', '%PDF-1.4 radio')).toBe(first);
  // Each of these differs from the first file in just one point: the content, the name or the
  // patient. Any one of them is enough to make a new file.
  const others = [
    await file('radio.pdf', '%PDF-1.4 other'),
    await file('radio 2.pdf', '%PDF-1.4 radio'),
    await file('radio.pdf', '%PDF-1.4 radio', 2),
  ];
  expect(new Set([first, ...others]).size).toBe(4);
  // A deleted file no longer counts as filed, so the same data gets a new id. Four files less one,
  // plus the new one, are four again.
  await ask('delete-file', { fileId: first });
  expect(await file('radio.pdf', '%PDF-1.4 radio')).not.toBe(first);
  expect(db.value`SELECT count(*) FROM files`).toBe(4);
});

test('broken MIME and wrong encodings still show, and a header of the sender’s own verifies nothing', async () => {
  const { ask, deliver, list } = await open();
  // The two headers are used in both orders below. A receiving server adds its lines on top, so a
  // result above its `Received` line is its own, while one below was in the message already.
  const results = 'Authentication-Results: mx.cabinet.lu; dmarc=pass header.from=example.org';
  const received = 'Received: from out.example.net ([203.0.113.9])\n by mx.cabinet.lu with ESMTPS';
  const from = 'From: elise@example.org\nMIME-Version: 1.0';
  deliver(rawMessage('true', 'a', `${results}\n${received}\n${from}`));
  deliver(rawMessage('forged', 'a', `${received}\n${results}\n${from}`));
  deliver(
    Buffer.from(rawMessage('latin', 'été', `${from}\nContent-Type: text/plain; charset=utf-8`), 'latin1'),
  );
  // This one names a character set that does not exist. The next ones lack the closing boundary,
  // give the text itself a file name, and leave out the boundary altogether. The text has to
  // appear in all of them.
  deliver(rawMessage('unknown', 'été', `${from}\nContent-Type: text/plain; charset=x-none`));
  deliver(rawMessage('cut', '--b\n\nété', `${from}\nContent-Type: multipart/mixed; boundary=b`));
  deliver(rawMessage('named', 'été', `${from}\nContent-Type: text/plain; charset=utf-8; name="mail.txt"`));
  deliver(rawMessage('unbounded', 'été', `${from}\nContent-Type: multipart/mixed`));
  const shown: Record<string, unknown> = {};
  for (const { ref, subject } of await list()) {
    const { message } = await ask('mail-message', { ref });
    shown[subject] = [message.text.trim(), message.senderVerified, message.senderChecked];
  }
  const readable = ['été', false, false];
  expect(shown).toEqual({
    true: ['a', true, true],
    forged: ['a', false, false],
    latin: readable,
    unknown: readable,
    cut: readable,
    unbounded: readable,
    named: readable,
  });
});

const part = (type: string, content: string) => `Content-Type: ${type}\n\n${content}\n`;
/**
 * The kind also serves as the boundary, so parts may be nested as long as their kinds differ. The
 * line break at the end of `part` puts the next boundary on a line of its own.
 */
const multipart = (kind: string, ...parts: string[]) =>
  part(`multipart/${kind}; boundary=${kind}`, `--${kind}\n${parts.join(`--${kind}\n`)}--${kind}--`);
const [one, two] = ['<p>One</p>', '<p>Two</p>'].map((html) => part('text/html', html)) as [string, string];
/**
 * Has no content, since only its place between the texts and its name matter.
 */
const photo = part('image/png; name=photo.png', '');
const note = part('text/plain; name=note.txt', 'Note');

// A row holds a name, the MIME content and what should be shown. `mixed` parts follow one another,
// so their texts are joined; `alternative` parts are versions of one text, so a single one is
// shown. With two versions of each form, the body is the last HTML and the quoted text the first
// plain one. The large picture is 9,000,000 characters of base64, or 6.75 MB, and the paragraph
// after it must still appear.
test.each([
  [
    'a photo between the lines',
    multipart('alternative', part('text/plain', 'One, two'), multipart('mixed', one, photo, two)),
    { body: '<p>One</p><br /><p>Two</p>', text: 'One, two', files: ['photo.png'] },
  ],
  [
    'a text file between the lines, and no plain form',
    multipart('alternative', multipart('mixed', one, note, part('text/plain', '2 < 3'))),
    {
      body: '<p>One</p><hr><div class="mail-plain">2 &lt; 3</div>',
      text: 'One\n\n2 < 3',
      files: ['note.txt'],
    },
  ],
  [
    'a plain end of the formatted text',
    multipart(
      'alternative',
      part('text/plain', 'One, 2 < 3'),
      multipart('mixed', one, photo, part('text/plain', '2 < 3')),
    ),
    { body: '<p>One</p><br />2 &lt; 3', text: 'One, 2 < 3', files: ['photo.png'] },
  ],
  [
    'a large picture in its text',
    part(
      'text/html',
      `<p>One</p><img alt="" src="data:image/png;base64,${'A'.repeat(9_000_000)}"><p>Two</p>`,
    ),
    { body: '<p>One</p><p>Two</p>', text: 'One\nTwo', files: [] },
  ],
  [
    'two versions of each form',
    multipart('alternative', part('text/plain', 'Two, first'), part('text/plain', 'Two, second'), one, two),
    { body: '<p>Two</p>', text: 'Two, first', files: [] },
  ],
])('a letter with %s is shown whole, and quoted once', async (_, content, shown) => {
  const { ask, deliver, list } = await open();
  deliver(`From: elise@example.org\nMIME-Version: 1.0\n${content}`);
  const { message } = await ask('mail-message', { ref: (await list())[0]!.ref });
  const { body, text, attachments } = message;
  expect({ body: body.trim(), text, files: attachments.map(({ name }) => name) }).toEqual(shown);
});

test('the list tells what a letter says that begins with a photo', async () => {
  const { deliver, list } = await open();
  const letter = multipart('mixed', part('text/html', '<br>'), photo, one);
  for (const content of [letter, part('text/html', '<br>'), one])
    deliver(`From: elise@example.org\nMIME-Version: 1.0\n${content}`);
  // The newest comes first. The letter at the end has only a line break before its photo, so its
  // preview comes from the text after it. The one in the middle has no other text and stays empty.
  expect((await list()).map(({ preview }) => preview)).toEqual(['One', '', 'One']);
});

// Both messages are the first in their folder, so a bare UID could mean either. The reference has
// to tell the two folders apart although they share a name.
test('after a folder is made anew, an old reference touches no other message', async () => {
  const practice = await open();
  const other = await otherProgram(practice);
  const fill = async (subject: string) => {
    await other.mailboxCreate('Labo');
    await other.append('Labo', rawMessage(subject));
  };
  await fill('Old');
  const { ref } = (await practice.list('Labo'))[0]!;
  // Opens another folder, so that the practice does not have `Labo` open while it is deleted.
  await practice.list();
  await other.mailboxDelete('Labo');
  await fill('New');
  await expect(practice.ask('mail-message', { ref })).rejects.toThrow('mail_stale');
  await expect(practice.ask('mail-delete', { refs: [ref] })).rejects.toThrow('mail_stale');
  expect(await practice.list('Labo')).toMatchObject([{ subject: 'New' }]);
});

test('calls that share a connection which has died all go on with the next one', async () => {
  const { ask, accountId, deliver, list } = await open();
  deliver(rawMessage('Question'));
  await list();
  // As after the computer has slept: the connection turns out to be dead only when it is used.
  const dieAtNextUse = () =>
    vi.spyOn(ImapFlow.prototype, 'noop').mockImplementationOnce(async function (this: ImapFlow) {
      // The pause gives the other calls time to join the same connection before it dies.
      await sleep(50);
      this.close();
      throw new Error('Connection reset');
    });
  onTestFinished(() => void vi.mocked(ImapFlow.prototype.noop).mockRestore());
  dieAtNextUse();
  // There is one message, so three entries mean that each of the three calls got its answer.
  expect((await Promise.all([list(), list(), list()])).flat()).toHaveLength(3);

  const died = dieAtNextUse();
  // Forgets the earlier calls but keeps the planned failure, so a recorded call now means that the
  // dying `noop` was reached.
  died.mockClear();
  await ask('mail-send', { accountId, to: 'elise@example.org' });
  await vi.waitFor(() => expect(died).toHaveBeenCalled(), patiently);
  // Exactly one copy: the repeated attempt looks for the Message-ID before it stores anything.
  await vi.waitFor(async () => expect(await list('Sent')).toHaveLength(1), patiently);
});

test('the eSanté code is that of the mail after the mark, and no other mail can be deleted this way', async () => {
  const { ask, accountId: id, deliver, list } = await open();
  deliver(rawMessage('Old', 'Votre code : 111111', 'From: noreply@esante.lu'));
  const { mark: after } = (await ask('get-last-esante-code', { id, mark: 1 })) as { mark: string };
  // The old mail holds a code too, but it lies before the mark, so it is not returned and the mark
  // stays where it was.
  expect(await ask('get-last-esante-code', { id, after })).toMatchObject({ code: null, next: after });
  deliver(rawMessage('New', 'Votre code : 222222', 'From: noreply@esante.lu'));
  // Arrives last and holds six digits as well, yet must not be taken for the code.
  deliver(rawMessage('Other', 'Le code de ma porte : 333333'));
  const found = (await ask('get-last-esante-code', { id, after, wait: 10_000 })) as {
    code: string;
    ref: string;
  };
  expect(found.code).toBe('222222');
  await ask('delete-esante-code', { id, ref: found.ref });
  const left = await list();
  expect(left.map(({ subject }) => subject)).toEqual(['Other', 'Old']);
  // A reference put together by hand from the id of an ordinary mail. It has to be refused even
  // though that mail exists.
  const ref = JSON.stringify({ id: left[0]!.ref.id });
  await expect(ask('delete-esante-code', { id, ref })).rejects.toThrow('mail_not_found');
});

// The second server lacks MOVE, so a move becomes a copy and an expunge. The third lacks UIDPLUS
// too, so moved messages are only marked in their old folder, and the folders for trash, archive
// and drafts have to be created first.
describe.each([
  {},
  { capabilities: 'IMAP4rev1 UIDPLUS SPECIAL-USE' },
  { capabilities: 'IMAP4rev1', hasOnlyInbox: true },
])('with the server %o', (options) => {
  const openHere = options.capabilities ? withMailServers(options) : open;

  test('deleting and replacing a draft spare what another program has marked as deleted', async () => {
    const practice = await openHere();
    const { ask, accountId, deliver, list } = practice;
    deliver(rawMessage('Marked'));
    deliver(rawMessage('Unwanted'));
    const other = await otherProgram(practice);
    await other.mailboxOpen('INBOX');
    // By sequence number: 1 is `Marked`, which was delivered first.
    await other.messageFlagsAdd('1', ['\\Deleted']);

    // The list leaves out what is marked as deleted, so only `Unwanted` is passed on. It goes to
    // the trash first, and deleting it there removes it for good.
    await ask('mail-delete', { refs: (await list()).map(({ ref }) => ref) });
    const trash = await list('Trash');
    expect([await list(), trash]).toMatchObject([[], [{ subject: 'Unwanted' }]]);
    await ask('mail-delete', { refs: [trash[0]!.ref] });
    expect(await list('Trash')).toEqual([]);
    // Brings the other program up to date, so that its search shows what is really left on the
    // server.
    await other.noop();
    expect(await other.search({ subject: 'Marked' })).toHaveLength(1);

    deliver(rawMessage('Kept'));
    await ask('mail-move', { refs: (await list()).map(({ ref }) => ref), toRole: 'archive' });
    expect([await list(), await list('Archive')]).toMatchObject([[], [{ subject: 'Kept' }]]);

    const { ref: draft } = await ask('mail-draft-save', { accountId, subject: 'First' });
    // Passing the first draft replaces it, so the folder must end up with the second one alone.
    const { ref } = await ask('mail-draft-save', { accountId, subject: 'Second', draft });
    expect(await list('Drafts')).toMatchObject([{ ref, subject: 'Second', draft: true }]);
  });
});
