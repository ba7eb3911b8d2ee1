/*
 * Tests which WebSocket connections hear of a change, how other computers keep this one awake, and
 * which incoming frames a workstation announces. The sockets connect to a test server whose
 * doctors each have their own port and token. The first two tests share that server, and the last
 * calls announceHubFrame directly.
 */
import { once } from 'node:events';
import { setImmediate } from 'node:timers/promises';
import { afterAll, beforeAll, expect, onTestFinished, test, vi } from 'vitest';
import { WebSocket } from 'ws';
import type { Desktop } from '#desktop/desktop.ts';
import { announce, type Change, onChange } from '../core/events.ts';
import { setDesktop } from '../core/processes/desktop.ts';
import { announceHubFrame } from '../network/hub-frames.ts';
import { countOtherComputers } from './other-computers.ts';
import { type ServedDoctor, startTestServer } from './testing.ts';

let practice: Awaited<ReturnType<typeof startTestServer>>;
beforeAll(async () => {
  practice = await startTestServer();
});
afterAll(() => practice.stop());

const dial = ({ port }: ServedDoctor, authorization?: string) =>
  new WebSocket(`ws://127.0.0.1:${port}/ws`, { headers: authorization ? { authorization } : {} });

/** A connected workstation, with all the frames it has received. */
async function join(doctor: ServedDoctor) {
  const socket = dial(doctor, doctor.token);
  const told: string[] = [];
  // Listens before the socket is open, so that no early frame is missed.
  socket.on('message', (frame) => told.push(String(frame)));
  await once(socket, 'open');
  return { socket, told };
}

test('changes of a doctor go to those who know his token, and to nobody else', async () => {
  const [weber, klein] = practice.doctors;
  // No token, a wrong one and the valid token of another doctor are all refused at this doctor's
  // port.
  for (const token of [undefined, 'guess', klein.token]) {
    const [error] = (await once(dial(weber, token), 'error').catch((thrown) => [thrown])) as [Error];
    expect(error.message).toContain('401');
  }
  const [one, other, stranger] = [await join(weber), await join(weber), await join(klein)];
  announce('patients', weber.doctor);
  announce('installation', null);
  announce('codes', null);
  // A frame from one workstation reaches the doctor's others unchanged, but not its sender.
  one.socket.send('as it is');
  await once(other.socket, 'message');
  await expect.poll(() => other.told).toEqual(['{"event":"patients"}', '{"event":"codes"}', 'as it is']);
  expect(one.told).toEqual(['{"event":"patients"}', '{"event":"codes"}']);
  expect(stranger.told).toEqual(['{"event":"codes"}']);
});

test('another computer keeps this one awake, and is counted once for all doctors', async () => {
  const keepAwake = vi.fn(async () => {});
  setDesktop({ system: { keepAwake } } as unknown as Desktop);
  const own = await join(practice.doctors[0]);
  // The connection from this computer itself isn't counted.
  expect([countOtherComputers(), keepAwake.mock.calls]).toEqual([0, []]);

  // Another loopback address as the local one makes the connection look like one from another
  // computer.
  const dialFrom = async ({ port, token: authorization }: ServedDoctor, localAddress: string) => {
    const socket = new WebSocket(`ws://127.0.0.1:${port}/ws`, { localAddress, headers: { authorization } });
    await once(socket, 'open');
    return socket;
  };
  const [weber, klein] = practice.doctors;
  const others = [
    await dialFrom(weber, '127.0.0.2'),
    await dialFrom(klein, '127.0.0.2'),
    await dialFrom(weber, '127.0.0.3'),
  ];
  // Three connections from two addresses are two computers, and keepAwake is called only once.
  expect([countOtherComputers(), keepAwake.mock.calls]).toEqual([2, [[true]]]);

  // Only these two are faked, before the sockets end. The loop below needs the real setImmediate
  // to let the closings arrive.
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] });
  onTestFinished(() => void vi.useRealTimers());
  for (const socket of [...others, own.socket]) socket.terminate();
  while (countOtherComputers()) await setImmediate();
  vi.advanceTimersByTime(60_000);
  // A minute after the last one left, the computer is still kept awake. After six minutes in all
  // it is released.
  expect(keepAwake.mock.calls).toEqual([[true]]);
  vi.advanceTimersByTime(300_000);
  expect(keepAwake.mock.calls).toEqual([[true], [false]]);
});

test('a workstation announces only the kinds of change that it knows', () => {
  const { doctor } = practice.doctors[0];
  const heard: Change[] = [];
  const unsubscribe = onChange((change) => heard.push(change));
  // Text that isn't JSON, null, a name that every object inherits and a kind that isn't taken from
  // outside are all passed over.
  const frames = ['a.a.a', 'null', '{"event":"constructor"}', '{"event":"installation"}'];
  for (const frame of [...frames, '{"event":"settings","payload":{"key":"a"}}'])
    announceHubFrame(frame, doctor);
  unsubscribe();
  expect(heard).toEqual([{ kind: 'settings', doctor, scope: { key: 'a' } }]);
});
