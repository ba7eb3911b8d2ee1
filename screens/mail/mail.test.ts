/*
 * Checks the parts of mail that work without a page: merging and editing the message list, sending
 * in turn, composing, and splitting links. The list tests run the real store against a fake
 * request function that serves small pages, so that the order and number of calls can be checked.
 * The others pass in only the fields that matter to them, which is why they cast.
 */
import { expect, test, vi } from 'vitest';
import { type MessageDetail, type MessageSummary, mailLimits } from '#shared/mail/mail.ts';
import { ConnectionLostError } from '../data/bridge.ts';
import '../data/text.ts';
import { composeFrom, composeTo, switchComposeSignature } from './compose/compose.ts';
import { splitLinkDomain } from './format.ts';
import { MessageListStore } from './mailbox/list-store.ts';
import type { MailSource } from './scope.ts';
import { sendInTurn } from './sending/invoice-run.ts';

/** Mailboxes whose messages are named by their day, in pages of two. */
function listOf(days: Record<number, number[]>) {
  const request = vi.fn(async (_: string, { accountId, cursor }: { accountId: number; cursor?: string }) => {
    // Without a cursor 99 stands in, above any day of a month, so the first page starts at the
    // newest.
    const older = days[accountId]!.filter((day) => day < Number(cursor ?? 99));
    const items = older.slice(0, 2).map((day) => ({
      ref: { accountId, folder: 'INBOX', id: String(day) },
      date: `2026-03-${day}T10:00:00Z`,
      flagged: false,
    })) as MessageSummary[];
    // The cursor is the last day handed out: 28, 27, 26, 25, 12 gives 28 and 27 with cursor "27",
    // and the next page starts below it. Null says that nothing is left.
    return { items, cursor: older.length > 2 ? String(older[1]) : null };
  });
  const parts = Object.keys(days).map((id) => ({ doctor: '1', accountId: Number(id), folder: 'INBOX' }));
  const list = new MessageListStore({ parts, query: '', unread: false, flagged: false }, request as never);
  return { list, request, shown: () => list.state.rows.map(({ ref }) => Number(ref.id)) };
}

test('two mailboxes merge without gaps, and a refresh keeps what was loaded', async () => {
  const days = { 1: [28, 27, 26, 25, 12], 2: [29, 15, 14] };
  const { list, request, shown } = listOf(days);
  const loading = list.refresh();
  // Checked before awaiting, so both mailboxes must count as awaited as soon as the refresh has
  // been called.
  expect(list.state.awaited).toHaveLength(2);
  await loading;
  // Mailbox 2 has also delivered 15, but it is held back: mailbox 1 has only got to 27 and may
  // still have something in between, as 26 and 25 show.
  expect([list.state.awaited, shown()]).toEqual([[], [29, 28, 27]]);
  await list.loadMore();
  // Two first pages and one more from mailbox 1. Mailbox 2 isn't asked again while its 15 still
  // waits.
  expect([shown(), request.mock.calls.length]).toEqual([[29, 28, 27, 26, 25], 3]);
  // The fake reads this same array at each call, so this is new mail arriving.
  days[1].unshift(30);
  await list.refresh();
  while (list.state.hasMore) await list.loadMore();
  expect(shown()).toEqual([30, 29, 28, 27, 26, 25, 15, 14, 12]);
});

test('a late page doesn’t undo a change, a refused change is taken back, and a failed refresh keeps the rows', async () => {
  const { list, request, shown } = listOf({ 1: [28, 27] });
  await list.refresh();
  const [first, second] = list.state.rows.map(({ key }) => key);
  // A page from before the change, with the flag still off. It is held until after the edit, as a
  // slow answer would be.
  const page = await request('', { accountId: 1 });
  let answer = () => {};
  request.mockReturnValueOnce(
    new Promise((resolve) => {
      answer = () => resolve(page);
    }),
  );
  const late = list.refresh();
  await list.edit([first!], { flagged: true }, Promise.resolve());
  answer();
  await late;
  expect(list.state.rows[0]?.flagged).toBe(true);

  // Not awaited at once, so that the row can be seen to go before the refusal brings it back.
  const refused = list.edit([second!], { deleted: true }, Promise.reject(new Error('no')));
  expect(shown()).toEqual([28]);
  await expect(refused).rejects.toThrow();
  request.mockRejectedValueOnce(new Error('offline'));
  await list.refresh();
  // The failed refresh neither throws nor leaves an error in the state, and 27 is back after the
  // refused deletion.
  expect([shown(), list.state.errors]).toEqual([[28, 27], []]);
});

