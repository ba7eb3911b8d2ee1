/*
 * Runs EsanteSignIn against a fake site and fake mailboxes, and checks which strings end up typed
 * into the pages. The tests set the page's state through drive, which begins a new generation and
 * waits until the sign-in has finished with that page. One sign-in object serves a whole test, so
 * the sent form and the codes already typed carry over from page to page.
 */
import { expect, it, vi } from 'vitest';
import type { Site } from '#desktop/desktop.ts';
import type { CodeAnswer, CodeMailboxes } from './code-mailboxes.ts';
import { forCode } from './credentials.ts';
import { EsanteSignIn } from './sign-in.ts';

/** A sign-in page in a given state, and the doctor's mailboxes by id. */
function setUp(answers: Record<number, (CodeAnswer | Error)[]>) {
  const typed: string[] = [];
  const page = { state: 'loginForm' };
  const site = {
    run: async (script: string) => {
      // A script is expected to end in a spread JSON array, such as ...["123456"]). An empty array
      // is taken as the question for the page's state; other values are recorded as typed.
      const values = JSON.parse(/\.\.\.(\[.*\])\)$/.exec(script)![1]!) as string[];
      if (!values.length) return page.state;
      typed.push(values.join(' '));
      return 'sent';
    },
  } as unknown as Site;
  const mailboxes: CodeMailboxes = {
    list: async () => Object.keys(answers).map((id) => ({ id: Number(id), email: `${id}@cabinet.lu` })),
    mark: async () => 'mark',
    async code(id) {
      // Each question uses up one answer; null, also given when the list has run out, means no
      // code yet.
      const answer = answers[id]!.shift() ?? null;
      if (answer instanceof Error) throw answer;
      return answer;
    },
    markSeen: vi.fn(async () => {}),
    remove: vi.fn(async () => {}),
    reasonOf: () => 'offline',
  };
  const onIssue = vi.fn();
  const onStopped = vi.fn();
  const credentials = { username: '1970010112345', password: 'secret' };
  const signIn = new EsanteSignIn({ credentials, mailboxes, onIssue, onStopped });
  const drive = (state: string) => {
    page.state = state;
    return signIn.drive(site, signIn.pageReady());
  };
  return { typed, mailboxes, onIssue, onStopped, signIn, drive };
}

const mail = (code: string): CodeAnswer => ({
  code,
  receivedAt: new Date().toISOString(),
  ref: code,
  next: code,
});

it('types the code of the mailbox that has one, and tells of the other that fails', async () => {
  const { typed, mailboxes, onIssue, signIn, drive } = setUp({
    1: [new Error('offline')],
    2: [null, mail('123456')],
  });
  // Sending the form already asks both mailboxes once, which uses up the error of 1 and the null
  // of 2. The code page then reports the error, and asks mailbox 2 again without a pause.
  await drive('loginForm');
  await drive('code');
  expect(typed).toEqual(['1970010112345 secret', '123456']);
  expect(onIssue).toHaveBeenCalledWith({ email: '1@cabinet.lu', reason: 'offline' });
  signIn.signedIn();
  expect(mailboxes.remove).toHaveBeenCalledWith(2, '123456');
});

it('sends the form once, and no code twice', async () => {
  // On the second code page the repeated 123456 is skipped, and a real pause of about four seconds
  // passes before 654321 is fetched.
  const { typed, drive } = setUp({ 1: [mail('123456'), mail('123456'), mail('654321')] });
  await drive('loginForm');
  await drive('code');
  // The site refused the code, and asks for another.
  await drive('code');
  expect(typed).toEqual(['1970010112345 secret', '123456', '654321']);
});

it.each([
  ['1970 0101 12345', 'secret', '1970010112345'],
  ['197001011234', 'secret', undefined],
  ['1970010112345', '', undefined],
])('takes %j with password %j for a sign-in with a code: %j', (username, password, expected) => {
  expect(forCode({ username, password })?.username).toBe(expected);
});
