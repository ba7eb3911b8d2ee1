import { readdirSync, readFileSync } from 'node:fs';
import { join } from 'node:path';
import { inspect } from 'node:util';
import { afterEach, beforeEach, expect, onTestFinished, test, vi } from 'vitest';
import type { Desktop } from '#desktop/desktop.ts';
import { shippedInstructions } from '#shared/tasks/shipped.ts';
import type { Mind } from '#stand-ins/ai/mind.ts';
import { aiProvider } from '#stand-ins/ai/models.ts';
import { taskMind } from '#stand-ins/ai/task-mind.ts';
import { testStandIn } from '#stand-ins/testing.ts';
import { runCall } from '../../app/dispatch.ts';
import { addDoctor, testPractice } from '../../app/testing.ts';
import { setIsClient } from '../../core/data/installation.ts';
import { setDesktop } from '../../core/processes/desktop.ts';
import { pdfFromTextPages, storeDocument } from '../../files/files.ts';
import { writeCard } from '../../patients/cards/card.ts';
import { startExecutorCalls } from '../executor-call.ts';
import { apiExecutors, startTask, stopRunner, workThroughQueue } from './runner.ts';

/**
 * A text that occurs nowhere else, so that a search in runs, output and files finds any leak.
 */
const KEY = 'sk-planted-0123456789';
/**
 * Taken by position: another order of the shipped instructions would swap or replace these two.
 */
const [post, general] = shippedInstructions.map(({ uuid }) => uuid) as [string, string];

beforeEach(() => {
  // btoa and atob take the place of the desktop's encryption, so keys can be sealed and read again
  // without a keyring.
  setDesktop({ secure: { encrypt: btoa, decrypt: atob } } as unknown as Desktop);
  startExecutorCalls({ runCall });
});
// Waits for runs still in work, so that none reaches into the next test.
afterEach(stopRunner);

/** A practice whose tasks a model works at that thinks with the mind given. */
async function practiceWithAi(mind: Mind) {
  const practice = testPractice();
  // On a client, the runner sees no local databases and would find no tasks.
  setIsClient(false);
  const { ask } = practice;
  const service = await testStandIn('VUZO_OPENAI', aiProvider('openai', { key: KEY, minds: [mind] }));
  const { created: executor } = await ask('change-task-settings', {
    op: { kind: 'executor-add', name: 'OpenAI', provider: 'openai' },
  });
  const change = (op: object) =>
    ask('change-task-settings', { op: { executorUuid: executor!, ...op } as never });
  await change({ kind: 'executor-update', model: 'gpt-5.4' });
  // change adds the executor's uuid, which ties both instructions to the new executor.
  for (const instructionUuid of [post, general])
    await change({ kind: 'instruction-update', instructionUuid });
  // The spaces are meant: the call has to trim them before it checks and seals the key.
  await ask('set-ai-helper-key', { executor: executor!, key: ` ${KEY} ` });
  const secretary = await practice.userWithout('tasks.boards');
  // The secretary creates the tasks given with give, so a task that is handed back must return to
  // her.
  const { me } = await secretary('get-task-context');
  const give = async (title: string) =>
    (await secretary('create-task', { title, assignee: { ai: general } })).task.uuid;
  // Runs one task from start to end. The poll is needed because run-ai-helper answers at the
  // claim; only when nothing is being worked at are the run and the task final.
  const work = async (uuid: string) => {
    const task = { doctorCode: practice.doctor, uuid };
    await ask('run-ai-helper', { executor: executor!, task });
    await expect.poll(async () => (await ask('get-ai-helpers')).helpers[0]!.working).toBeNull();
    const [run] = (await ask('list-ai-runs', { uuid })).runs;
    return { run: run!, task: await ask('get-task', { uuid }) };
  };
  return { ...practice, service, executor: executor!, change, me: me!, give, work };
}

test('an executor files a scanned letter in its patient’s record, and the journal says how', async () => {
  const { ask, db, doctor, work } = await practiceWithAi(taskMind);
  const patientId = writeCard(db, null, {
    ...{ title: 'Madame', surname: 'Muller', name: 'Élise', matricule: '1985031512316', address: '' },
  });
  // The matricule is the only link to the card: the letter does not name the patient.
  const letter = await pdfFromTextPages([['Compte rendu de radiologie', 'Matricule 1985031512316']]);
  const fileId = await storeDocument(
    { db, doctor },
    { source: 'scan', parts: [{ name: 'scan.pdf', bytes: letter }], place: (_, insertRow) => insertRow() },
  );
  const { task } = await ask('create-task', { source: 'scan', fileId, assignee: { ai: post } });
  const { run } = await work(task.uuid);
  expect(run).toMatchObject({
    ...{ status: 'done', client: 'OpenAI gpt-5.4', error: null },
    tools: ['claim_task', 'find_patient', 'create_task'],
  });
  expect(run.costUsd).toBeGreaterThan(0);
  // Looks only for the kinds of steps, whatever their order and number.
  expect(run.steps.map(({ kind }) => kind)).toEqual(expect.arrayContaining(['start', 'turn', 'tool', 'end']));
  // Reads the table itself, so the filing is proved apart from what the journal says.
  const filed = db.all`SELECT title, patient_id FROM files WHERE patient_id = ${patientId}`;
  expect(filed).toEqual([{ title: 'Compte rendu de radiologie', patient_id: patientId }]);
  expect(JSON.stringify(run)).not.toContain(KEY);
});

