import { EventEmitter } from 'node:events';
import { expect, test, vi } from 'vitest';
import type { WebSocket } from 'ws';
import { openReconnectingSocket } from './reconnecting-socket.ts';

/** A fake peer that answers pings while it is awake. */
class Line extends EventEmitter {
  isAwake = true;
  ping = () => this.isAwake && this.emit('pong');
  terminate = () => this.emit('close');
}

test('a silent server is given up, and dialled until it is back', async () => {
  vi.useFakeTimers({ toFake: ['setInterval', 'clearInterval'] });
  const told: string[] = [];
  const first = new Line();
  let line: Line | null = first;
  const kept = openReconnectingSocket({
    dial: async (failures) => {
      told.push(`dial ${failures}`);
      if (!line) throw new Error('nobody there');
      setImmediate(() => line?.emit('open'));
      return line as unknown as WebSocket;
    },
    opened: () => told.push('opened'),
    received: (text) => told.push(text),
    lost: () => told.push('lost'),
  });
  await expect.poll(() => told).toContain('opened');
  vi.advanceTimersByTime(60_000);
  first.emit('message', Buffer.from('news'));
  expect(told.splice(0)).toEqual(['dial 0', 'opened', 'news']);

  first.isAwake = false;
  line = null;
  vi.advanceTimersByTime(20_000);
  await expect.poll(() => told.length).toBeGreaterThan(2);
  line = new Line();
  await expect.poll(() => told).toContain('opened');
  expect(told.slice(0, 3)).toEqual(['lost', 'dial 1', 'dial 2']);
  kept.close();
});
