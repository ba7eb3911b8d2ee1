/*
 * Runs two local UDP servers, one with answers too short to accept, to check that `getNetworkTime`
 * moves on to the next server and then reuses the measured offset.
 */
import { createSocket } from 'node:dgram';
import { once } from 'node:events';
import { expect, onTestFinished, test, vi } from 'vitest';
import { getNetworkTime } from './network-time.ts';

test('the offset of a server that answers well is cached', async () => {
  let queries = 0;
  const serve = async (size: number) => {
    const socket = createSocket('udp4').on('message', (_, { port, address }) => {
      const answer = Buffer.alloc(size);
      answer.writeUInt32BE(Date.parse('2030-06-01T12:00:00Z') / 1000 + 2_208_988_800, 40);
      // The first server is picked at random, so the short one may never be asked; only full
      // answers are counted.
      if (size === 48) queries++;
      socket.send(answer, port, address);
    });
    await once(socket.bind(0, '127.0.0.1'), 'listening');
    onTestFinished(() => void socket.close());
    return `127.0.0.1:${socket.address().port}`;
  };
  vi.stubEnv('VUZO_NTP_SERVERS', `${await serve(47)}, ${await serve(48)}`);
  const times = [await getNetworkTime(), await getNetworkTime()];
  expect(times.map(({ timestamp }) => timestamp.slice(0, 16))).toEqual(Array(2).fill('2030-06-01T12:00'));
  expect(queries).toBe(1);
});