test('a run goes on after a refusal, and ends unconfirmed when the connection is lost', async () => {
  const types: string[] = [];
  const lost = new ConnectionLostError();
  const interruption = await sendInTurn(['sent', 'failed', lost, 'sent'] as const, {
    // An outcome that is a string resolves, even "failed". Only the lost connection rejects, and
    // that ends the run: the fourth is never tried.
    send: (outcome) => (typeof outcome === 'string' ? Promise.resolve({ outcome }) : Promise.reject(outcome)),
    isStopped: () => false,
    onOutcome: (_, { type }) => types.push(type),
  });
  expect([types, interruption]).toEqual([['sent', 'failed', 'unconfirmed', 'notAttempted'], lost]);
});

test('an answer to all leaves out one’s own address, its signature stays outside the quote, and a draft keeps its files', () => {
  const source = (signature: string) => ({ account: { email: 'Me@x.lu', signature } }) as MailSource;
  const [a, b, me] = ['a@x.lu', 'b@x.lu', 'me@x.lu'].map((address) => ({ name: '', address }));
  const message = {
    from: a,
    replyTo: [],
    to: [me, a],
    cc: [b],
    subject: 'Re: x',
    text: 'Dr A',
    attachments: [],
  };
  const reply = composeFrom('replyAll', message as unknown as MessageDetail, source('Dr A'));
  // The sender is also among the recipients, yet appears once, and "Re:" isn't doubled.
  expect(reply).toMatchObject({ to: 'a@x.lu', cc: 'b@x.lu', subject: 'Re: x' });
  // The quoted line has the same words as the old signature. Only the one above the quote may be
  // replaced.
  expect(switchComposeSignature(reply, source('Dr B')).text).toMatch(/^\n\nDr B\n\n.*\n> Dr A$/);
  // A blocked attachment must stay with its draft too, and not end up among those left out.
  const draft = { ...message, bcc: [], attachments: [{ kind: 'blocked', name: 'page.html', partId: '2' }] };
  expect(composeFrom('draft', draft as unknown as MessageDetail, source(''))).toMatchObject({
    attachments: [{ name: 'page.html', partId: '2' }],
    leftOut: [],
  });
  // Twice the limit in characters, even before quoting, so the quote has to be cut.
  const long = { ...message, text: 'a\n'.repeat(mailLimits.text) } as unknown as MessageDetail;
  expect(composeFrom('reply', long, source('')).text.length).toBeLessThan(mailLimits.text);
});

test('an address that is clicked starts a message to it', () => {
  const source = { account: { email: 'me@x.lu' } } as MailSource;
  // The plus must not turn into a space, and the lone % at the end, which decodeURIComponent would
  // throw on, must not spoil the %20 before it.
  expect(composeTo('mailto:a+b@x.lu?subject=Rendez-vous%20100%', source)).toMatchObject({
    to: 'a+b@x.lu',
    subject: 'Rendez-vous 100%',
  });
});

// Each case gives the link, what stands before the domain, and the domain. In the second the user
// name equals the host, so searching for the domain's first occurrence would stop too early.
test.each([
  ['https://www.cns.lu.evil.example/x', 'https://www.cns.lu.', 'evil.example'],
  ['https://evil.lu@evil.lu/', 'https://evil.lu@', 'evil.lu'],
  ['https://shop.bank.co.uk:8443/', 'https://shop.', 'bank.co.uk'],
  ['http://10.0.0.1/a', 'http://', '10.0.0.1'],
  ['no link', 'no link', ''],
])('%s shows whose site it is', (link, before, domain) => {
  expect(splitLinkDomain(link)).toMatchObject({ before, domain });
});
