/*
 * Checks that `finish` sends a waiting removal at once and withdraws its notice, while one that
 * was undone is not sent.
 */
import { expect, test, vi } from 'vitest';
import { makeRequest } from '../../data/operations.ts';
import { removals } from './removals.ts';

vi.mock('../../data/operations.ts', () => ({ makeRequest: vi.fn(async () => ({})) }));

test('a removed file is gone before its task moves, and can no longer be taken back then', async () => {
  vi.useFakeTimers();
  const hideNotice = vi.fn();
  const task = { uuid: 'task', doctorCode: '90000034' };
  removals.add(task, { id: 1 }, hideNotice);
  removals.add(task, { id: 2 }, vi.fn());
  removals.undo(task.doctorCode, 2);
  expect(hideNotice).not.toHaveBeenCalled();

  await removals.finish('task');
  expect(hideNotice).toHaveBeenCalledOnce();
  // Lets any timer left over fire, so that a second request for file 1 or a late one for file 2
  // would show.
  await vi.runAllTimersAsync();
  expect(vi.mocked(makeRequest).mock.calls).toEqual([
    ['remove-task-attachment', { uuid: 'task', attachmentId: 1 }, '90000034'],
  ]);
});
