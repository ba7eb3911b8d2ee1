/*
 * Follows tasks that are given to an AI: who may claim them, how a claim is lost, and where the
 * task goes afterwards. The helpers create such tasks as a person, and the tests then act on them
 * as an executor or as a person. Most checks turn on the claim time that claim-task sets and on
 * the instruction that decides which executor a task belongs to. The journal of runs shows how
 * each claim ended.
 */
import { expect, test, vi } from 'vitest';
import { MAIN_EXECUTOR } from '#shared/tasks/main-executor.ts';
import { shippedInstructions } from '#shared/tasks/shipped.ts';
import { type Ask, addDoctor, askAs, type TestDoctor, testPractice } from '../../app/testing.ts';
import { pdfFromTextPages, storeDocument } from '../../files/files.ts';

/**
 * Takes the shipped instructions by position, so their order matters. The last test also relies on
 * there being just these two.
 */
const [post, general] = shippedInstructions.map(({ uuid }) => uuid) as [string, string];

/**
 * Asks in the name of an executor, the main one unless another uuid is given, so that the limits
 * in requireTask apply.
 */
const executor = ({ doctor }: TestDoctor, uuid = MAIN_EXECUTOR): Ask => askAs(doctor, null, uuid);

async function givenToAi({ ask }: TestDoctor, instruction = general, title = 'Rappeler') {
  const { task } = await ask('create-task', { title, assignee: { ai: instruction } });
  return task.uuid;
}

async function givenScanToAi(practice: TestDoctor) {
  const bytes = await pdfFromTextPages([['Courrier']]);
  const fileId = await storeDocument(practice, { source: 'scan', parts: [{ name: 'scan.pdf', bytes }] });
  const scan = { source: 'scan' as const, fileId, assignee: { ai: general } };
  return (await practice.ask('create-task', scan)).task.uuid;
}

const runsOf = async ({ ask }: TestDoctor, uuid: string) => (await ask('list-ai-runs', { uuid })).runs;

test('an executor takes the tasks of its own instructions, one at a time', async () => {
  const practice = testPractice();
  const { created: helper } = await practice.ask('change-task-settings', {
    op: { kind: 'executor-add', name: 'Autre' },
  });
  // From here on, tasks under the post instruction belong to the helper, while those under the
  // general one stay with the main executor.
  await practice.ask('change-task-settings', {
    op: { kind: 'instruction-update', instructionUuid: post, executorUuid: helper },
  });
  const own = await givenScanToAi(practice);
  const others = await givenToAi(practice, post);
  const main = executor(practice);
  // Both tasks are given to an AI, but the list holds just the one whose instruction belongs to
  // the asking executor.
  expect((await main('list-waiting-ai-tasks')).tasks.map(({ uuid }) => uuid)).toEqual([own]);
  // Reading is refused by requireTask: the task is given to an AI, but executorOf names the helper
  // for its instruction.
  await expect(main('get-task', { uuid: others })).rejects.toMatchObject({ code: 'permission_denied' });
  await expect(main('claim-task', { uuid: others })).rejects.toMatchObject({
    detail: { reason: 'executor' },
  });

  const { task } = await main('claim-task', { uuid: own, client: 'Essai' });
  await expect(main('claim-task', { uuid: own })).rejects.toMatchObject({ detail: { reason: 'running' } });
  expect(await runsOf(practice, own)).toMatchObject([
    { status: 'running', client: 'Essai', tools: ['claim_task'] },
  ]);

  // It has stopped without a word: the next one may take the task, and the first can't write any more.
  vi.useFakeTimers({ toFake: ['Date'], now: Date.now() + 16 * 60_000 });
  try {
    // Sixteen minutes later the running claim no longer blocks a new one, which gives the task
    // another claim time.
    await main('claim-task', { uuid: own });
    // Carries the time of the first claim, which requireClaim compares with the present one.
    // Without claimedAt that comparison would be skipped and the late calls would not be told
    // apart.
    const claim = { uuid: own, claimedAt: task.aiClaimedAt! };
    for (const late of [
      main('update-task', { ...claim, changes: [{ kind: 'done' }] }),
      main('comment-task', { ...claim, text: 'Fini' }),
      main('split-scan', { ...claim, pages: [1], toDoctor: practice.doctor }),
    ])
      await expect(late).rejects.toMatchObject({ code: 'task_not_claimable' });
    // The newest run comes first: the second claim is running, and the one it replaced is
    // released.
    expect((await runsOf(practice, own)).map(({ status }) => status)).toEqual(['running', 'released']);
  } finally {
    // The faked clock would otherwise stay in force for the tests that follow.
    vi.useRealTimers();
  }
});

