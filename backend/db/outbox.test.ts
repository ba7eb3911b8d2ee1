/*
 * Runs outbox entries through success, failure, holds and a missing database, and checks what ran
 * and which rows are left. A test stores entries with `enqueue`, or with plain SQL where no
 * attempt may follow at once, and then calls `retryOutbox` instead of waiting for the back-off.
 * Synchronous tasks have finished when these calls return, so their results are compared directly;
 * asynchronous ones are polled for.
 */
import { renameSync } from 'node:fs';
import { join } from 'node:path';
import { setTimeout as wait } from 'node:timers/promises';
import { expect, onTestFinished, test, vi } from 'vitest';
import { z } from 'zod';
import { testPractice } from '../app/testing.ts';
import { DoctorCode } from '../core/data/doctor-code.ts';
import { getDbPath } from '../core/data/installation.ts';
import { installFeatures } from '../core/feature.ts';
import { closeDatabase } from './doctor-databases.ts';
import { holdWrites } from './hold-writes.ts';
import { enqueue, listStuckEntries, resumeOutboxes, retryOutbox, stopOutboxes } from './outbox.ts';
import { testDatabase } from './testing.ts';

/**
 * Installs a task of the kind `test` and returns the same object for `enqueue`. A failed entry
 * leaves a retry timer behind, which `stopOutboxes` clears so that it can't fire during a later
 * test.
 */
function setUp(run: (step: number) => unknown) {
  const task = { kind: 'test', entry: z.number(), run };
  installFeatures([{ outbox: [task] }]);
  onTestFinished(stopOutboxes);
  const owner = { doctor: DoctorCode.from('1'), db: testDatabase() };
  return { task, owner, count: () => owner.db.value`SELECT count(*) FROM outbox` };
}

test('an entry runs after the commit, and never after a rollback', () => {
  const run = vi.fn((step: number) => step * 2);
  const { task, owner, count } = setUp(run);
  const rolledBack = () => {
    enqueue(owner, task, 'a', 1);
    throw new Error('no');
  };
  expect(() => owner.db.transaction(rolledBack)).toThrow('no');
  const first = owner.db.transaction(() => {
    const attempt = enqueue(owner, task, 'a', 2);
    expect(run).not.toHaveBeenCalled();
    return attempt;
  });
  // `enqueue` returned this object before the task ran, and the drain after the commit filled it
  // in: 2 * 2 is 4. The single call shows that the entry rolled back never ran.
  expect([first, run.mock.calls.length, count()]).toEqual([{ done: true, result: 4 }, 1, 0]);
});

test('a failing entry holds back its key only, shows as stuck, and goes through in order', () => {
  const done: number[] = [];
  let isDown = true;
  const { task, owner } = setUp((step) => {
    if (step === 1 && isDown) throw new Error('down');
    done.push(step);
  });
  enqueue(owner, task, 'a', 1);
  // This drain takes the older entry 1 first, and its failure is reported to the caller of entry
  // 2, which isn't tried at all.
  expect(enqueue(owner, task, 'a', 2)).toEqual({ done: false, error: 'down' });
  enqueue(owner, task, 'b', 3);
  // The third failure of entry 1, after one at each `enqueue` for its key, reaches `STUCK_AFTER`.
  // Entry 2 has no attempts yet, so it isn't listed.
  retryOutbox(owner);
  expect([done, listStuckEntries(owner.db)]).toMatchObject([[3], [{ kind: 'test', error: 'down' }]]);
  isDown = false;
  retryOutbox(owner);
  expect([done, listStuckEntries(owner.db)]).toEqual([[3, 1, 2], []]);
});

