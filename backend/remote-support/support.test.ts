import { expect, it, onTestFinished, vi } from 'vitest';
import type { WebSocket } from 'ws';
import type { Desktop, SharingOptions } from '#desktop/desktop.ts';
import { testStandIn } from '#stand-ins/testing.ts';
import { testPractice } from '../app/testing.ts';
import { setDesktop } from '../core/desktop.ts';
import { setDoctorName } from '../core/installation.ts';
import { getRemoteDesktopConfig } from './settings.ts';
import { support } from './support.ts';

/** A computer with a screen, where nothing but the pages of support sessions can open. */
function computer() {
  const pages: { key: string; close(): Promise<void> }[] = [];
  const held = new Set<string>();
  const toolkit = {
    hasDisplay: true,
    send: () => {},
    secure: { encrypt: (text: string) => `sealed ${text}`, decrypt: (text: string) => text.slice(7) },
    sharing: {
      async open({ opening }: SharingOptions) {
        const closed: (() => void)[] = [];
        const page = {
          key: `page ${pages.length}`,
          onClosed: (listener: () => void) => void closed.push(listener),
          async close() {
            for (const listener of closed.splice(0)) listener();
          },
        };
        pages.push(page);
        opening?.(page);
        return page;
      },
    },
    input: {
      permissions: async () => null,
      pointer: async () => ({ x: 0, y: 0 }),
      readClipboard: async () => '',
      key: async (code: string, down: boolean) => (down ? held.add(code) : held.delete(code)),
    },
  };
  setDesktop(toolkit as unknown as Desktop);
  return { pages, held };
}

async function relay() {
  const heard: Record<string, unknown>[] = [];
  let line: WebSocket | undefined;
  const accept = (socket: WebSocket) => {
    line = socket;
    socket.on('message', (text) => heard.push(JSON.parse(String(text))));
  };
  const { address } = await testStandIn('VUZO_SUPPORT_RELAY', () => ({ accept }));
  vi.stubEnv('VUZO_SUPPORT_RELAY', address.replace('http', 'ws'));
  onTestFinished(() => support.stop());
  const types = () => heard.map(({ t, sessionId }) => [t, sessionId].filter(Boolean).join(' '));
  return {
    heard,
    send: (message: object) => line!.send(JSON.stringify(message)),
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
  expect(heard[0]).toMatchObject({ role: 'guest', token: expect.stringMatching(/^[\da-f]{64}$/) });
  expect(JSON.stringify(await ask('get-remote-support'))).not.toContain(heard[0]!.token);

  send({ t: 'connection-request', sessionId: 'a' });
  await vi.waitFor(() => expect(pages).toHaveLength(1), 30_000);
  send({ t: 'connection-request', sessionId: 'b', operatorLabel: 'Nora' });
  await vi.waitFor(() => expect(pages).toHaveLength(2), 30_000);
  expect(() => support.sessionOf('page 0')).toThrow('support_session_over');
  support.sessionOf('page 1').answer(true);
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
  expect(held.size).toBe(0);
  expect(() => support.sessionOf('page 1')).toThrow('support_session_over');
});
