/*
 * Checks that practice-wide settings reach every doctor's tasks and routing, that changes are
 * refused without the matching right, and that a doctor's results find their way to his own
 * sign-in. Everything runs through the operations as a client would call them, on a fresh practice
 * for each test. The steps within a test build on each other, so their order matters.
 */
import { randomUUID } from 'node:crypto';
import { expect, test } from 'vitest';
import { addDoctor, askAs, type TestDoctor, testPractice } from '../../app/testing.ts';
import { DoctorCode } from '../../core/data/doctor-code.ts';
import { createDoctor } from '../../doctors/doctors.ts';
import {
  createPracticeUser,
  removePracticeUser,
  savePracticeUser,
} from '../../users/practice-users-changes.ts';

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
  // Only the second doctor's routing names the board and label, while the first doctor makes the
  // changes below. The cleanup must therefore reach a database other than the caller's.
  await other.ask('set-results-routing', { boardUuid: second!.uuid, labelAdd: label });
  const { usage } = await one.ask('count-task-usage');
  // Each doctor has one such task, and the usage adds up both: 1 + 1 = 2.
  expect([usage.boards[second!.uuid], usage.columns[second!.columns[1]!.uuid], usage.labels[label]]).toEqual([
    2, 2, 2,
  ]);

  await one.ask('change-task-settings', { op: { kind: 'board-delete', boardUuid: second!.uuid } });
  await one.ask('change-task-settings', { op: { kind: 'label-delete', labelUuid: label } });
  // Tasks from the deleted board land in the first column of the first board.
  const place = { boardUuid: first!.uuid, columnUuid: first!.columns[0]!.uuid };
  for (const doctor of [one, other]) expect(await open(doctor)).toMatchObject([{ ...place, labels: [] }]);
  expect((await other.ask('get-results-routing')).routing).toMatchObject({
    boardUuid: first!.uuid,
    labels: [],
  });
  // The refusal keeps a board in place, which followSettings needs when it falls back on
  // boards[0].
  await expect(
    one.ask('change-task-settings', { op: { kind: 'board-delete', boardUuid: first!.uuid } }),
  ).rejects.toMatchObject({ code: 'task_settings_changed' });
});

test('each change needs its own right', async () => {
  const doctor = testPractice();
  // The right to instructions isn't taken away, so canEditInstructions stays true below.
  const secretary = await doctor.userWithout('tasks.boards', 'tasks.new_results');
  expect((await secretary('get-task-settings')).settings).toMatchObject({
    canEditBoards: false,
    canEditInstructions: true,
  });
  await expect(
    secretary('change-task-settings', { op: { kind: 'board-add', name: 'Labo' } }),
  ).rejects.toMatchObject({ code: 'permission_denied' });
  // A null board is valid input, so the missing right is the one reason left to refuse.
  await expect(secretary('set-results-routing', { boardUuid: null })).rejects.toMatchObject({
    code: 'permission_denied',
  });
});

test('a doctor gets his own results once he has a sign-in, unless somebody was chosen', async () => {
  testPractice();
  const anna = { address: null, passwordsAt: () => ['anna'] };
  const add = (name: string, doctors: string[]) =>
    createPracticeUser(anna, { name, password: randomUUID(), deniedPermissions: [], doctors });
  await createPracticeUser(anna, { name: 'Anna', password: 'anna', deniedPermissions: [], doctors: [] });

  // Names match as sorted words without titles, in any spelling: "Dr Mueller Sophie" equals Sophie
  // Müller, and a hyphen or comma merely separates words. For Paul Muller, one candidate lacks the
  // first name, one has another, and one has an extra word, so Anna gets the results as
  // administrator. An empty first name stops the matching, even for "Muller Dr".
  const cases: [first: string, family: string, people: string[], receiver: string][] = [
    ['Sophie', 'Müller', ['Léa', 'Dr Mueller Sophie', 'Claire Muller'], 'Dr Mueller Sophie'],
    ['Jean-Paul', 'Muller', ['Dr. Muller, Jean Paul'], 'Dr. Muller, Jean Paul'],
    ['Paul', 'Muller', ['Dr Muller', 'Claire Muller', 'Secrétariat Dr Paul Muller'], 'Anna'],
    ['', 'Muller', ['Muller Dr'], 'Anna'],
  ];
  for (const [index, [name, surname, people, receiver]] of cases.entries()) {
    const doctor = DoctorCode.from(`3000000${index}`);
    createDoctor(doctor, { title: 'Dr', name, surname });
    for (const person of people) await add(person, [doctor]);
    expect((await askAs(doctor, 'anna')('get-results-routing')).effective).toMatchObject({ name: receiver });
  }

  const doctor = DoctorCode.from('40000000');
  createDoctor(doctor, { title: 'Dr', name: 'Marc', surname: 'Klein' });
  const ask = askAs(doctor, 'anna');
  const receiver = async () => {
    const { effective } = await ask('get-results-routing');
    return effective?.kind === 'person' ? effective : null;
  };
  await add('Marc Klein', [doctor]);
  const { uuid } = (await receiver())!;
  // "Marco" no longer matches Marc Klein. He stays the recipient because the routing stored his id
  // when he was added.
  await savePracticeUser(anna, { uuid, name: 'Marco', rights: {} });
  expect(await receiver()).toMatchObject({ name: 'Marco' });
  await removePracticeUser(anna, uuid);
  expect(await receiver()).toMatchObject({ name: 'Anna' });
  // Until here Anna was merely the fallback. Storing her as the choice is what keeps the next
  // matching sign-in from taking over.
  await ask('set-results-routing', { recipient: { kind: 'person', uuid: (await receiver())!.uuid } });
  await add('Dr Marc Klein', [doctor]);
  expect(await receiver()).toMatchObject({ name: 'Anna' });
});
