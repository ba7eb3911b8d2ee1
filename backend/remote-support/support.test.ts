/*
 * Drives the whole of remote support against a desktop made of plain objects and a relay that
 * speaks over a real web socket. computer() must come before support is switched on, since start
 * asks it for a display, and relay() before it too, since it sets the address to dial. supported()
 * does both in that order and waits for the registration. Messages arrive in their own time, so
 * the tests poll for an effect instead of expecting it right after a send.
 */
import fs from 'node:fs';
import { syncBuiltinESMExports } from 'node:module';
import { setTimeout as wait } from 'node:timers/promises';
import { expect, it, onTestFinished, vi } from 'vitest';
import type { WebSocket } from 'ws';
import type { Desktop, SharingOptions } from '#desktop/desktop.ts';
import { testStandIn } from '#stand-ins/testing.ts';
import { testPractice } from '../app/testing.ts';
import { setDoctorName } from '../core/data/installation.ts';
import { setDesktop } from '../core/processes/desktop.ts';
import { getRemoteDesktopConfig } from './settings.ts';
import { support } from './support.ts';

/** A computer with a screen, where nothing but the pages of support sessions can open. */
function computer() {
  // In order of opening, so that "page 0" is the key of the first one. Closed pages stay in the
  // list.
  const pages: { key: string; close(): Promise<void> }[] = [];
  const held = new Set<string>();
  const desk = { pages, held, open: 0, mostOpen: 0, readClipboard: async () => '' };
  const toolkit = {
    hasDisplay: true,
    // Pages never hear "support-over" and so don't close by themselves. A session that ends here
    // closes its page when its patience of one second runs out.
    send: () => {},
    secure: { encrypt: (text: string) => `sealed ${text}`, decrypt: (text: string) => text.slice(7) },
    sharing: {
      async open({ opening }: SharingOptions) {
        const closed: (() => void)[] = [];
        const page = {
          key: `page ${pages.length}`,
          // The session listens twice, once for a page that the user closes and once while it
          // ends, so a page keeps a list of listeners.
          onClosed: (listener: () => void) => void closed.push(listener),
          async close() {
            desk.open--;
            // Empties the list before the first listener runs, so that none is called twice.
            for (const listener of closed.splice(0)) listener();
          },
        };
        // Counts the new page before comparing: a second one that opens beside the first makes
        // mostOpen 2, and it stays 2 after both have closed.
        desk.mostOpen = Math.max(desk.mostOpen, ++desk.open);
        pages.push(page);
        // A browser takes time to start. Until the pause is over, the page is counted but its
        // session doesn't know it yet.
        await wait(5);
        opening?.(page);
        return page;
      },
    },
    input: {
      // Null makes the states fall back to those of the platform.
      permissions: async () => null,
      pointer: async () => ({ x: 0, y: 0 }),
      readClipboard: () => desk.readClipboard(),
      // The set holds the keys that are down at the moment, so an empty one means that nothing was
      // pressed or that all was let go.
      key: async (code: string, down: boolean) => (down ? held.add(code) : held.delete(code)),
    },
  };
  // Only what these tests reach is there, hence the cast.
  setDesktop(toolkit as unknown as Desktop);
  return desk;
}

async function relay() {
  const heard: Record<string, unknown>[] = [];
  let line: WebSocket | undefined;
  const accept = (socket: WebSocket) => {
    // The latest connection replaces the one before, and send and leave act on it.
    line = socket;
    socket.on('message', (text) => heard.push(JSON.parse(String(text))));
  };
  const { address } = await testStandIn('VUZO_SUPPORT_RELAY', () => ({ accept }));
  vi.stubEnv('VUZO_SUPPORT_RELAY', address.replace('http', 'ws'));
  // support is one object for all tests here. If it kept its relay, the next start would hold on
  // to that instead of dialling the new address.
  onTestFinished(() => support.stop());
  // A registration has no session and reads "register"; an acceptance of b reads
  // "connection-accept b".
  const types = () => heard.map(({ t, sessionId }) => [t, sessionId].filter(Boolean).join(' '));
  return {
    heard,
    // Cuts the line without a closing handshake, as a network failure would.
    leave: () => line!.terminate(),
    send: (message: object) => line!.send(JSON.stringify(message)),
    // Compares everything heard so far, in order, so a message too many fails as well as a missing
    // one.
    hears: (...wanted: string[]) => vi.waitFor(() => expect(types()).toEqual(wanted), 30_000),
  };
}

it('lets anybody switch it on with a question, but only with a right without one', async () => {
  const { doctor, userWithout } = testPractice();
  setDoctorName('Dr Weber', doctor);
  computer();
  await relay();
  const secretary = await userWithout('settings.access');
  await secretary('save-remote-support', { enabled: true });
  await expect(secretary('save-unattended-remote-support', { consentMode: 'full' })).rejects.toThrow(
    'permission_denied',
  );
  await (await userWithout())('save-unattended-remote-support', { consentMode: 'full' });
  // The mode "full" stays stored while support is off. Switching it on without naming a mode would
  // bring it back, which is why the next call is refused and the one with "ask" is not.
  await secretary('save-remote-support', { enabled: false });
  await expect(secretary('save-remote-support', { enabled: true })).rejects.toThrow('support_full_control');
  await secretary('save-remote-support', { enabled: true, consentMode: 'ask' });
  expect(getRemoteDesktopConfig()).toEqual({ enabled: true, consentMode: 'ask' });
});