test('a task comes back with the reason when the AI reaches a limit or gives up', async () => {
  const looks: Mind = () => ({ calls: [1, 2, 3, 4].map(() => ({ name: 'list_labels', args: {} })) });
  // The title of the task chooses the behaviour: "Couper" gives a cut answer, "Parler" gives text
  // without a tool call, and other titles give four tool calls in each turn.
  const practice = await practiceWithAi((question) => {
    const task = question.messages[0]!.text;
    if (task.includes('Couper')) return { text: 'Je', isCut: true };
    return task.includes('Parler') ? { text: 'Bonjour' } : looks(question);
  });
  const { change, give, work, me } = practice;
  await change({ kind: 'executor-update', limits: { steps: 3 } });
  const tooLong = await work(await give('Chercher'));
  expect(tooLong.run).toMatchObject({ status: 'failed', error: 'steps' });
  // One turn asks for four calls, above the limit of three. The journal holds claim_task and the
  // three calls that were let through.
  expect(tooLong.run.tools).toHaveLength(4);
  expect(tooLong.task).toMatchObject({ assigneeUuid: me.uuid, comments: [{ kind: 'ai' }] });
  // The comment is in French, filled with the limit from the settings.
  expect(tooLong.task.comments[0]!.text).toContain('3 étapes');
  const talk = await work(await give('Parler'));
  expect(talk).toMatchObject({ run: { error: 'answer' }, task: { assigneeUuid: me.uuid } });
  // What a model says may quote a record, and everybody sees this list.
  expect(JSON.stringify(await practice.ask('get-ai-helpers'))).not.toContain('Bonjour');
  // An answer that can't be used has its price all the same.
  const half = await work(await give('Couper'));
  expect(half.run.error).toContain('provider:answer');
  expect(half.run.costUsd).toBeGreaterThan(0);
});

test('a provider that fails leaves the task waiting, and the executor pauses after three failures', async () => {
  const { ask, change, give, executor, work } = await practiceWithAi(() => ({ failure: 'overloaded' }));
  // Set to auto so that the pause has something to switch: only an automatic executor is put back
  // to manual.
  await change({ kind: 'executor-update', mode: 'auto' });
  const uuid = await give('Rappeler');
  // The delay after a failure holds back only the queue. A task started by name goes ahead, so the
  // loop need not wait.
  for (let failure = 1; failure <= 3; failure++) {
    const { run, task } = await work(uuid);
    expect(run).toMatchObject({ status: 'failed', error: expect.stringMatching(/^provider:/) });
    // Unlike a limit or a useless answer, a failing provider does not hand the task back, and
    // writes no comment.
    expect(task).toMatchObject({ assigneeAi: true, aiState: 'queued', comments: [] });
  }
  const [helper] = (await ask('get-ai-helpers')).helpers;
  // The third failure in a row records the stop. The hint shows only the start and the last four
  // characters of the key.
  expect(helper).toMatchObject({ stop: { reason: 'errors' }, today: 3, waiting: 1, keyHint: 'sk-…6789' });
  const { settings } = await ask('get-task-settings');
  expect(settings.executors.find((each) => each.uuid === executor)).toMatchObject({ mode: 'manual' });
});

test('an executor that is asked twice at once starts one run', async () => {
  const { ask, doctor, executor, give, service } = await practiceWithAi(() => ({ text: 'Bonjour' }));
  const task = { doctor, uuid: await give('Rappeler') };
  const { settings } = await ask('get-task-settings');
  const [helper] = apiExecutors(settings);
  // startTask marks the executor as busy before it returns, so the second call finds it taken and
  // resolves to false.
  expect(await Promise.all([startTask(helper!, task), startTask(helper!, task)])).toEqual([true, false]);
  await expect.poll(async () => (await ask('get-ai-helpers')).helpers[0]!.working).toBeNull();
  // A plain text ends the run after one request, so a second run would show as a second request.
  expect([executor, service.requests.length]).toEqual([helper!.uuid, 1]);
});

test('a person stops the AI, and has the task back without a word', async () => {
  const asked = vi.fn();
  // This mind never ends the task by itself, so the run is still going when the person stops it.
  const { ask, doctor, executor, give, me } = await practiceWithAi(() => {
    asked();
    return { calls: [{ name: 'list_people', args: {} }] };
  });
  const uuid = await give('Rappeler');
  const task = { doctorCode: doctor, uuid };
  await ask('run-ai-helper', { executor, task });
  // Waits until the model was asked, so that the stop meets a run at work and not one still
  // claiming.
  await vi.waitFor(() => expect(asked).toHaveBeenCalled());
  // No poll is needed, as the call waits for the run to end before it answers.
  const { helper } = await ask('stop-ai-helper', { executor, task });
  expect(helper).toMatchObject({ working: null, stop: { reason: 'stopped' } });
  expect(await ask('get-task', { uuid })).toMatchObject({ assigneeUuid: me.uuid, comments: [] });
  expect(helper.journal[0]).toMatchObject({ status: 'released', error: 'stopped' });
});