test('an entry that keeps failing for itself alone lets the others of its key go on', () => {
  const done: number[] = [];
  let isDown = true;
  const { task, owner } = setUp((step) => {
    if (step < 3 && isDown) throw new Error(step === 1 ? 'his own' : 'down');
    done.push(step);
  });
  Object.assign(task, {
    // Asked from the third failure on. Entry 1 then moves to the key `alone 1`, which frees `a`
    // for the first 3. For `down` it returns null, so entry 2 stays in `a` and holds back the
    // second 3.
    ownKey: (step: number, error: Error) => (error.message === 'his own' ? `alone ${step}` : null),
  });
  for (const step of [1, 3, 2, 3]) enqueue(owner, task, 'a', step);
  for (let attempt = 0; attempt < 3; attempt++) retryOutbox(owner);
  expect([done, listStuckEntries(owner.db)]).toMatchObject([[3], [{ error: 'his own' }, { error: 'down' }]]);
  isDown = false;
  retryOutbox(owner);
  expect(done.toSorted()).toEqual([1, 2, 3, 3]);
});

test('an entry stays until its asynchronous task has succeeded', async () => {
  const settle: ((ok: boolean) => void)[] = [];
  const { task, owner, count } = setUp(
    () => new Promise((resolve, reject) => settle.push((ok) => (ok ? resolve(0) : reject(new Error('cut'))))),
  );
  enqueue(owner, task, 'a', 1);
  // The queue is marked as running until the promise settles, so this retry must not start the
  // task a second time.
  retryOutbox(owner);
  expect([settle.length, count()]).toEqual([1, 1]);
  settle[0]!(false);
  await expect.poll(() => owner.db.value`SELECT last_error FROM outbox`).toBe('cut');
  retryOutbox(owner);
  settle[1]!(true);
  await expect.poll(count).toBe(0);
});

test('a long queue leaves an import its turn, and goes on after it', async () => {
  const practice = testPractice();
  const done: number[] = [];
  const run = (step: number) => wait(10).then(() => done.push(step));
  // The first entry starts at once, and the other two wait behind it. This test doesn't install
  // the task: the drain carries it along from entry to entry, also past the hold.
  for (const step of [1, 2, 3]) enqueue(practice, { kind: 'test', entry: z.number(), run }, 'a', step);
  await holdWrites([practice.doctor], async () => expect(done).toEqual([1]));
  await expect.poll(() => done).toEqual([1, 2, 3]);
});

test('an entry of an unknown kind is not lost', () => {
  const { owner, count } = setUp(() => {});
  // `enqueue` would bring its own task along and run it, so only a row written directly gets as
  // far as the search for a feature.
  owner.db.run`INSERT INTO outbox (kind, key, entry) VALUES ('newer', 'a', '1')`;
  retryOutbox(owner);
  expect(count()).toBe(1);
});

test('the entries of a database that is missing at the start run once it is back', () => {
  const { doctor, db } = testPractice();
  const run = vi.fn();
  setUp(run);
  db.run`INSERT INTO outbox (kind, key, entry) VALUES ('test', 'a', '1')`;
  closeDatabase(doctor);
  const file = join(getDbPath(doctor), 'db.db');
  renameSync(file, `${file}.away`);
  const log = vi.spyOn(console, 'error');
  // Must come before `resumeOutboxes`, which sets the timer for the next look at the missing
  // database. That timer takes 300,000 ms in real time.
  vi.useFakeTimers();
  onTestFinished(() => void vi.useRealTimers());
  resumeOutboxes();
  renameSync(`${file}.away`, file);
  vi.runOnlyPendingTimers();
  expect([run.mock.calls.length, log.mock.calls]).toEqual([1, []]);
});

test('an entry that an earlier version stored is read as the task needs it now', () => {
  const run = vi.fn();
  const entry = z.object({ id: z.number(), isUrgent: z.boolean().default(false) });
  installFeatures([{ outbox: [{ kind: 'test', entry, run }] }]);
  onTestFinished(stopOutboxes);
  const owner = { doctor: DoctorCode.from('1'), db: testDatabase() };
  owner.db.script(
    `INSERT INTO outbox (kind, key, entry) VALUES ('test', 'a', '{"id":7}'), ('test', 'b', '{}')`,
  );
  retryOutbox(owner);
  // The first entry gets the default for the field that it lacks. The second has no `id`, so
  // parsing fails before the task is called, and its row stays.
  expect(run.mock.calls.map(([read]) => read)).toEqual([{ id: 7, isUrgent: false }]);
  expect(owner.db.value`SELECT count(*) FROM outbox`).toBe(1);
});
