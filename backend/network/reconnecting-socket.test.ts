/*
 * Drives `openReconnectingSocket` with a fake socket whose `isAwake` flag decides whether pings
 * are answered. Fake intervals move the ping clock by hand, while the pauses between dials run in
 * real time, so the tests poll for what follows a loss.
 */
import { EventEmitter } from 'node:events';
import { expect, test, vi } from 'vitest';
import type { WebSocket } from 'ws';
import { openReconnectingSocket } from './reconnecting-socket.ts';

/** A fake peer that answers pings while it is awake. */
class Line extends EventEmitter {
  isAwake = true;
  ping = () => this.isAwake && this.emit('pong');
  send = (text: string) => this.isAwake && this.emit('message', `answer to ${text}`);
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
      // Opens only after `connect` has attached its listeners; an earlier event would go unheard.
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
  // The ping at 10 seconds stays unanswered, so the tick at 20 seconds terminates the line.
  vi.advanceTimersByTime(20_000);
  await expect.poll(() => told.length).toBeGreaterThan(2);
  line = new Line();
  await expect.poll(() => told).toContain('opened');
  // Opening reset the count to 0 and the pause after the loss raised it, so the next dial gets 1.
  expect(told.slice(0, 3)).toEqual(['lost', 'dial 1', 'dial 2']);
  kept.close();
});

test('a server of another kind gets its own pings, patience and pauses', async () => {
  vi.useFakeTimers({ toFake: ['setInterval', 'clearInterval'] });
  const line = new Line();
  const pauses: number[] = [];
  const heard: string[] = [];
  const kept = openReconnectingSocket({
    dial: async (failures) => {
      if (failures) throw new Error('nobody there');
      setImmediate(() => line.emit('open'));
      return line as unknown as WebSocket;
    },
    opened: () => heard.push('opened'),
    received: (text) => heard.push(text),
    lost: () => heard.push('lost'),
    // `push` returns the new length, so these pauses last 1, 2, 3 milliseconds and the retries
    // come fast.
    pause: (failures) => pauses.push(failures),
    pingText: 'ping',
    mostUnanswered: 2,
  });
  await expect.poll(() => heard).toEqual(['opened']);
  vi.advanceTimersByTime(10_000);
  line.isAwake = false;
  // Two pings go unanswered, which `mostUnanswered` still allows; the next tick ends the
  // connection.
  vi.advanceTimersByTime(20_000);
  expect(heard).toEqual(['opened', 'answer to ping']);
  vi.advanceTimersByTime(10_000);
  await expect.poll(() => pauses.slice(0, 3)).toEqual([0, 1, 2]);
  expect(heard.at(-1)).toBe('lost');
  kept.close();
});
