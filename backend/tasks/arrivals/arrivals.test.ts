/*
 * Follows laboratory results from their delivery to the tasks on the board, through the same calls
 * that a client makes. Each test sets up a practice of its own, saves generated result files and
 * compares the open tasks with what the delivery should have caused. Arrivals are taken from a
 * queue after the saving transaction has committed, so checks on a fresh delivery poll instead of
 * reading once. Where a state can't be reached by a call, such as an AI at work, the test writes
 * it straight into the database.
 */
import { expect, test, vi } from 'vitest';
import { resultFiles, type SentResult } from '#stand-ins/lab-program.ts';
import { type TestDoctor, testPractice } from '../../app/testing.ts';
import { saveRegiboxFileFromClient } from '../../labs/inbox/save-delivery.ts';
import { resumeArrivals } from './arrivals.ts';

/**
 * Serves both as a patient's card and as the smallest result. What it leaves out is filled in by
 * resultFiles, including the reference 'R-1', so deliveries built from it belong to one request
 * unless they name another reference.
 */
const ELISE = { matricule: '1985031512345' };

const addPatient = ({ db }: TestDoctor, { matricule }: { matricule: string }, name = 'Élise') =>
  db.run`INSERT INTO patients (title, surname, name, matricule, address)
    VALUES ('', 'Müller', ${name}, ${matricule}, '')`.id;

/**
 * The name decides what a second delivery means: under the same name it lands on the same file id,
 * under another it is a new document of the exam. With isWhole false the PDF comes without its
 * XML, so there are no values to read.
 */
async function deliver(here: TestDoctor, result: SentResult, name = 'a', isWhole = true) {
  const { pdf, xml } = resultFiles(result);
  const { id } = await saveRegiboxFileFromClient(here, {
    document: { name: `${name}.pdf`, type: 'pdf', bytes: pdf },
    ...(isWhole && { xml: { name: `${name}.xml`, bytes: xml } }),
    contentType: 1,
    scope: { origin: 'lab', provisional: false } as never,
  });
  return id!;
}
/**
 * Finished tasks aren't in this list, so a task that reappears here after being marked done has
 * been opened again.
 */
const openTasks = async (here: TestDoctor) => (await here.ask('list-open-tasks')).tasks;

test('a partial result becomes a task, and the complete one updates it', async () => {
  const here = testPractice();
  const patient = addPatient(here, ELISE);
  await deliver(here, { ...ELISE, status: 'Partiel', value: 11 });
  // The summary is filled in only after the task exists, so the whole expectation is retried, not
  // just the wait for a task.
  const [task] = await vi.waitFor(async () => {
    const tasks = await openTasks(here);
    expect(tasks).toMatchObject([{ source: 'regibox', patient: { id: patient }, labSummary: { count: 1 } }]);
    return tasks;
  });
  expect(task).toMatchObject({ labels: ['l_partial'], document: { partial: true } });

  // Marking the task done first makes the complete result prove two things: it finds the same
  // task, and it opens it again.
  await here.ask('update-task', { uuid: task!.uuid, changes: [{ kind: 'done' }] });
  await deliver(here, { ...ELISE, status: 'Complet', value: 13 });
  // The value 11 was counted in the summary and 13 isn't, so the count falls from 1 to 0 while the
  // uuid stays.
  await vi.waitFor(async () =>
    expect(await openTasks(here)).toMatchObject([
      { uuid: task!.uuid, labels: [], document: { partial: false }, labSummary: { count: 0 } },
    ]),
  );
  expect((await here.ask('get-task', { uuid: task!.uuid })).history.at(-1)!.text).toContain(
    'resultCompleted',
  );
});

