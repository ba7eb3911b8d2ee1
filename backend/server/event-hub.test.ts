import { once } from 'node:events';
import { afterAll, beforeAll, expect, test } from 'vitest';
import { WebSocket } from 'ws';
import { announce, type Change, onChange } from '../core/events.ts';
import { announceHubFrame } from '../network/hub-frames.ts';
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
  socket.on('message', (frame) => told.push(String(frame)));
  await once(socket, 'open');
  return { socket, told };
}

test('changes of a doctor go to those who know his token, and to nobody else', async () => {
  const [weber, klein] = practice.doctors;
  for (const token of [undefined, 'guess', klein.token]) {
    const [error] = (await once(dial(weber, token), 'error').catch((thrown) => [thrown])) as [Error];
    expect(error.message).toContain('401');
  }
  const [one, other, stranger] = [await join(weber), await join(weber), await join(klein)];
  announce('patients', weber.doctor);
  announce('installation', null);
  announce('codes', null);
  one.socket.send('as it is');
  await once(other.socket, 'message');
  await expect.poll(() => other.told).toEqual(['{"event":"patients"}', '{"event":"codes"}', 'as it is']);
  expect(one.told).toEqual(['{"event":"patients"}', '{"event":"codes"}']);
  expect(stranger.told).toEqual(['{"event":"codes"}']);
});

test('a workstation announces only the kinds of change that it knows', () => {
  const { doctor } = practice.doctors[0];
  const heard: Change[] = [];
  const unsubscribe = onChange((change) => heard.push(change));
  const frames = ['a.a.a', 'null', '{"event":"constructor"}', '{"event":"installation"}'];
  for (const frame of [...frames, '{"event":"settings","payload":{"key":"a"}}'])
    announceHubFrame(frame, doctor);
  unsubscribe();
  expect(heard).toEqual([{ kind: 'settings', doctor, scope: { key: 'a' } }]);
});
