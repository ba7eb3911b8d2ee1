/*
 * Plays video calls through against a fake desktop and a local signalling server. Each test opens
 * a call with start, connects its window where signalling matters, and then looks at the call's
 * state, at the server or at the events sent to windows. The current call is held by video-call.ts
 * and not by the test, so it has to be closed after each one.
 */
import { expect, onTestFinished, test } from 'vitest';
import type { Desktop, DesktopWindow, WindowOptions } from '#desktop/desktop.ts';
import { startStandIn } from '#stand-ins/harness.ts';
import { CallServer } from '#stand-ins/video/call-server.ts';
import { testPractice } from '../app/testing.ts';
import { setDesktop } from '../core/processes/desktop.ts';
import {
  closeVideoCall,
  connectVideoCall,
  getVideoCallStart,
  getVideoCallState,
  openVideoCallWindow,
  sendVideoSignals,
} from './video-call.ts';

/** Windows without a browser ("call 1", "call 2"), and a signalling server that knows the doctor's token. */
async function testCalls() {
  const { doctor } = testPractice();
  const heard: [window: string, event: string, payload: unknown][] = [];
  let opened = 0;
  async function open({ opening }: WindowOptions) {
    const closed: (() => void)[] = [];
    const window = {
      key: `call ${++opened}`,
      onClosed: (listener: () => void) => void closed.push(listener),
      onResize: () => {},
      close: async () => {
        // splice(0) empties the list before the listeners run, so closing again, even from within
        // a listener, tells nobody twice.
        for (const listener of closed.splice(0)) listener();
      },
    };
    // Hands over the window before open resolves, so the code under test can already register its
    // listeners.
    opening?.(window as unknown as DesktopWindow);
  }
  const send = (...event: (typeof heard)[0]) => void heard.push(event);
  setDesktop({ hasDisplay: true, windows: { open }, send } as unknown as Desktop);
  const server = new CallServer();
  const standIn = await startStandIn(server.handler);
  onTestFinished(async () => {
    // The call goes before the server; otherwise its client would take the loss for a broken
    // connection and try to reconnect.
    await closeVideoCall();
    await standIn.close();
  });
  return {
    server,
    heard,
    start(appointmentId: number) {
      const signalToken = `token of ${appointmentId}`;
      // The server has to know the token before the window connects with it.
      server.admit(appointmentId, { id: 'doctor', role: 'doctor', name: 'Dr Weber' }, signalToken);
      return openVideoCallWindow(
        {
          ...{ selfId: 'doctor', iceServers: [], startAt: null, patientName: null, signalToken },
          signalUrls: [standIn.address.replace('http', 'ws')],
        },
        { appointmentId, patientId: 7, patientName: 'Muller Élise' },
        { window: 'main', doctor },
      );
    },
  };
}

test('only the window of the call learns how it starts, and never the token', async () => {
  const { start, server } = await testCalls();
  await start(1);
  // The name comes from the appointment, as the access carries null for it.
  expect(getVideoCallState()).toEqual({ open: true, patientName: 'Muller Élise' });
  expect(getVideoCallStart('main')).toBe(null);
  expect(getVideoCallStart('call 1')).toMatchObject({ selfId: 'doctor', appointmentId: 1, patientId: 7 });
  expect(JSON.stringify(getVideoCallStart('call 1'))).not.toContain('token');
  // Must have no effect, as the main window isn't the call's. Only the next line brings the doctor
  // onto the server.
  connectVideoCall('main');
  connectVideoCall('call 1');
  await expect.poll(() => server.isPresent(1, 'doctor')).toBe(true);
});

test('a call ends with its own appointment or the next call, not with another appointment', async () => {
  const { start } = await testCalls();
  await start(1);
  await closeVideoCall(2);
  expect(getVideoCallStart('call 1')).not.toBe(null);
  // Both openings overlap, yet just one call may remain. The later one wins: windows 1 and 2 no
  // longer get a start, and window 3 holds appointment 3.
  await Promise.all([start(2), start(3)]);
  expect([1, 2, 3].map((call) => getVideoCallStart(`call ${call}`)?.appointmentId)).toEqual([
    undefined,
    undefined,
    3,
  ]);
  await closeVideoCall(3);
  expect(getVideoCallState().open).toBe(false);
});

test('the signalling server may go away and come back; a connection from elsewhere ends the call', async () => {
  const { start, server, heard } = await testCalls();
  await start(1);
  connectVideoCall('call 1');
  // The peers are empty because the doctor is alone in the call.
  const roster = ['call 1', 'video-signal', { t: 'peers', peers: [] }];
  await expect.poll(() => heard).toEqual([roster]);
  server.isAway = true;
  await expect.poll(() => heard).toEqual([roster, ['call 1', 'video-reconnecting', null]]);
  // Nobody hears it, and nobody is told later.
  sendVideoSignals('call 1', [{ t: 'bye' }]);
  // The client retries by itself after a pause that grows with its failures, up to ten seconds,
  // hence the polling.
  server.isAway = false;
  await expect.poll(() => heard.length).toBe(3);
  // The third event is a fresh roster from the new connection.
  expect(heard[2]).toEqual(roster);

  // SignalingClient treats 4001 as being replaced: it closes its line instead of dialling again,
  // and the call ends.
  server.closeAll(4001);
  await expect.poll(() => getVideoCallState().open).toBe(false);
});
