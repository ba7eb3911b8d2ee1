/*
 * Tests sending from the request to the bytes that reach a mail server, for composed mails,
 * document mails and invoice mails. Each test opens a fresh practice with a sender account, an
 * invoice and a stored file, then compares what the SMTP server received with what the database
 * recorded. The servers are shared by the whole file, while mailboxes and practices are new for
 * each test.
 */
import { expect, onTestFinished, test, vi } from 'vitest';
import { defaultEmailTemplates } from '#shared/mail/invoice-emails.ts';
import { dispatch } from '../../app/dispatch.ts';
import { invoiceOf } from '../../billing/testing.ts';
import { storeDocument } from '../../files/files.ts';
import { rawWithFiles, withMailServers } from '../testing.ts';

const open = withMailServers();

/** The account is the sender of invoices, and the first patient has an invoice and a file. */
async function openWithDocuments() {
  const practice = await open();
  const { ask, accountId } = practice;
  await ask('set-invoice-email-settings', { senderAccountId: accountId, templates: defaultEmailTemplates });
  const { invoiceId } = await ask('add-facture-classique', invoiceOf(['50,00']));
  const parts = [{ name: 'bilan.pdf', bytes: Buffer.from('%PDF-bilan') }] as const;
  const documentId = await storeDocument(practice, { source: 'upload', patient: 1, parts });
  const email = {
    invoiceId,
    kind: 'invoice' as const,
    recipient: ' ELISE@example.org',
    subject: 'A\nB',
    body: 'C',
  };
  return {
    ...practice,
    email,
    mark: { patientId: 1, kind: 'files', documentId },
    // Each call is a new request, not a repeat of an earlier one, so these sends are held back
    // only by the invoice's own state.
    sendInvoice: (change = {}) =>
      ask('send-invoice-email', { email: { ...email, ...change }, markAsSent: true }),
    attempts: () =>
      practice.db.all<{ status: string }>`SELECT status FROM invoice_emails`.map(({ status }) => status),
  };
}

test('a reply leaves once, in its thread and with its attachments, and is recorded for those who got it', async () => {
  const { ask, accountId, deliver, list, smtp, mark } = await openWithDocuments();
  deliver(rawWithFiles({ 'radio.pdf': '%PDF-radio' }));
  const { ref } = (await list())[0]!;
  // A draft must keep addresses that are still being typed, though "mull" could never be sent to.
  const unfinished = { to: 'mull, elise@example.org', bcc: 'élise' };
  const { ref: draft } = await ask('mail-draft-save', { accountId, replyTo: ref, ...unfinished });
  expect((await ask('mail-message', { ref: draft! })).message).toMatchObject({
    to: [{ address: 'mull' }, { address: 'elise@example.org' }],
    bcc: [{ address: 'élise' }],
  });
  const request = {
    accountId,
    draft,
    sendId: 'one-send-id',
    to: '"Muller, Élise" <elise@example.org>; unknown@example.org',
    bcc: 'copy@example.org',
    carried: [{ ref, partId: '2' }],
    recordDocuments: [mark],
  };
  // Both requests carry the same `sendId`, so they count as one send and the server may receive
  // only one mail.
  const [result] = await Promise.all([ask('mail-send', request), ask('mail-send', request)]);
  // One refused recipient doesn't stop the mail for the others. The refusal is reported, and the
  // address is missing from the history checked at the end.
  expect(result).toEqual({ rejected: ['unknown@example.org'], rejectedReason: '550 No such user' });
  expect(smtp.received).toMatchObject([{ to: ['elise@example.org', 'copy@example.org'] }]);
  const { raw } = smtp.received[0]!;
  // Each content is 10 bytes, which makes 16 base64 characters. That fits on one line of the mail,
  // so it can be searched for as a whole.
  for (const part of ['In-Reply-To: <Radio@example.org>', btoa('%PDF-radio'), btoa('%PDF-bilan')])
    expect(raw).toContain(part);
  // The blind copy is delivered, but its address must not show in the message that the others get.
  expect(raw).not.toContain('copy@');
  expect(await list('Drafts')).toEqual([]);
  // The copy in the sent folder may come after the answer, so the test polls for it.
  await vi.waitFor(async () => expect(await list('Sent')).toHaveLength(1), { timeout: 60_000 });
  expect(await ask('get-dossier-document-emails', { patientId: 1 })).toMatchObject([
    { kind: 'files', recipient: 'elise@example.org, copy@example.org' },
  ]);
});

