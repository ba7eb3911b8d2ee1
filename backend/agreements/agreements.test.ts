import { afterEach, expect, test, vi } from 'vitest';
import type { Desktop } from '#desktop/desktop.ts';
import { checkboxesOf } from '#shared/agreements/agreements.ts';
import { type Handler, json } from '#stand-ins/harness.ts';
import { onlineBackend } from '#stand-ins/online/backend.ts';
import { testStandIn } from '#stand-ins/testing.ts';
import { testPractice } from '../app/testing.ts';
import { setDesktop } from '../core/processes/desktop.ts';
import { pendingAgendaActivations } from '../online/activation-state.ts';

setDesktop({ hidden: { pdf: async (html: string) => Buffer.from(`%PDF ${html}`) } } as unknown as Desktop);
// The fake clock and the activation map outlive a single test. Clearing them here also works when
// a test fails halfway.
afterEach(() => {
  vi.useRealTimers();
  pendingAgendaActivations.clear();
});

/** `tamper` changes the service's receipt on its way. */
async function signingPractice(tamper: object = {}) {
  const practice = testPractice();
  const { ask, db } = practice;
  // The name is awkward on purpose: `$&` has a meaning in the replacement string of
  // `String.replace`, the apostrophe has to be escaped in HTML, and the double space has to shrink
  // to one.
  db.run`UPDATE doctors SET name = 'Anne  $&', surname = ${"d'Huart"}`;
  let code = '';
  const service = onlineBackend({
    doctors: [{ id: 7, name: 'Dr Anne d’Huart', activationCode: 'ABC' }],
    // A mail without a code keeps the last one, so later mails such as copies don't erase it.
    sendMail: (mail) => (code = mail.code ?? code),
  });
  const handler: Handler = async (request) => {
    const response = await service(request);
    // Only the receipt is rewritten. Code requests and verifications pass unchanged, so a tampered
    // run fails at the acceptance and not earlier.
    const isReceipt = request.url.pathname === '/agreements' && response?.body;
    return isReceipt ? json({ ...JSON.parse(String(response.body)), ...tamper }) : response;
  };
  const standIn = await testStandIn('VUZO_ONLINE_BACKEND', handler);

  async function open(asked: string) {
    // The agenda's documents have their own commands: "agenda-dpa" uses
    // `get-pending-agenda-agreement`, while "ocr" uses `get-pending-agreement`.
    const kind = asked.startsWith('agenda') ? 'agenda-agreement' : 'agreement';
    const {
      id: documentId,
      type,
      version,
      document_config,
    } = (await ask(`get-pending-${kind}`, { type: asked }))!;
    // The space and the capitals test the clean-up of the address. The signed PDF is later
    // expected to hold it trimmed and in lower case.
    const request = { type, version, documentId, email: ' Anne@Cabinet.example' };
    // The default is read at the moment of the call, so it is the code mailed last and not the one
    // known when `open` ran.
    const verify = (typed = code) => ask(`verify-${kind}-code`, { ...request, code: typed });
    const confirmations = Object.fromEntries(checkboxesOf(document_config).map(({ id }) => [id, true]));
    const evidence = {
      documentId,
      confirmations,
      readingTimeSeconds: 9,
      scrollPercentage: 95,
      scrollEventsCount: 0,
    };
    // `verified` is spread last, which lets a test override a piece of evidence by adding it
    // there.
    const accept = (verified: object) =>
      ask(`accept-${kind}`, { type, acceptanceData: { ...evidence, ...verified } });
    // The code is requested before `open` returns, so `verify` already has one to send.
    return { sent: await ask(`request-${kind}-code`, request), documentId, verify, accept };
  }
  const acceptedCount = () => db.value`SELECT count(accepted_at) FROM user_agreement`;
  return { ...practice, standIn, open, acceptedCount };
}

test('every current document can be signed, once', async () => {
  const { ask, db, doctor, open } = await signingPractice();
  expect((await open('agenda')).sent).toEqual({ sent: false, reason: 'not_activated' });
  pendingAgendaActivations.set(doctor, { doctorId: 7, code: 'ABC' });
  // An accepted version 1 brings its addendum into play, which is why "zuv" is signed twice below:
  // first the addendum, then the current version.
  db.run`UPDATE user_agreement SET accepted_at = '2024-03-01 10:00:00' WHERE type = 'zuv' AND version = 1`;

  // The first "zuv" is its addendum.
  for (const type of ['full', 'zuv', 'zuv', 'ocr', 'agenda', 'agenda-dpa']) {
    const { verify, accept, documentId } = await open(type);
    const verified = await verify();
    expect(await accept(verified), type).toMatchObject({ accepted: true, alreadyAccepted: false });
    // Repeating the acceptance with the same verification succeeds but is reported as already
    // done.
    expect(await accept(verified)).toMatchObject({ alreadyAccepted: true });
    // The newest audit entry must name the very document, since the type asked for doesn't tell an
    // addendum from its main agreement.
    expect(db.value`SELECT agreement_id FROM user_agreement_audit_log ORDER BY id DESC`).toBe(documentId);
  }
  expect(await ask('get-pending-agreement', { type: 'zuv' })).toBeNull();
  // Changed after signing: the accepted text must still show the name under which it was signed.
  db.run`UPDATE doctors SET surname = 'Autre'`;
  const { text, pdf_data } = (await ask('get-accepted-agreement', { type: 'full' }))!;
  expect(text).toContain('Dr Anne $&#38; d&#39;Huart');
  expect(Buffer.from(pdf_data!, 'base64').toString()).toContain('anne@cabinet.example');
});

