/*
 * Runs `settle` with a real outbox on a test database. First attempts and tasks write into one
 * list, `done`, whose order shows what ran and when, while the number of rows left in the outbox
 * shows when the work is finished.
 */
import { expect, onTestFinished, test, vi } from 'vitest';
import { z } from 'zod';
import { DoctorCode } from '../core/data/doctor-code.ts';
import { installFeatures } from '../core/feature.ts';
import { Refusal } from '../core/refusal.ts';
import { enqueue, retryOutbox, stopOutboxes } from './outbox.ts';
import { settle, settlingTask } from './settle.ts';
import { testDatabase } from './testing.ts';

function setUp() {
  vi.spyOn(console, 'error').mockImplementation(() => {});
  const done: string[] = [];
  // Read anew at each run, so a test can hold a removal back with `end` or make it fail with
  // `isDown`.
  const removal = { isDown: false, end: Promise.resolve() };
  const link = settlingTask({
    kind: 'link',
    entry: z.object({ to: z.string() }),
    run: async ({ to }) => void done.push(`task ${to}`),
  });
  const remove = {
    kind: 'remove',
    entry: z.string(),
    async run(from: string) {
      await removal.end;
      if (removal.isDown) throw new Refusal('service_outcome_unknown');
      done.push(`remove ${from}`);
    },
  };
  installFeatures([{ outbox: [link, remove] }]);
  onTestFinished(stopOutboxes);
  const owner = { doctor: DoctorCode.from('1'), db: testDatabase() };
  const linkTo = (to: string, answer: () => unknown = () => {}) =>
    settle(owner, link, 'account', { to }, async () => {
      // Noted before the answer, so an attempt that fails is in the list too.
      done.push(`link ${to}`);
      await answer();
    });
  const isLeft = () => owner.db.value<number>`SELECT count(*) FROM outbox`;
  return { owner, done, removal, remove, linkTo, isLeft };
}

test('the task runs only if the first attempt may have arrived without an answer', async () => {
  const { done, linkTo, isLeft } = setUp();
  const fail = (code: 'service_not_sent' | 'service_outcome_unknown') => () => {
    throw new Refusal(code);
  };
  await linkTo('a');
  await expect(linkTo('b', fail('service_not_sent'))).rejects.toThrow('service_not_sent');
  await expect(linkTo('c', fail('service_outcome_unknown'))).rejects.toThrow('service_outcome_unknown');
  // Entries leave the outbox after the call has ended, hence the polling. Those of "a" and "b" go
  // without running their task.
  await expect.poll(isLeft).toBe(0);
  expect(done).toEqual(['link a', 'link b', 'link c', 'task c']);
});

test('no attempt overtakes an earlier entry of its key', async () => {
  const { owner, done, removal, remove, linkTo, isLeft } = setUp();
  const { promise, resolve } = Promise.withResolvers<void>();
  removal.end = promise;
  enqueue(owner, remove, 'account', 'a');
  // Both start while "remove a" is still held back, so neither may link before it.
  const links = [linkTo('b'), linkTo('c')];
  resolve();
  await Promise.all(links);
  expect(done).toEqual(['remove a', 'link b', 'link c']);

  removal.isDown = true;
  enqueue(owner, remove, 'account', 'c');
  // The removal's outcome is unknown, but "d" itself was never sent, so its caller gets
  // 'service_not_sent' and "link d" appears only once below.
  await expect(linkTo('d')).rejects.toThrow('service_not_sent');
  removal.isDown = false;
  await linkTo('d');
  retryOutbox(owner);
  await expect.poll(isLeft).toBe(0);
  expect(done.slice(3)).toEqual(['remove c', 'link d']);
});
