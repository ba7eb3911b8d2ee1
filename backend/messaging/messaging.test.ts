import { randomUUID } from 'node:crypto';
import { expect, it, vi } from 'vitest';
import type { Desktop, SiteOptions } from '#desktop/desktop.ts';
import { deliveryOf } from '#shared/letters/letter.ts';
import { Messaging } from '../../stand-ins/messaging.ts';
import { testStandIn } from '../../stand-ins/testing.ts';
import { testPractice } from '../app/testing.ts';
import { insert } from '../core/database.ts';
import { setDesktop } from '../core/processes/desktop.ts';
import { testMigrationContext } from '../db/testing.ts';
import { followUnread, unreadOf } from './unread.ts';

/**
 * The keys are the session tokens that the tests sign in with.
 */
const sessions = { doctor: { id: 7 }, anonymous: { id: 8, isAnonymous: true } };

async function startService() {
  const service = new Messaging(sessions, [11]);
  const standIn = await testStandIn('VUZO_MESSAGING', service.handler);
  for (const [name, value] of Object.entries(Messaging.settings(standIn.address))) vi.stubEnv(name, value);
  return { service, standIn };
}

/** Gives the back end a toolkit with these parts. */
const withDesktop = (parts: Partial<Desktop>) =>
  setDesktop({ secure: testMigrationContext.secure, ...parts } as Desktop);

it('sends a letter once to each colleague, and invites who hasn’t registered', async () => {
  const { service, standIn } = await startService();
  const { ask, db } = testPractice();
  const patientId = insert(db, 'patients', {
    ...{ matricule: '1893120105732', title: 'Madame', name: 'Ana', surname: 'Muller', address: '' },
  });
  // The "PDF" contains the HTML it was made from, which lets the test see below that each
  // colleague got his own letter.
  withDesktop({ hidden: { pdf: async (html: string) => Buffer.from(`%PDF ${html}`) } as never });
  const letterKey = randomUUID();
  const stored = {
    ...{ text: 'Chère Consœur', is_letter: true, created_at: '2026-03-02 10:00:00' },
    letter_delivery: { key: letterKey, colleagues: [11, 12, 13] },
  };
  const { id } = await ask('add-text', { patientId, ...stored });
  const receipts = async () =>
    deliveryOf((await ask('get-texts-by-patient-id', { patientId }))[id]!)!.sent.map(({ name }) => name);
  const letter = {
    letterId: id,
    letterKey,
    fileName: 'Weber_Marie.pdf',
    messageText: 'Chère Consœur',
    letters: [11, 12, 13].map((colleagueId) => ({
      colleagueId,
      name: `Dr ${colleagueId}`,
      html: `à ${colleagueId}`,
    })),
  };
  // Without a registered session the whole call is refused, instead of giving isSent false for
  // each colleague.
  await expect(ask('send-messaging-letters', letter)).rejects.toThrow('messaging_signed_out');
  await ask('set-messaging-session', { sessionToken: 'doctor', isRegistered: true });

  // The first message's answer is lost, and the second colleague isn't invited.
  standIn.next('cut', 'POST /api/chats/1011/messages');
  standIn.next('refuse', 'POST /api/users/12/invite');
  const first = await ask('send-messaging-letters', letter);
  // 11 fails because the answer to his message is cut off, 12 because the refused invitation comes
  // before his message. Neither keeps 13 from getting his.
  expect(first.map(({ isSent }) => isSent)).toEqual([false, false, true]);
  expect(await receipts()).toEqual(['Dr 13']);
  const second = await ask('send-messaging-letters', letter);
  // 11 has no code since the service knows him as registered. The code of 13 comes from the row
  // stored by the first call, that of 12 from an invitation that now succeeds.
  expect(second).toEqual([
    { colleagueId: 11, isSent: true, inviteCode: null },
    { colleagueId: 12, isSent: true, inviteCode: 'INVITE12' },
    { colleagueId: 13, isSent: true, inviteCode: 'INVITE13' },
  ]);
  const requests = standIn.requests.length;
  // All three have a row by now, so the answer is put together from the database without a single
  // request.
  expect(await ask('send-messaging-letters', letter)).toEqual(second);
  expect(standIn.requests).toHaveLength(requests);
  // Three messages and not four: 11 was written to twice, but with the same client_message_id.
  expect([...service.sent.values()].map(({ chat, file }) => [chat, String(file)]).sort()).toEqual([
    [1011, '%PDF à 11'],
    [1012, '%PDF à 12'],
    [1013, '%PDF à 13'],
  ]);

  // Saved again as it was, it is still the letter that they have.
  await ask('update-text', { id, ...stored, base: null });
  // The receipts stand in the order of success: 13 in the first call, 11 and 12 in the second.
  expect(await receipts()).toEqual(['Dr 13', 'Dr 11', 'Dr 12']);
  await ask('update-text', { id, text: 'Autre chose', is_letter: true, base: null });
  // With another text and no delivery, the letter is no longer the one that they received, and no
  // receipt is shown.
  expect(await receipts()).toEqual([]);
});

