/*
 * Checks the order within a key and the independence of keys by noting the tasks as they end.
 */
import { setTimeout as wait } from 'node:timers/promises';
import { expect, test } from 'vitest';
import { SerialQueue } from './queue.ts';

test('tasks of one key run in order, even after a failure, while other keys go ahead', async () => {
  const queue = new SerialQueue();
  const ended: string[] = [];
  const task = (name: string, ms: number) => () => wait(ms).then(() => ended.push(name));
  const failed = queue.run('a', () => Promise.reject(new Error('a1 failed')));
  void queue.run('a', task('a2', 50));
  await expect(failed).rejects.toThrow('a1 failed');
  void queue.run('a', task('a3', 0));
  void queue.run('b', () => ended.push('b1'));
  await queue.settled();
  // a3 takes no time but waits for the 50 ms of a2. b1 has nothing before it under its key, so it
  // ends first.
  expect(ended).toEqual(['b1', 'a2', 'a3']);
});
