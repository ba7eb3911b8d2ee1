/*
 * Checks that bulk changes are kept or taken back per request, not as a whole. The mocked back end
 * accepts the first request and loses the second.
 */
import { expect, test, vi } from 'vitest';
import { defaultTaskSettings } from '#shared/tasks/default-settings.ts';
import type { TaskRecord } from '#shared/tasks/task.ts';
import { MOST_TASKS_AT_ONCE } from '#shared/tasks/task-changes.ts';
import { makeRequest } from '../../data/operations.ts';
import { changeShownTasks } from './change-tasks.ts';
import { ownChanges } from './own-changes.ts';

vi.mock('../../data/operations.ts', () => ({ makeRequest: vi.fn() }));

test('when the second request fails, what the first one has changed stays', async () => {
  // One task more than a request may hold, all of one doctor, makes two requests, sent one after
  // the other.
  const tasks = Array.from(
    { length: MOST_TASKS_AT_ONCE + 1 },
    (_, index) => ({ uuid: `task-${index}`, doctorCode: '90000034', doneAt: '2026-12-01' }) as TaskRecord,
  );
  const around = { settings: defaultTaskSettings({ mark: 'm', enabled: true }), people: [], me: null };
  const lost = new Error('lost');
  vi.mocked(makeRequest).mockResolvedValueOnce({ failed: [], changeNo: 7 }).mockRejectedValueOnce(lost);

  const { done, failed } = await changeShownTasks(tasks, { kind: 'reopen' }, around);
  expect(done).toHaveLength(MOST_TASKS_AT_ONCE);
  expect(failed).toEqual([{ task: tasks.at(-1), error: lost }]);
  expect(ownChanges.state.changes).toHaveLength(MOST_TASKS_AT_ONCE);
  // The first answer carried change number 7, so forgetting up to it must leave nothing, not even
  // the lost task's change.
  ownChanges.forget('90000034', 7);
  expect(ownChanges.state.changes).toEqual([]);
});