test('a correction opens the task of a complete result again, and stands above it until a complete one replaces both', async () => {
  const here = testPractice();
  addPatient(here, ELISE);
  const wrong = await deliver(here, ELISE);
  await expect.poll(() => openTasks(here)).toMatchObject([{ labSummary: { count: 0 } }]);
  const { uuid } = (await openTasks(here))[0]!;
  await here.ask('update-task', { uuid, changes: [{ kind: 'done' }] });
  // The other file name keeps the wrong result as a document of its own, so that both can be shown
  // together.
  const corrected = await deliver(here, { ...ELISE, status: 'Corrigé', value: 7.1 }, 'b');
  const first = [{ name: 'Hémoglobine', value: '7.1' }];
  await expect.poll(() => openTasks(here)).toMatchObject([{ uuid, labels: [], labSummary: { first } }]);
  const documents = async () => {
    const { document, furtherDocuments } = await here.ask('get-task', { uuid });
    return [document, ...furtherDocuments].map((each) => each?.fileId);
  };
  // The correction comes first and the result it corrects stays below it. The complete delivery
  // that follows leaves itself as the only document.
  expect(await documents()).toEqual([corrected, wrong]);
  const complete = await deliver(here, { ...ELISE, value: 7.2 }, 'c');
  await expect.poll(documents).toEqual([complete]);
});

test('the parts of a request make one task, which shows and warns of all', async () => {
  const here = testPractice();
  const [elise, ben] = [addPatient(here, ELISE), addPatient(here, { matricule: '1962110754321' }, 'Ben')];
  const blood = await deliver(here, { ...ELISE, status: 'Partiel', title: 'CHIMIE', value: 7.1 });
  await expect.poll(() => openTasks(here)).toMatchObject([{ labSummary: { count: 1 } }]);
  const [instruction] = (await here.ask('get-task-settings')).settings.instructions;
  // Puts the task in the state after an AI has finished, so that the next part has to queue it
  // anew.
  here.db.run`UPDATE tasks SET assignee_ai = 1, ai_state = 'done', instruction_uuid = ${instruction!.uuid}`;

  // Same reference but another title: a further part of the request, not a replacement for the
  // blood values.
  const culture = await deliver(here, { ...ELISE, title: 'BACTERIOLOGIE', analysis: 'Frottis' }, 'b');
  // The newest part is the main document, yet the partial label and the one counted value come
  // from the blood part. A summary of the main document alone would show neither.
  const both = {
    ...{ document: { fileId: culture }, labels: ['l_partial'], aiState: 'queued' },
    labSummary: { count: 1, first: [{ name: 'Hémoglobine', value: '7.1' }] },
  };
  await expect.poll(() => openTasks(here)).toMatchObject([both]);
  const { uuid } = (await openTasks(here))[0]!;
  expect((await here.ask('get-task', { uuid })).furtherDocuments).toMatchObject([{ fileId: blood }]);
  // The AI gets both parts as well: the main document's text at the top level and the other one
  // under further.
  expect(await here.ask('read-task-document', { uuid })).toMatchObject({
    ...{ text: expect.stringContaining('Frottis'), further: [{ text: expect.stringContaining('7.1') }] },
  });

  // Filed elsewhere, the blood values concern somebody else. Deleted, they concern nobody.
  await here.ask('move-file', { fileId: blood, patientId: ben });
  // Without the blood part, the first patient's task loses both the label and the warning, while
  // the moved values warn in a task of the other patient.
  const alone = { patient: { id: elise }, labels: [], labSummary: { count: 0 } };
  await expect
    .poll(() => openTasks(here))
    .toMatchObject([alone, { patient: { id: ben }, labSummary: { count: 1 } }]);
  // New blood values for the first patient bring the warning back to that task. The empty object
  // only asks that the second task still exists.
  const again = await deliver(here, { ...ELISE, title: 'CHIMIE', value: 6.9 }, 'c');
  await expect.poll(() => openTasks(here)).toMatchObject([{ labSummary: { count: 1 } }, {}]);
  await here.ask('delete-file', { fileId: again });
  await expect.poll(() => openTasks(here)).toMatchObject([{ ...alone, document: { fileId: culture } }, {}]);
});