it('ends everything when it is switched off, and takes input from the page of the session only', async () => {
  const { ask } = testPractice();
  const { pages, held } = computer();
  const { heard, send, hears } = await relay();
  await ask('save-remote-support', { enabled: true });
  await hears('register');
  // The token is 32 random bytes written as 64 hexadecimal digits.
  expect(heard[0]).toMatchObject({ role: 'guest', token: expect.stringMatching(/^[\da-f]{64}$/) });
  expect(JSON.stringify(await ask('get-remote-support'))).not.toContain(heard[0]!.token);

  send({ t: 'connection-request', sessionId: 'a' });
  await vi.waitFor(() => expect(pages).toHaveLength(1), 30_000);
  // The second request cancels the first, whose page then speaks for no session, even before it
  // has closed.
  send({ t: 'connection-request', sessionId: 'b', operatorLabel: 'Nora' });
  await vi.waitFor(() => expect(pages).toHaveLength(2), 30_000);
  expect(() => support.sessionOf('page 0')).toThrow('support_session_over');
  support.sessionOf('page 1').answer(true);
  // The relay hears no rejection of a: a cancelled request ends without one.
  await hears('register', 'connection-accept b');

  await expect(
    ask('inject-support-input', { events: [{ t: 'key', code: 'KeyA', down: true }] }),
  ).rejects.toThrow('support_session_over');
  support.sessionOf('page 1').receiveInput([{ t: 'key', code: 'ControlLeft', down: true }]);
  await vi.waitFor(() => expect([...held]).toEqual(['ControlLeft']), 30_000);
  await expect(ask('save-unattended-remote-support', { consentMode: 'full' })).rejects.toThrow(
    'support_session_running',
  );
  await ask('save-remote-support', { enabled: false });
  // The key was never let go by the operator, so ending the session has to release it.
  expect(held.size).toBe(0);
  expect(() => support.sessionOf('page 1')).toThrow('support_session_over');
});

/** A computer on which remote support is switched on. */
async function supported() {
  const { ask } = testPractice();
  // The array is evaluated from left to right, so the computer is there before the relay.
  const [desk, line] = [computer(), await relay()];
  await ask('save-remote-support', { enabled: true });
  await line.hears('register');
  return {
    ...{ ask, desk, ...line },
    /** An operator calls, and gets the page of that number. */
    async call(sessionId: string, page: number) {
      line.send({ t: 'connection-request', sessionId });
      // sessionOf throws until the page belongs to a session, and waitFor tries again after each
      // throw.
      return vi.waitFor(() => support.sessionOf(`page ${page}`), 30_000);
    },
  };
}

it('opens one browser at a time for an operator who calls again and again', async () => {
  const { desk, send } = await supported();
  for (let call = 0; call < 30; call++) send({ t: 'connection-request', sessionId: `call ${call}` });
  // The number of the last page can't be known beforehand, since a call that is cancelled while it
  // waits in the queue opens none.
  const last = () => support.sessionOf(`page ${desk.pages.length - 1}`).id;
  await vi.waitFor(() => expect(last()).toBe('call 29'), 30_000);
  expect(desk.mostOpen).toBe(1);
});

it('lets no operator answer the question about the next one, which opens while his session begins', async () => {
  const { desk, call } = await supported();
  // Accepting begins with reading the clipboard. While this promise is open, Nora's session is the
  // active one but not accepted yet.
  const reading = Promise.withResolvers<string>();
  desk.readClipboard = () => reading.promise;
  const nora = await call('nora', 0);
  nora.answer(true);
  await vi.waitFor(() => expect(support.hasSession).toBe(true), 30_000);
  await call('tom', 1);
  reading.resolve('');
  await vi.waitFor(() => expect(nora.isAccepted).toBe(true), 30_000);
  // Enter could press a button in the question about Tom. The pause came before Nora's session was
  // accepted and must still hold after it.
  nora.receiveInput([{ t: 'key', code: 'Enter', down: true }]);
  // Dropped input leaves no sign to wait for, so the test gives it time to arrive wrongly.
  await wait(20);
  expect(desk.held.size).toBe(0);
});

it('ends a session that is switched off on a full disk', async () => {
  const { ask, call, hears } = await supported();
  (await call('nora', 0)).answer(true);
  await hears('register', 'connection-accept nora');
  vi.spyOn(fs, 'fsyncSync').mockImplementation(() => {
    throw Object.assign(new Error('full'), { code: 'ENOSPC' });
  });
  // Named imports from node:fs see the replaced function only after this call, and the original
  // again only after the second one below.
  syncBuiltinESMExports();
  onTestFinished(() => {
    vi.restoreAllMocks();
    syncBuiltinESMExports();
  });
  await expect(ask('save-remote-support', { enabled: false })).rejects.toThrow();
  // The setting could not be stored, yet session and line are gone, because stopping comes before
  // storing.
  expect([support.hasSession, support.isConnected]).toEqual([false, false]);
});

it('ends an accepted session that has no picture yet with the line to the relay', async () => {
  const { call, hears, leave } = await supported();
  (await call('nora', 0)).answer(true);
  await hears('register', 'connection-accept nora');
  // No offer has come, so the session isn't started and depends on the relay. A started one would
  // outlive the line.
  leave();
  await vi.waitFor(() => expect(support.hasSession).toBe(false), 30_000);
});
