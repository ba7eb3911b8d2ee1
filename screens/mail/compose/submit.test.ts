/*
 * Checks what becomes of a mail when sending, storing, reloading and signing out overlap. Requests
 * are replaced by promises that each test settles by hand, so it can act while one is still under
 * way. Session storage is a plain Map shared by all sessions, and a second session with the same
 * key therefore plays the reloaded page or the returning author. The tests look only at the
 * session's open message, the ones set aside, and the requests made.
 */
import { beforeEach, expect, onTestFinished, test, vi } from 'vitest';
import { makeRequest, upload } from '../../data/operations.ts';
import type { MailSource } from '../scope.ts';

/**
 * Hoisted above the imports, so the globals are in place before any module that touches them is
 * loaded.
 */
const kept = vi.hoisted(() => {
  const stored = new Map<string, string>();
  vi.stubGlobal('sessionStorage', {
    // Gives null for a missing key, as the real storage does, where a Map would give undefined.
    getItem: (key: string) => stored.get(key) ?? null,
    setItem: stored.set.bind(stored),
    removeItem: stored.delete.bind(stored),
  });
  // Listeners are accepted but never called, so no page event interferes with a test.
  vi.stubGlobal('addEventListener', () => {});
  return stored;
});
vi.mock('../../data/operations.ts', () => ({ makeRequest: vi.fn(), upload: vi.fn(), fileUrl: vi.fn() }));
vi.mock('../../data/notifications.ts', () => ({
  notifyError: vi.fn(),
  notifySuccess: vi.fn(),
  notifyWarning: vi.fn(),
}));
const { MailSession } = await import('../mailbox/session.ts');
const { newCompose } = await import('./compose.ts');
const { closeIfGone, leaveCompose, sendComposedMessage, storeBeforeSignOut, takeUp } = await import(
  './submit.ts'
);

/**
 * Has no signature, so the text of a new message stays empty.
 */
const source = { key: '90000034:1', doctor: '90000034', account: { email: 'me@x.lu' } } as MailSource;
/**
 * Each call makes a new message with its own id and sendId, so a test that compares one later has
 * to hold on to it.
 */
const written = (subject: string) => ({ ...newCompose(source), to: 'anna@x.lu', subject, isChanged: true });

/** The requests that wait for their answers. */
const answers: { name: string; done(answer: object): void; fail(error: Error): void }[] = [];
beforeEach(() => {
  answers.length = 0;
  kept.clear();
  // An upload stays open until the test calls done or fail on its entry. Entries stand in the
  // order of the calls.
  vi.mocked(upload).mockImplementation(
    (name) => new Promise((done, fail) => answers.push({ name, done: done as never, fail })),
  );
});

test('while a mail is being sent another one is written, and one that fails waits with its text', async () => {
  const session = new MailSession('mail:a');
  session.set({ compose: written('Un') });
  const sending = sendComposedMessage(session, [source]);
  await vi.waitFor(() => expect(answers).toHaveLength(1));
  leaveCompose(session);
  const second = written('Deux');
  session.set({ compose: second });
  // The open message isn't busy although the first is still on its way: that one now carries its
  // state in the list of those set aside.
  expect(session.state).toMatchObject({ isBusy: false, aside: [{ isSending: true }] });
  // After a reload it neither becomes a draft, perhaps of a sent mail, nor is it forgotten.
  const reloaded = new MailSession('mail:a');
  expect(reloaded.state.aside).toMatchObject([{ compose: { subject: 'Un' }, hasFailed: true }]);

  answers[0]!.fail(new Error('lost'));
  await sending;
  expect(session.state).toMatchObject({ compose: second, aside: [{ hasFailed: true }] });
  // Taking up the failed mail makes it the open one again, ready to be sent.
  takeUp(session, session.state.aside[0]!);
  expect(session.state).toMatchObject({ compose: { subject: 'Un' }, isBusy: false });
  // Emptied so that the search below finds the second send and not the one that has failed.
  answers.length = 0;
  const again = sendComposedMessage(session, [source]);
  const isSend = ({ name }: { name: string }) => name === 'mail-send';
  await vi.waitFor(() => expect(answers.some(isSend)).toBe(true));
  answers.find(isSend)!.done({ rejected: [] });
  await again;
  expect(session.state).toMatchObject({ compose: null, isBusy: false });
  const [first, repeated] = vi
    .mocked(upload)
    .mock.calls.filter(([name]) => name === 'mail-send')
    .map(([, input]) => input);
  // Nothing was edited between the two attempts, so both have to carry the same input, by which a
  // repetition can be recognised.
  expect(repeated).toEqual(first);
});