test('values that follow a PDF are warned of, also beside the task of the request’s earlier part', async () => {
  const here = testPractice();
  addPatient(here, ELISE);
  await deliver(here, ELISE);
  const part = { ...ELISE, status: 'Partiel', title: 'CHIMIE', value: 7.1 } as const;
  const fileId = await deliver(here, part, 'b', false);
  // Looks the task up by its document, because the request's earlier part has an open task too.
  const own = async () => (await openTasks(here)).find(({ document }) => document?.fileId === fileId);
  await expect.poll(own).toMatchObject({ labSummary: { unreadable: true } });
  // A finished task no longer counts as untouched, so merging leaves it in place, and the values
  // that follow have to open it again.
  await here.ask('update-task', { uuid: (await own())!.uuid, changes: [{ kind: 'done' }] });
  // The same name, now with the XML: the file id stays, and the summary changes from unreadable to
  // one counted value.
  await deliver(here, part, 'b');
  await expect.poll(own).toMatchObject({ labels: ['l_partial'], labSummary: { count: 1 } });
});

test('a result that an earlier version couldn’t read shows its values after the update', async () => {
  const here = testPractice();
  addPatient(here, ELISE);
  const fileId = await deliver(here, { ...ELISE, value: 7.1 });
  await deliver(here, { ...ELISE, reference: 'B' }, 'b', false);
  // Reads the rows themselves, because the change number shows whether a task was written again
  // even if its summary looks the same.
  const known = () => here.db.all<{ summary: string; change: number }>`
    SELECT lab_summary AS summary, change_no AS change FROM tasks ORDER BY id`;
  const summaries = () => known().map(({ summary }) => JSON.parse(summary));
  await expect.poll(summaries).toMatchObject([{ count: 1 }, { unreadable: true }]);
  // Relies on the XML being saved directly after its PDF, which gives it the next file id.
  const unread = { xmlFileId: fileId + 1, count: 0, first: [], who: null, unreadable: true };
  const markUnread = () =>
    here.db.run`UPDATE tasks SET lab_summary = ${JSON.stringify(unread)} WHERE file_id = ${fileId}`;
  markUnread();
  // The flag on the files is cleared as well, so that hasLabData further down can only be true if
  // the XML was read again.
  here.db.run`UPDATE files SET regibox_has_lab_data = 0 WHERE regibox_has_lab_data = 1`;
  const [, withoutXml] = known();

  resumeArrivals();
  await expect.poll(summaries).toMatchObject([{ count: 1 }, {}]);
  const [task] = (await openTasks(here)).filter(({ document }) => document?.fileId === fileId);
  expect((await here.ask('get-task', { uuid: task!.uuid })).document).toMatchObject({ hasLabData: true });
  // There is nothing more to read in a PDF that came alone.
  expect(known()[1]).toEqual(withoutXml);

  // What this version can't read either isn't read again at each start.
  markUnread();
  resumeArrivals();
  // Checked at once, without polling: resumeArrivals calls forgetUnreadable directly, before any
  // queued work, so a summary discarded for another reading would already be missing here.
  expect(summaries()).toMatchObject([unread, {}]);
});

test('an AI that is at work on a result begins anew when the laboratory corrects it', async () => {
  const here = testPractice();
  addPatient(here, ELISE);
  await deliver(here, ELISE);
  await expect.poll(() => openTasks(here)).toMatchObject([{ labSummary: { count: 0 } }]);
  const [instruction] = (await here.ask('get-task-settings')).settings.instructions;
  // The claim time is fresh, so this run isn't stale, and only the new result can release the
  // task.
  here.db.run`UPDATE tasks SET assignee_ai = 1, ai_state = 'running', instruction_uuid = ${instruction!.uuid},
    ai_claimed_at = ${new Date().toISOString()}`;
  await deliver(here, { ...ELISE, value: 7.1 });
  // Back in the queue, the task can be claimed at once, without waiting for the old claim to go
  // stale.
  await expect.poll(() => openTasks(here)).toMatchObject([{ labSummary: { count: 1 }, aiState: 'queued' }]);
});