test('somebody without an account at a doctor neither sees nor starts the AI’s work for him', async () => {
  const practice = await practiceWithAi(() => ({ calls: [{ name: 'list_people', args: {} }] }));
  const secretary = await practice.userWithout();
  const colleague = addDoctor();
  const theirs = await colleague.userWithout();
  // The title names a patient, so it must not reach people who have no account at that doctor.
  const title = 'Annoncer le résultat à Mme Weber';
  const { uuid } = (await theirs('create-task', { title, assignee: { ai: general } })).task;
  const work = { executor: practice.executor, task: { doctorCode: colleague.doctor, uuid } };
  // Refused when the task is looked up, before anything is started.
  await expect(secretary('run-ai-helper', work)).rejects.toThrow('target_doctor_unauthorized');
  // All that waits is all that she may see.
  expect(await secretary('run-ai-helper', { executor: practice.executor })).toMatchObject({
    helper: { working: null, waiting: 1 },
  });
  // The secretary's general request left this task waiting, so it is still free to be claimed
  // here.
  expect(await theirs('run-ai-helper', work)).toMatchObject({ helper: { working: { title } } });

  const [seen] = (await secretary('get-ai-helpers')).helpers;
  // She learns that the executor is busy and at which doctor, but gets neither the title nor the
  // journal.
  expect(seen).toMatchObject({ working: { doctorCode: colleague.doctor, title: null }, journal: [] });
  await expect(secretary('stop-ai-helper', work)).rejects.toThrow('target_doctor_unauthorized');
  const { helper } = await theirs('stop-ai-helper', work);
  expect(helper).toMatchObject({ working: null, journal: [{ taskTitle: title }] });
});

test('when the application closes, the task waits for the AI until it is open again', async () => {
  const asked = vi.fn();
  const { ask, doctor, executor, give } = await practiceWithAi(() => {
    asked();
    return { calls: [{ name: 'list_people', args: {} }] };
  });
  const uuid = await give('Rappeler');
  await ask('run-ai-helper', { executor, task: { doctorCode: doctor, uuid } });
  await vi.waitFor(() => expect(asked).toHaveBeenCalled());
  // Closing ends the run differently from a person's stop: the task stays with the AI and is
  // queued again.
  await stopRunner();
  expect(await ask('get-task', { uuid })).toMatchObject({ assigneeAi: true, aiState: 'queued' });
});

test('a task that is just being picked when the application closes waits for the AI too', async () => {
  const { ask, doctor, give } = await practiceWithAi(() => ({
    calls: [{ name: 'list_people', args: {} }],
  }));
  const uuid = await give('Rappeler');
  const [helper] = apiExecutors((await ask('get-task-settings')).settings);
  // Deliberately not awaited. The look at the queue is already registered when stopRunner begins,
  // which waits for it and then stops the run that it has started.
  const picked = workThroughQueue(helper!, [doctor]);
  await stopRunner();
  await picked;
  expect(await ask('get-task', { uuid })).toMatchObject({ assigneeAi: true, aiState: 'queued' });
});

test('what an AI reads stays in the database, and its key with its provider, also when it fails', async () => {
  const said: unknown[] = [];
  // Catches what is logged, through inspect, so that text nested inside error objects is searched
  // too.
  for (const way of ['log', 'warn', 'error'] as const)
    vi.spyOn(console, way).mockImplementation(
      (...words) => void said.push(...words.map((word) => inspect(word))),
    );
  onTestFinished(() => void vi.restoreAllMocks());
  // Travels three ways: as the title of the task, as a wrong argument of a tool, and inside the
  // provider's error.
  const sentence = 'Une phrase plantée';
  let turns = 0;
  const practice = await practiceWithAi(() => {
    turns++;
    if (turns === 1) return { calls: [{ name: 'get_task', args: { task_id: sentence } }] };
    return { failure: `overloaded while reading ${sentence}` };
  });
  const { run } = await practice.work(await practice.give(sentence));
  expect(run.status).toBe('failed');
  // Reads every file in the practice's folder except those whose names begin with "db.db", such as
  // the database and a "db.db-wal" beside it.
  const outside = readdirSync(practice.folder, { recursive: true, withFileTypes: true })
    .filter((file) => file.isFile() && !/^db\.db/.test(file.name))
    .map(({ parentPath, name }) => readFileSync(join(parentPath, name), 'utf8'));
  // Without files to search, the checks below would pass and prove nothing.
  expect(outside.length).toBeGreaterThan(2);
  const everywhere = [...said, ...outside].join('\n');
  expect(everywhere).not.toContain(sentence);
  expect(everywhere).not.toContain(KEY);
  // The key has to be in the headers for the provider, but not in the body, where the model would
  // read it.
  const { headers, body } = practice.service.requests.at(-1)!;
  expect([JSON.stringify(headers), String(body)]).toEqual([
    expect.stringContaining(KEY),
    expect.not.stringContaining(KEY),
  ]);
});