it('counts the unread messages of each session, without muted chats', async () => {
  const { service } = await startService();
  const { ask, doctor } = testPractice();
  withDesktop({});
  await ask('set-messaging-session', { sessionToken: 'doctor', isRegistered: true });
  service.chats.push({ peer_user_id: 3, unread_count: 1 }, { peer_user_id: 9, unread_count: 2 });
  const following = followUnread();
  // Must come before start, which sets the first timer. Only setTimeout is faked; it runs on with
  // the real clock, and vi.waitFor pushes it further at each check, so the delays pass sooner.
  vi.useFakeTimers({ toFake: ['setTimeout'], shouldAdvanceTime: true, advanceTimeDelta: 200 });
  await following.start?.({} as never);
  try {
    // Chats 3 and 9 give 1 + 2 = 3.
    await vi.waitFor(() => expect(unreadOf(doctor)).toBe(3), 20_000);
    service.receive({ peer_user_id: 10, unread_count: 4 });
    service.chats.push({ peer_user_id: 12, unread_count: 50, mute_mode: 'forever' });
    // 3 + 4 = 7. The 50 of chat 12 are left out because it is muted for good.
    await vi.waitFor(() => expect(unreadOf(doctor)).toBe(7), 20_000);
    service.endSessions();
    // The token is still stored, but a session that the service has ended shows nothing unread.
    await vi.waitFor(() => expect(unreadOf(doctor)).toBe(0), 20_000);
    await ask('set-messaging-session', { sessionToken: 'anonymous', isRegistered: false });
    // In an anonymous session just chat 3, the service's own account, counts, with its 1 message.
    await vi.waitFor(() => expect(unreadOf(doctor)).toBe(1), 20_000);
    await ask('end-messaging-session');
    // The anonymous token remains stored, but ending the session sets chat_not_anonim, and
    // activeToken then gives null.
    await vi.waitFor(() => expect(unreadOf(doctor)).toBe(0), 20_000);
  } finally {
    vi.useRealTimers();
    // The counters live in a map of the module, so they have to be stopped even after a failure,
    // or they would run on into the next test.
    await following.stop?.();
  }
});

it('opens the website with the doctor’s own session, and keeps the one that it reports', async () => {
  await startService();
  const { ask, db, userWithout } = testPractice();
  let opened: SiteOptions | undefined;
  let openings = 0;
  const setCookies = vi.fn();
  withDesktop({
    windows: { list: () => [{ key: 'test' }] } as never,
    sites: {
      // Keeps the options, through which the test later plays the website and makes its calls.
      open: async (options) => {
        opened = options;
        openings++;
        return { setCookies, onClosed: () => {}, show: async () => {}, close: async () => {} } as never;
      },
    },
  });
  await ask('set-messaging-session', { sessionToken: 'doctor', isRegistered: true });
  expect(db.value`SELECT value FROM settings WHERE key = 'chat_session_token'`).toBe('sealed:doctor');
  await ask('open-messaging', { language: 'fr', colorScheme: 'dark' });
  expect(opened?.cookies?.map(({ value }) => value)).toEqual(['doctor']);
  const calls = opened!.start!.calls!;
  expect(await calls.clearSession!()).toBe(true);
  // A null value takes the cookie away from the open window as well, not just the token from the
  // database.
  expect(setCookies).toHaveBeenLastCalledWith([expect.objectContaining({ value: null })]);
  expect(await ask('get-messaging-session')).toEqual({ sessionToken: null });
  expect(await calls.setSession!(' renewed ', true)).toBe(true);
  expect(await ask('get-messaging-session')).toEqual({ sessionToken: 'renewed' });
  // An empty token is turned down before anything is stored, so 'renewed' stays in place.
  expect(await calls.setSession!('', true)).toBe(false);
  // Back on the page while the website's window is still closing.
  await ask('close-page-site', { name: 'messaging' });
  await ask('open-messaging', { language: 'fr', colorScheme: 'dark' });
  expect(openings).toBe(2);

  // Who may not read the doctor's letters writes in a session of the practice.
  const asSecretary = await userWithout('patients.profile');
  await expect(asSecretary('get-messaging-session')).rejects.toThrow('permission_denied');
  await ask('close-page-site', { name: 'messaging' });
  await asSecretary('open-messaging', { language: 'fr', colorScheme: 'dark' });
  expect(opened?.cookies?.map(({ value }) => value)).not.toContain('renewed');
  await opened!.start!.calls!.setSession!('mine', false);
  // The secretary's 'mine' went to the installation's session; the doctor's own is unchanged.
  expect(db.value`SELECT value FROM settings WHERE key = 'chat_session_token'`).toBe('sealed:renewed');
});