test('one reference for two people gives two tasks, and a patient whom a person chose stays', async () => {
  const here = testPractice();
  const [anna, ben] = [addPatient(here, ELISE), addPatient(here, { matricule: '1962110754321' }, 'Ben')];
  await deliver(here, ELISE);
  // Same reference as the delivery before, but another person, for whom there is no card. The
  // reference alone must not join the two.
  await deliver(here, { matricule: '1950010122222', surname: 'THILL', name: 'Jos' }, 'b');
  const tasks = await vi.waitFor(async () => {
    const found = await openTasks(here);
    expect(found.map(({ patient }) => patient?.id)).toEqual([anna, undefined]);
    return found;
  });
  const { uuid } = tasks[1]!;
  await here.ask('update-task', { uuid, changes: [{ kind: 'patient', patientId: ben }] });
  // The laboratory still names the person without a card. The update must reach the task and leave
  // the chosen patient in place.
  await deliver(here, { matricule: '1950010122222', surname: 'THILL', name: 'Jos', value: 10 }, 'b');
  await vi.waitFor(async () =>
    expect((await here.ask('get-task', { uuid })).labSummary).toMatchObject({ count: 1 }),
  );
  expect(await openTasks(here)).toMatchObject([{}, { uuid, patient: { id: ben } }]);
  // The laboratory sends it once more, as another file.
  await deliver(here, { matricule: '1950010122222', surname: 'THILL', name: 'Jos', value: 9 }, 'c');
  await vi.waitFor(async () =>
    expect((await here.ask('get-task', { uuid })).labSummary).toMatchObject({ first: [{ value: '9' }] }),
  );
  // The delivery under a new file name has joined the existing task and not made a third.
  expect(await openTasks(here)).toHaveLength(2);
});

test('what the laboratory sends after its patient’s card was removed waits for a patient', async () => {
  const here = testPractice();
  const [elise, ben] = [addPatient(here, ELISE), addPatient(here, { matricule: '1962110754321' }, 'Ben')];
  // The first result finds its card by matricule; the second has none and gets its patient by hand
  // below. Both ways of assigning are thus tested against a removed card.
  const results = [ELISE, { matricule: '1950010122222', surname: 'THILL', name: 'Jos', reference: 'R-2' }];
  // The index as file name lets the complete results further down replace these partial ones file
  // by file.
  for (const [index, result] of results.entries())
    await deliver(here, { ...result, status: 'Partiel' }, `${index}`);
  const tasks = await vi.waitFor(async () => {
    const found = await openTasks(here);
    expect(found.map(({ patient }) => patient?.id)).toEqual([elise, undefined]);
    return found;
  });
  const changes = [{ kind: 'patient' as const, patientId: ben }];
  await here.ask('update-task', { uuid: tasks[1]!.uuid, changes });
  for (const id of [elise, ben]) await here.ask('delete-patient', { id, force: true });
  // Removing the cards takes their tasks off the board, so whatever is open later was brought back
  // by a delivery.
  expect(await openTasks(here)).toEqual([]);

  for (const [index, result] of results.entries()) await deliver(here, result, `${index}`);
  // The same uuids are expected, now without a patient: the old tasks return, and nothing is filed
  // under a removed card.
  const waiting = tasks.map(({ uuid }) => ({ uuid, patient: null, document: { partial: false } }));
  await expect.poll(() => openTasks(here)).toMatchObject(waiting);
  // The same exam as another file.
  await deliver(here, { ...results[1]!, value: 9 }, 'again');
  await expect.poll(() => openTasks(here)).toMatchObject([{}, { labSummary: { first: [{ value: '9' }] } }]);
  // A delivery that fails is put into the outbox to be repeated, so an empty outbox shows that
  // each one was taken at the first try.
  expect(here.db.all`SELECT kind FROM outbox`).toEqual([]);
});

