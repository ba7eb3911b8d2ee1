import { expect, test } from 'vitest';
import { addDoctor, type TestDoctor, testPractice } from '../../app/testing.ts';

const open = async ({ ask }: TestDoctor) => (await ask('list-open-tasks')).tasks;

test('what leaves the board leaves the tasks and the routing of all doctors', async () => {
  const [one, other] = [testPractice(), addDoctor()];
  const { settings } = await one.ask('get-task-settings');
  const [first, second] = settings.boards;
  const label = settings.labels[1]!.uuid;
  for (const { ask } of [one, other]) {
    const place = { boardUuid: second!.uuid, columnUuid: second!.columns[1]!.uuid };
    await ask('create-task', { source: 'manual', title: 'Imprimante', labels: [label], ...place });
  }
  await other.ask('set-results-routing', { boardUuid: second!.uuid, labelAdd: label });
  const { usage } = await one.ask('count-task-usage');
  expect([usage.boards[second!.uuid], usage.columns[second!.columns[1]!.uuid], usage.labels[label]]).toEqual([
    2, 2, 2,
  ]);

  await one.ask('change-task-settings', { op: { kind: 'board-delete', boardUuid: second!.uuid } });
  await one.ask('change-task-settings', { op: { kind: 'label-delete', labelUuid: label } });
  const place = { boardUuid: first!.uuid, columnUuid: first!.columns[0]!.uuid };
  for (const doctor of [one, other]) expect(await open(doctor)).toMatchObject([{ ...place, labels: [] }]);
  expect((await other.ask('get-results-routing')).routing).toMatchObject({
    boardUuid: first!.uuid,
    labels: [],
  });
  await expect(
    one.ask('change-task-settings', { op: { kind: 'board-delete', boardUuid: first!.uuid } }),
  ).rejects.toMatchObject({ code: 'task_settings_changed' });
});

test('each change needs its own right', async () => {
  const doctor = testPractice();
  const secretary = await doctor.userWithout('tasks.boards', 'tasks.new_results');
  expect((await secretary('get-task-settings')).settings).toMatchObject({
    canEditBoards: false,
    canEditInstructions: true,
  });
  await expect(
    secretary('change-task-settings', { op: { kind: 'board-add', name: 'Labo' } }),
  ).rejects.toMatchObject({ code: 'permission_denied' });
  await expect(secretary('set-results-routing', { boardUuid: null })).rejects.toMatchObject({
    code: 'permission_denied',
  });
});