test('a wrong or expired code, thin evidence and a service that is away store no acceptance', async () => {
  const { open, standIn, acceptedCount } = await signingPractice();
  const { verify, accept } = await open('full');
  expect(await verify('no')).toEqual({ verified: false, reason: 'rejected' });
  // Moves the clock on by an hour. Only `Date` is faked, so the timers that network calls rely on
  // keep running.
  vi.useFakeTimers({ toFake: ['Date'], now: Date.now() + 3_600_000 });
  expect(await verify()).toEqual({ verified: false, reason: 'rejected' });
  vi.useRealTimers();

  // Back in real time the same code still works, so neither the wrong code nor the late attempt
  // has used it up.
  const verified = await verify();
  // Each change spoils one thing in otherwise valid evidence. A scroll of 94 fails where the usual
  // 95 passes.
  for (const change of [
    { scrollPercentage: 94 },
    { confirmations: {} },
    { signerName: 'Dr X' },
    { agreementHash: 'a' },
  ])
    await expect(accept({ ...verified, ...change })).rejects.toThrow('Acceptance evidence is invalid');
  standIn.next('cut');
  // The first call loses its answer and the second is turned down with another error. Neither may
  // leave an accepted row, which the count at the end checks.
  await expect(accept(verified)).rejects.toThrow('Signing service unreachable');
  await expect(accept(verified)).rejects.toThrow('Archiving refused');
  await standIn.close();
  // The document still opens because it is read from the local database. Only sending the code
  // needs the service.
  expect((await open('full')).sent).toEqual({ sent: false, reason: 'unreachable' });
  expect(acceptedCount()).toBe(0);
});

// Each case alters one field of the receipt. The false hash has 64 hex digits, so its form alone
// can't give it away.
test.each([
  { agreementTextBase64: btoa('another text') },
  { signaturePackageHash: 'a'.repeat(64) },
  { verifiedEmail: 'other@cabinet.example' },
  { acceptedAt: '2020-01-01T00:00:00Z' },
  { evidenceKeyVersion: 2 },
])('a receipt with %o is refused', async (change) => {
  const { open, acceptedCount } = await signingPractice(change);
  const { verify, accept } = await open('full');
  await expect(accept(await verify())).rejects.toThrow('Invalid server receipt');
  expect(acceptedCount()).toBe(0);
});

test('a postponement counts once a day, at its own addendum', async () => {
  const { ask, db } = await signingPractice();
  // Accepting version 1 makes an addendum the next pending document, and the postponement must
  // land on that row.
  db.run`UPDATE user_agreement SET accepted_at = '2024-03-01' WHERE type = 'full' AND version = 1`;
  const { id, type } = (await ask('get-pending-agreement', { type: 'full' }))!;
  await ask('postpone-agreement', { type, documentId: id });
  await ask('postpone-agreement', { type, documentId: id });
  // The filter finds every postponed row, so this also proves that no other document was counted.
  expect(db.all`SELECT id, postponed FROM user_agreement WHERE postponed`).toEqual([{ id, postponed: 1 }]);
});

test('nothing is asked while the service has no address', async () => {
  expect(await testPractice().ask('get-pending-agreement', { type: 'full' })).toBeNull();
});

test('the backup agreement counts only once the service has its proof', async () => {
  const { ask, standIn } = await signingPractice();
  const acceptance = { confirmations: { dpa_read: true }, doctorEmail: 'anne@cabinet.example' };
  // Makes the service refuse the next request only, so the second acceptance gets through.
  standIn.next('refuse');
  expect(await ask('accept-dpa', acceptance)).toMatchObject({ serverSuccess: false });
  expect(await ask('get-pending-dpa')).not.toBeNull();
  expect(await ask('accept-dpa', acceptance)).toMatchObject({ serverSuccess: true });
  expect(await ask('get-pending-dpa')).toBeNull();
  expect(await ask('resend-dpa')).toEqual({ success: true });
});