test('a result that fails holds no other back, and is repeated', async () => {
  const here = testPractice();
  // Makes the database reject the task of the first delivery only, since that one carries the
  // default reference 'R-1'.
  here.db.script(`CREATE TRIGGER broken BEFORE INSERT ON tasks WHEN NEW.doc_ref = 'R-1'
    BEGIN SELECT RAISE(ABORT, 'broken'); END;`);
  await deliver(here, ELISE);
  await deliver(here, { ...ELISE, reference: 'R-2' }, 'b');
  await vi.waitFor(async () =>
    expect(await openTasks(here)).toMatchObject([{ document: { reference: 'R-2' } }]),
  );
  here.db.script('DROP TRIGGER broken');
  // Only the failed delivery waits to be repeated. Its failure didn't undo the other one, although
  // both can fall into the same batch.
  expect(here.db.all`SELECT kind, attempts FROM outbox`).toEqual([{ kind: 'task-arrival', attempts: 1 }]);
});

test('tasks that turn out to be of one exam become one, except those on which somebody has worked', async () => {
  const here = testPractice();
  // Four people under one reference give four separate tasks, which the test later turns into one
  // exam.
  const people = ['1985031512345', '1950010122222', '1962110754321', '1971020212345'];
  for (const [index, matricule] of people.entries()) await deliver(here, { matricule }, `${index}`);
  // The fourth task gets no name, because it is the one left untouched and expected to disappear.
  const [first, labelled, moved] = await vi.waitFor(async () => {
    const tasks = await openTasks(here);
    expect(tasks).toHaveLength(4);
    return tasks;
  });
  const { settings } = await here.ask('get-task-settings');
  // The second column differs from the place where a new task is put, and that is how a moved task
  // is recognised as worked on.
  const [boardUuid, columnUuid] = [settings.boards[0]!.uuid, settings.boards[0]!.columns[1]!.uuid];
  const changes = [{ kind: 'column', boardUuid, columnUuid } as const];
  await here.ask('update-task', { uuid: moved!.uuid, changes });
  // The label must not be a system one: labels that a result itself brings don't count as
  // somebody's work.
  const add = [settings.labels.find(({ system }) => !system)!.uuid];
  await here.ask('update-task', { uuid: labelled!.uuid, changes: [{ kind: 'labels', add }] });
  // Assigns all the files to the first person, so that the next delivery finds four tasks for a
  // single exam and has to merge them.
  here.db.run`UPDATE files SET regibox_person = ${people[0]}`;
  await deliver(here, { matricule: people[0]!, value: 9 }, 'again');
  await vi.waitFor(async () =>
    expect((await openTasks(here)).map(({ uuid }) => uuid)).toEqual(
      [first, labelled, moved].map((task) => task!.uuid),
    ),
  );
});

test('a result that is filed under another patient takes the exam’s other deliveries along', async () => {
  const here = testPractice();
  const elise = addPatient(here, ELISE);
  const ben = addPatient(here, { matricule: '1962110754321' }, 'Ben');
  await deliver(here, { ...ELISE, status: 'Partiel' });
  // Another file name, so the partial result remains as a separate, older document of the same
  // exam.
  const fileId = await deliver(here, ELISE, 'b');
  await vi.waitFor(async () => expect(await openTasks(here)).toMatchObject([{ document: { fileId } }]));
  await here.ask('move-file', { fileId, patientId: ben });
  // A single row proves that the older delivery moved along, though only the newer file was named
  // in the call.
  expect(here.db.all`SELECT DISTINCT patient_id FROM files`).toEqual([{ patient_id: ben }]);
  expect(await openTasks(here)).toMatchObject([{ patient: { id: ben } }]);

  // An older one that is filed by itself gets a task of its own.
  await here.ask('move-file', { fileId: 1, patientId: elise });
  // The exam's task stays with the second patient, and the older document appears in an additional
  // task for the first.
  expect((await openTasks(here)).map(({ patient }) => patient?.id)).toEqual([ben, elise]);
});