test('nothing leaves with a bad address, without its attachment, or without the right to it', async () => {
  const { ask, accountId, smtp, mark, pdf, email, sendInvoice, userWithout } = await openWithDocuments();
  const request = { accountId, to: 'elise@example.org' };
  const ref = { accountId, folder: 'Gone', id: '1:1' };
  const cases: [object, string][] = [
    [{ to: '' }, 'mail_invalid'],
    [{ cc: 'elise' }, 'mail_rejected'],
    [{ to: 'unknown@example.org' }, 'mail_rejected'],
    [{ carried: [{ ref, partId: '2' }] }, 'mail_not_found'],
    [{ recordDocuments: [{ ...mark, patientId: 2 }] }, 'document_not_found'],
  ];
  for (const [change, code] of cases)
    await expect(ask('mail-send', { ...request, ...change })).rejects.toThrow(code);
  const secretary = await userWithout('patients.profile');
  await expect(secretary('mail-send', { ...request, recordDocuments: [mark] })).rejects.toThrow(
    'permission_denied',
  );

  // From here on no PDF can be made. The invoice mail reports this as an outcome, while the
  // document mail throws it.
  pdf.mockRejectedValue(new Error('no browser'));
  expect(await sendInvoice()).toMatchObject({ outcome: 'failed', reason: 'document_failed' });
  // The order of the spreads matters: `mark` brings the patient, and the last two fields turn the
  // file's mark into one for the invoice.
  const invoice = { ...email, ...mark, kind: 'invoices', documentId: email.invoiceId };
  await expect(ask('send-dossier-document-email', invoice)).rejects.toThrow('document_failed');
  // Checked once at the end, so it covers all the cases above.
  expect(smtp.received).toEqual([]);
});

test('a second click after a lost answer mails nothing twice, also while the first is still at work', async () => {
  const { doctor, smtp, mark, email } = await openWithDocuments();
  // The fixed key makes every call below a repeat of the same click.
  const caller = { window: 'w', address: null, doctor, password: 'administrator', key: 'one-key' };
  const document = { ...mark, recipient: 'elise@example.org', subject: 'A', body: 'B' };
  for (const [name, input] of [
    ['send-dossier-document-email', document],
    ['send-invoice-email', { email }],
  ] as const) {
    // The server's list is shared by both rounds, so it is emptied for the count at the end of
    // each.
    smtp.received.length = 0;
    const send = () => dispatch(name, input, caller);
    // Two calls run at once and a third comes after them. All three must get the answer "sent"
    // from a single mail. With different keys, the second invoice call would get "sending"
    // instead.
    const answers = [...(await Promise.all([send(), send()])), await send()];
    expect(answers).toMatchObject(Array(3).fill({ outcome: 'sent' }));
    expect(smtp.received).toHaveLength(1);
  }
});

test('an invoice is mailed once, and marked only when the server has taken it', async () => {
  const { ask, db, smtp, email, sendInvoice, attempts } = await openWithDocuments();
  expect((await ask('prepare-invoice-emails', { ids: [email.invoiceId, 999] })).items).toMatchObject([
    { kind: 'invoice', recipient: 'elise@example.org', recipientName: 'Muller Élise', skipReason: null },
    { skipReason: 'not_found' },
  ]);
  // The address is valid, but it isn't the one on the patient's card.
  expect(await sendInvoice({ recipient: 'other@example.org' })).toMatchObject({ reason: 'changed' });
  smtp.next('refuse');
  expect(await sendInvoice()).toMatchObject({ outcome: 'failed', reason: '554 Message refused' });
  // A refused mail must leave the invoice unmarked, so that it can be sent again.
  expect(db.value`SELECT mail_at FROM invoices`).toBeNull();

  // Neither call repeats the other's key, so the second one runs into the set of invoices in
  // flight.
  expect(await Promise.all([sendInvoice(), sendInvoice()])).toMatchObject([
    { outcome: 'sent' },
    { reason: 'sending' },
  ]);
  expect(await sendInvoice()).toMatchObject({ outcome: 'rejected', reason: 'not_due' });
  // Only the refused and the accepted send have a row. The calls answered with "changed",
  // "sending" and "not_due" stopped before the insert.
  expect([smtp.received.length, attempts()]).toEqual([1, ['failed', 'sent']]);

  // Moving the mailing 200 days back makes the first reminder due without waiting.
  db.run`UPDATE invoices SET mail_at = datetime('now', '-200 days')`;
  expect(await sendInvoice({ kind: 'rappel1' })).toMatchObject({ outcome: 'sent' });
  expect(smtp.received[1]!.raw).toContain('Rappel_1');
  expect(db.value`SELECT rappel1_at FROM invoices`).not.toBeNull();
});

test('an unreachable server leaves no trace, and silence after the data holds back a second mail', async () => {
  const { db, smtp, sendInvoice, attempts } = await openWithDocuments();
  // Nothing is expected to listen on port 1, so the connection fails before any mail is handed
  // over. The queued row must then be deleted again.
  db.run`UPDATE email_accounts SET smtp_port = 1`;
  await expect(sendInvoice()).rejects.toThrow('mail_offline');
  expect(attempts()).toEqual([]);

  db.run`UPDATE email_accounts SET smtp_port = ${smtp.port}`;
  // Shortens the wait for the silent server to three seconds.
  vi.stubEnv('VUZO_SMTP_TIMEOUT_MS', '3000');
  onTestFinished(() => void vi.stubEnv('VUZO_SMTP_TIMEOUT_MS', undefined));
  smtp.next('silence');
  expect(await sendInvoice()).toMatchObject({ outcome: 'unconfirmed' });
  // The queued row of the first try blocks this one, so the server still has one mail and the
  // invoice has no mailing date.
  expect(await sendInvoice()).toMatchObject({ outcome: 'rejected', reason: 'unconfirmed' });
  expect([smtp.received.length, db.value`SELECT mail_at FROM invoices`]).toEqual([1, null]);
});