test('a draft that is taken up while it is being stored keeps its attachments', async () => {
  const session = new MailSession('mail:b');
  const place = (id: string) => ({ doctor: source.doctor, ref: { accountId: 1, folder: 'Drafts', id } });
  const carried = { kind: 'carried' as const, name: 'radio.pdf', partId: '2', message: place('1') };
  session.set({ compose: { ...written('Radio'), draft: place('1'), attachments: [carried] } });
  leaveCompose(session);
  await vi.waitFor(() => expect(answers).toHaveLength(1));
  // Taken up before the store is answered, so the message is open while its draft still has the
  // old place.
  takeUp(session, session.state.aside[0]!);
  // The stored draft as it is read back: the file has the same name but another part number, 3
  // instead of 2.
  const message = { attachments: [{ name: 'radio.pdf', partId: '3' }] };
  vi.mocked(makeRequest).mockResolvedValue({ message } as never);
  answers[0]!.done({ ref: place('9').ref });
  await vi.waitFor(() => expect(session.state.compose!.draft).toEqual(place('9')));
  // Both the part and the message must point to the new draft 9, as the attachment was carried
  // from draft 1.
  expect(session.state.compose!.attachments).toEqual([{ ...carried, partId: '3', message: place('9') }]);
});

test('signing out stores a mail that stays open for its author, and what a silent mailbox hasn’t taken waits', async () => {
  // Lets the waiting time pass at once. While the clock is faked, waitFor moves it on by itself.
  vi.useFakeTimers();
  onTestFinished(() => void vi.useRealTimers());
  const session = new MailSession('mail:c:1');
  session.set({ compose: written('Un') });
  const ref = { accountId: 1, folder: 'Drafts', id: '9' };
  const signingOut = storeBeforeSignOut(session);
  await vi.waitFor(() => expect(answers).toHaveLength(1));
  answers[0]!.done({ ref });
  await signingOut;
  expect(session.state).toMatchObject({
    compose: { subject: 'Un', isChanged: false, draft: { ref } },
    aside: [],
  });

  const silent = new MailSession('mail:d:1');
  silent.set({ compose: written('Deux') });
  const waiting = storeBeforeSignOut(silent);
  // The store gets no answer, and after these five seconds signing out goes ahead without it.
  await vi.advanceTimersByTimeAsync(5_000);
  await waiting;
  const returned = new MailSession('mail:d:1');
  expect(returned.state).toMatchObject({ compose: { subject: 'Deux', isChanged: true } });
  // The entries aren't emptied in between: 0 was the first mail, 1 is this unanswered store, and 2
  // will be the new attempt that resume makes.
  answers[1]!.fail(new Error('the page is gone'));
  returned.resume('anna');
  await vi.waitFor(() => expect(answers).toHaveLength(3));
  answers[2]!.fail(new Error('refused'));
  // Once the new attempt is refused too, the message is open again and still counts as changed, so
  // its text isn't lost.
  await vi.waitFor(() => expect(returned.state.aside).toEqual([]));
  expect(returned.state.compose).toMatchObject({ subject: 'Deux', isChanged: true });

  // One that is still being sent may have left once its author is back.
  answers.length = 0;
  const slow = new MailSession('mail:f:1');
  slow.set({ compose: written('Quatre') });
  // Not awaited, as its answer never comes.
  void sendComposedMessage(slow, [source]);
  const leaving = storeBeforeSignOut(slow);
  await vi.advanceTimersByTimeAsync(5_000);
  await leaving;
  expect(new MailSession('mail:f:1').state).toMatchObject({
    compose: null,
    aside: [{ compose: { subject: 'Quatre' }, isSending: true, hasFailed: true }],
  });

  // The window can't keep a file, and whoever comes next may see what nobody has typed a password for.
  const file = { kind: 'file' as const, name: 'a.pdf', file: new Blob(['a']) };
  // The first row has a file under an ordinary key, the second no file but the other kind of key.
  // Either is enough for the message to be closed here once it is stored.
  for (const [key, attachments] of [
    ['mail:e:1', [file]],
    ['mail:practice:', []],
  ] as const) {
    answers.length = 0;
    const closing = new MailSession(key);
    closing.set({ compose: { ...written('Trois'), attachments: [...attachments] } });
    const stored = storeBeforeSignOut(closing);
    await vi.waitFor(() => expect(answers).toHaveLength(1));
    answers[0]!.done({ ref });
    await stored;
    expect(closing.state).toMatchObject({ compose: null, aside: [] });
  }
});

test('a draft that its author has sent at another computer is closed once he is back, unless he goes on with it', async () => {
  const ref = { accountId: 1, folder: 'Drafts', id: '9' };
  const stored = { ...written('Un'), isChanged: false, draft: { doctor: source.doctor, ref } };
  // Each row gives the flags found for the draft, what is typed meanwhile, and the subject still
  // open afterwards. No entry for 9 means that the draft is gone, which closes the message only if
  // it is unchanged.
  for (const [flags, typed, open] of [
    [{ 9: { deleted: false } }, {}, 'Un'],
    [{}, {}, undefined],
    [{}, { subject: 'Deux' }, 'Deux'],
  ] as const) {
    vi.mocked(makeRequest).mockResolvedValueOnce({ flags } as never);
    const session = new MailSession('mail:g:1');
    session.set({ compose: stored });
    // Awaited only further down, so that the typing falls between the question and its answer.
    const looked = closeIfGone(session);
    if ('subject' in typed) session.set({ compose: { ...stored, ...typed, isChanged: true } });
    await looked;
    expect(session.state.compose?.subject).toBe(open);
  }
});