test('what the AI hands back goes to whoever gave it, and the journal says how each run ended', async () => {
  const practice = testPractice();
  // The tasks are given by a user created for this test, so that a task handed back can be traced
  // to its giver.
  const secretary = await practice.userWithout('tasks.boards');
  const { me } = await secretary('get-task-context');
  const main = executor(practice);
  const claimed = async () => {
    const { task } = await secretary('create-task', { title: 'Lettre', assignee: { ai: general } });
    await main('claim-task', { uuid: task.uuid });
    return task.uuid;
  };
  const [returned, done, taken] = [await claimed(), await claimed(), await claimed()];
  // When an executor removes the assignee, the task is not left without one: it returns to the
  // secretary who gave it.
  const { task } = await main('update-task', {
    uuid: returned,
    changes: [{ kind: 'assignee', assignee: null }],
  });
  expect(task).toMatchObject({ assigneeUuid: me!.uuid, assigneeAi: false, aiState: null });
  await main('update-task', { uuid: done, changes: [{ kind: 'done' }] });
  await secretary('update-task', {
    uuid: taken,
    changes: [{ kind: 'assignee', assignee: { person: me!.uuid } }],
  });
  const statuses = await Promise.all([returned, done, taken].map((uuid) => runsOf(practice, uuid)));
  // Handing a task back ends its run as done, just like finishing it. A person who takes the task
  // away leaves the run released.
  expect(statuses.map(([run]) => run!.status)).toEqual(['done', 'done', 'released']);
  // No claimedAt is sent, so requireClaim would let this pass. The refusal comes from requireTask,
  // because the task now belongs to a person.
  await expect(main('comment-task', { uuid: taken, text: 'Fini' })).rejects.toMatchObject({
    code: 'permission_denied',
  });
  // A practice's own instruction may ask for records: only a person gives a task to it.
  const { created } = await practice.ask('change-task-settings', {
    op: { kind: 'instruction-add', name: 'Résumer', text: 'Résume le dossier.' },
  });
  const mine = await claimed();
  const changes = [{ kind: 'assignee' as const, assignee: { ai: created! } }];
  // The executor holds this task and may change it, but not pass it on to an instruction that the
  // practice added itself.
  await expect(main('update-task', { uuid: mine, changes })).rejects.toMatchObject({
    code: 'permission_denied',
  });
});

test('the AI loses a task whose patient or doctor a person corrects, and begins anew', async () => {
  const practice = testPractice();
  const colleague = addDoctor();
  const main = executor(practice);
  const addPatient = (name: string) =>
    practice.db.run`INSERT INTO patients (title, surname, name, matricule, address)
      VALUES ('', 'Muster', ${name}, ${name}, '')`.id;
  const [anna, anne] = [addPatient('Anna'), addPatient('Anne')];
  const input = { title: 'Résumer', patientId: anna, assignee: { ai: general } };
  const { uuid } = (await practice.ask('create-task', input)).task;
  const claim = async () => (await main('claim-task', { uuid })).task.aiClaimedAt!;
  // What each correction below must leave behind: the task is still given to the AI, but it is
  // queued again and has no claim time.
  const waits = { assigneeAi: true, aiState: 'queued', aiClaimedAt: null };

  const claimedAt = await claim();
  await practice.ask('update-task', { uuid, changes: [{ kind: 'patient', patientId: anne }] });
  // The claim time was cleared with the change of patient, so a remark meant for Anna can't land
  // on the task that is now about Anne.
  await expect(main('comment-task', { uuid, text: 'INR 5,1', claimedAt })).rejects.toMatchObject({
    code: 'task_not_claimable',
  });
  expect(await practice.ask('get-task', { uuid })).toMatchObject(waits);

  await claim();
  // Finishing and reopening within one update also ends the claim, although the task is open
  // before and after it.
  await practice.ask('update-task', { uuid, changes: [{ kind: 'done' }, { kind: 'reopen' }] });
  expect(await practice.ask('get-task', { uuid })).toMatchObject(waits);

  await claim();
  // A move to another doctor keeps the assignment to the AI but puts the task back in the queue.
  const { task } = await practice.ask('move-task', { uuid, toDoctor: colleague.doctor });
  expect(task).toMatchObject(waits);
});

test('new results go to the AI while their instruction exists', async () => {
  const practice = testPractice();
  const { ask } = practice;
  await ask('set-results-routing', { recipient: { kind: 'ai', instructionUuid: post } });
  expect((await ask('get-results-routing')).effective).toEqual({ kind: 'ai', instructionUuid: post });
  const uuid = await givenToAi(practice, post);
  await ask('change-task-settings', { op: { kind: 'instruction-delete', instructionUuid: post } });
  // Deleting the instruction also clears what pointed to it: the routing loses its recipient, and
  // the task that waited under it is no longer assigned to the AI.
  expect((await ask('get-results-routing')).routing.recipient).toBeNull();
  expect(await ask('get-task', { uuid })).toMatchObject({ assigneeAi: false, aiState: null });
  const { settings } = await ask('get-task-settings');
  expect(settings.instructions.map((instruction) => instruction.uuid)).toEqual([general]);
});
