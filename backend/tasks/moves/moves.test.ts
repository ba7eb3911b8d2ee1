/*
 * Moves and splits tasks between test doctors who each have their own database, and checks what
 * both hold afterwards. Most steps go through the same requests as the app, while deliveries and
 * scans are stored directly. A move first writes the copy at the receiver and then removes the
 * original through the receiver's outbox. Some tests block that removal with a trigger that aborts
 * deletes, to look at the state in between, then drop it and retry the outbox.
 */
import { expect, onTestFinished, test, vi } from 'vitest';
import { resultFiles } from '#stand-ins/lab-program.ts';
import { addDoctor, type TestDoctor, testPractice } from '../../app/testing.ts';
import { setIsDoctorArchived } from '../../core/data/installation.ts';
import { onChange } from '../../core/events.ts';
import { retryOutbox } from '../../db/outbox.ts';
import { pdfFromTextPages, storeDocument } from '../../files/files.ts';
import { saveRegiboxFileFromClient } from '../../labs/inbox/save-delivery.ts';
import { finishMove } from './move-task.ts';

/**
 * The patient rows and the result files share this matricule, so that a result can be matched to
 * Élise at either doctor.
 */
const ELISE = { matricule: '1985031512345' };
/**
 * Any other name doubles as the matricule, so Ben does not get Élise's results.
 */
const addPatient = ({ db }: TestDoctor, name = 'Élise') =>
  db.run`INSERT INTO patients (title, surname, name, matricule, address)
    VALUES ('', 'Müller', ${name}, ${name === 'Élise' ? ELISE.matricule : name}, '')`.id;

/**
 * While a document is here, a delivery under its name brings new bytes for it; another name makes
 * a separate document.
 */
async function deliver(here: TestDoctor, value: number, name = 'a') {
  const { pdf, xml } = resultFiles({ ...ELISE, value });
  await saveRegiboxFileFromClient(here, {
    document: { name: `${name}.pdf`, type: 'pdf', bytes: pdf },
    xml: { name: `${name}.xml`, bytes: xml },
    contentType: 1,
  });
}
/**
 * Three pages, so that a split can file 1 and 2 and still leave a rest.
 */
async function addScan(here: TestDoctor, name = 'courrier.pdf') {
  const bytes = await pdfFromTextPages([['un'], ['deux'], ['trois']]);
  return storeDocument(here, { source: 'scan', parts: [{ name, bytes }] });
}
const openTasks = async (here: TestDoctor) => (await here.ask('list-open-tasks')).tasks;

test('a task goes to a colleague and back with all that hangs on it, and its exam follows', async () => {
  const here = testPractice();
  const there = addDoctor();
  const [patient, thePatientThere] = [addPatient(here), addPatient(there)];
  await deliver(here, 11);
  // The task comes from the outbox after the delivery has been saved, so the test polls for it.
  const [task] = await vi.waitFor(async () => {
    const tasks = await openTasks(here);
    expect(tasks).toMatchObject([{ patient: { id: patient }, labSummary: { count: 1 } }]);
    return tasks;
  });
  const { uuid } = task!;
  await here.ask('comment-task', { uuid, text: 'À voir' });
  const move = { uuid, toDoctor: there.doctor, toPatientId: thePatientThere };
  const told: unknown[] = [];
  // onChange returns the function that unsubscribes, and onTestFinished calls it even if the test
  // fails.
  onTestFinished(
    onChange(({ kind, doctor, scope }) => void (doctor === there.doctor && told.push([kind, scope]))),
  );
  await here.ask('move-task', move);
  // An open record shows the documents that have come.
  expect(told).toContainEqual(['record', { patientId: thePatientThere }]);
  // Asking twice is harmless: the second request answers with the task that has already moved.
  expect((await here.ask('move-task', move)).task.uuid).toBe(uuid);

  expect(await openTasks(here)).toEqual([]);
  // The XML that hangs on the PDF has to go too, so no file may be left.
  expect(here.db.value`SELECT count(*) FROM files`).toBe(0);
  expect(await there.ask('get-task', { uuid })).toMatchObject({
    patient: { id: thePatientThere },
    document: { missing: false, childType: 'xml' },
    comments: [{ text: 'À voir' }],
    moving: false,
  });

  // The removal noted here where the exam went. The value 10 therefore ends up in the task there,
  // under the same uuid, and opens none here.
  await deliver(here, 10);
  await vi.waitFor(async () => {
    expect(await openTasks(here)).toEqual([]);
    expect(await openTasks(there)).toMatchObject([{ uuid, labSummary: { first: [{ value: '10' }] } }]);
  });
  // Copying the task back also deletes the note that its exam had left, so the next result belongs
  // here again.
  await there.ask('move-task', { uuid, toDoctor: here.doctor, toPatientId: patient });
  expect(await openTasks(here)).toMatchObject([{ uuid, patient: { id: patient }, commentsCount: 1 }]);
  await deliver(here, 9);
  await vi.waitFor(async () => expect(await openTasks(here)).toHaveLength(1));

  // Nobody looks at the tasks of a doctor who has left the practice.
  await here.ask('move-task', move);
  // findMovedExam gives null for an archived doctor, so the value 8 opens a new task here, though
  // the old one still exists there.
  setIsDoctorArchived(true, there.doctor);
  await deliver(here, 8);
  await vi.waitFor(async () => expect(await openTasks(here)).toMatchObject([{ patient: { id: patient } }]));
});

test('a result whose exam a colleague has already joins it there', async () => {
  const here = testPractice();
  const there = addDoctor();
  const tasks: string[] = [];
  const toPatientId = addPatient(there);
  addPatient(here);
  // The result that is moved is the later one.
  for (const [doctor, value] of [
    [there, 11],
    [here, 10],
  ] as const) {
    await deliver(doctor, value);
    await vi.waitFor(async () => expect(await openTasks(doctor)).toHaveLength(1));
    tasks.push((await openTasks(doctor))[0]!.uuid);
  }
  // In the order of the loop: known is the colleague's task with 11, uuid the one here with 10.
  const [known, uuid] = tasks as [string, string];
  await here.ask('comment-task', { uuid, text: 'À voir' });
  const move = { uuid, toDoctor: there.doctor, toPatientId };
  // The answer carries the uuid of the task that was joined, not of the one that was sent. The two
  // match by exam and by toPatientId, the patient of the task there.
  const expectMoved = async () =>
    expect((await here.ask('move-task', move)).task).toMatchObject({
      ...{ uuid: known, comments: [{ text: 'À voir' }] },
    });
  // Also when it is asked again before the removal here has run.
  here.db.script(`CREATE TRIGGER broken BEFORE DELETE ON tasks BEGIN SELECT RAISE(ABORT, 'broken'); END;`);
  // The first request copies and joins; the second finds the original still here and must not add
  // the comment again.
  await expectMoved();
  await expectMoved();
  here.db.script('DROP TRIGGER broken');
  // The order to remove lies in the receiver's outbox, so that is the one to retry.
  retryOutbox(there);
  await vi.waitFor(async () => expect(await openTasks(here)).toEqual([]));
  // The old uuid has no task here any more, yet the answer still names the one it joined.
  await expectMoved();
  await vi.waitFor(async () =>
    expect(await openTasks(there)).toMatchObject([{ uuid: known, labSummary: { first: [{ value: '10' }] } }]),
  );
});

test('until the removal at its former doctor has run, a moved task is locked there alone', async () => {
  const here = testPractice();
  const [there, elsewhere] = [addDoctor(), addDoctor('30000003')];
  const fileId = await addScan(here);
  const { uuid } = (await here.ask('create-task', { source: 'scan', fileId })).task;
  // The failed delete leaves the original here and its removal waiting in the outbox.
  here.db.script(`CREATE TRIGGER broken BEFORE DELETE ON tasks BEGIN SELECT RAISE(ABORT, 'broken'); END;`);
  const move = { uuid, toDoctor: there.doctor };
  await here.ask('move-task', move);
  // A comment, a second task for the same scan, a move to a third doctor and a move back. The last
  // is refused because the uuid still exists here, where it would have to be inserted.
  for (const late of [
    here.ask('comment-task', { uuid, text: 'Trop tard' }),
    here.ask('create-task', { source: 'scan', fileId, title: 'Trop tard' }),
    here.ask('move-task', { uuid, toDoctor: elsewhere.doctor }),
    there.ask('move-task', { uuid, toDoctor: here.doctor }),
  ])
    await expect(late).rejects.toMatchObject({ code: 'task_moving' });
  await there.ask('comment-task', { uuid, text: 'Je m’en occupe' });
  // Repeating the move to the same doctor is no conflict: it returns the task there, with the
  // comment just written.
  expect((await here.ask('move-task', move)).task).toMatchObject({ uuid, commentsCount: 1 });
  here.db.script('DROP TRIGGER broken');
});

test('a result that arrives while its task is leaving follows it', async () => {
  const here = testPractice();
  const there = addDoctor();
  addPatient(here);
  await deliver(here, 11);
  const [task] = await vi.waitFor(async () => {
    const tasks = await openTasks(here);
    expect(tasks).toHaveLength(1);
    return tasks;
  });
  here.db.script(`CREATE TRIGGER broken BEFORE DELETE ON tasks BEGIN SELECT RAISE(ABORT, 'broken'); END;`);
  await here.ask('move-task', { uuid: task!.uuid, toDoctor: there.doctor });
  // New bytes for a document that is about to go would be lost: the collector tries again.
  await expect(deliver(here, 10)).rejects.toMatchObject({ code: 'task_moving' });
  await deliver(here, 10, 'b');
  // The second document is stored, but its arrival waits here for as long as the exam's task is
  // leaving.
  await vi.waitFor(() => expect(here.db.value`SELECT kind FROM outbox`).toBe('task-arrival'));
  here.db.script('DROP TRIGGER broken');
  // The receiver goes first: its entry removes the task here and notes where the exam went, which
  // the waiting arrival needs in order to follow.
  for (const { doctor, db } of [there, here]) retryOutbox({ doctor, db });
  await vi.waitFor(async () => {
    expect(await openTasks(here)).toEqual([]);
    expect(await openTasks(there)).toMatchObject([{ labSummary: { first: [{ value: '10' }] } }]);
  });
});

test('an order to remove a moved task spares the one that has come back', async () => {
  const here = testPractice();
  const there = addDoctor();
  const { uuid } = (await here.ask('create-task', { title: 'Rappeler' })).task;
  // The uuid survives the way there and back, so the row id is what tells the removed row from the
  // returned one.
  const id = here.db.value<number>`SELECT id FROM tasks`!;
  await here.ask('move-task', { uuid, toDoctor: there.doctor });
  await there.ask('move-task', { uuid, toDoctor: here.doctor });
  // A crash can leave the order behind after it has run.
  finishMove.run({ from: here.doctor, uuid, id, into: uuid, exam: null }, there);
  // finishMove found the uuid under another row id and returned before removing anything.
  expect(await openTasks(here)).toHaveLength(1);
});

test('a moved task leaves attachments in the record in which they were filed, and goes without lost ones', async () => {
  const here = testPractice();
  const there = addDoctor();
  const patient = addPatient(here);
  const { uuid } = (await here.ask('create-task', { title: 'Rappeler' })).task;
  for (const name of ['classé.pdf', 'perdu.pdf', 'joint.pdf']) {
    const fileId = await addScan(here, name);
    // There is one task here, so the SELECT needs no condition.
    here.db.run`INSERT INTO task_attachments (task_id, file_id) SELECT id, ${fileId} FROM tasks`;
    if (name === 'classé.pdf') await here.ask('move-file', { fileId, patientId: patient });
    if (name === 'perdu.pdf') await here.ask('delete-file', { fileId });
  }
  const { task } = await here.ask('move-task', { uuid, toDoctor: there.doctor });
  // The filed attachment is copied as well, and the deleted one is skipped because its file no
  // longer exists.
  expect(task.attachments).toMatchObject([{ name: 'classé.pdf' }, { name: 'joint.pdf' }]);
  // Only files without a patient are removed along with the task, so joint.pdf goes and classé.pdf
  // stays.
  expect(here.db.all`SELECT name, patient_id FROM files`).toEqual([
    { name: 'classé.pdf', patient_id: patient },
  ]);
});

test('a pile of scanned post is split among the patients of two doctors', async () => {
  const here = testPractice();
  const there = addDoctor();
  const [anna, ben] = [addPatient(here), addPatient(there, 'Ben')];
  const fileId = await addScan(here);
  const { uuid } = (await here.ask('create-task', { source: 'scan', fileId, title: 'Courrier' })).task;

  const first = { uuid, pages: [1, 2], toDoctor: here.doctor, toPatientId: anna };
  const { task, source } = await here.ask('split-scan', first);
  expect(task).toMatchObject({
    title: 'Pages 1-2 de « Courrier »',
    patient: { id: anna },
    linkedFrom: { uuid },
  });
  // Page 3 is still unfiled, which keeps the source open.
  expect(source).toMatchObject({ scanFiledPages: [1, 2], doneAt: null });
  expect((await here.ask('split-scan', first)).task.uuid).toBe(task.uuid);
  const atBen = { uuid, toDoctor: there.doctor, toPatientId: ben };
  // Pages 2 and 3 overlap with what was filed on page 2. Pages 1 and 2 were filed together, but
  // for another receiver, so this is no repetition of the first split.
  for (const pages of [[2, 3], first.pages])
    await expect(here.ask('split-scan', { ...atBen, pages })).rejects.toMatchObject({ code: 'pages_filed' });
  // As a whole, it would take Anna's pages along.
  for (const whole of [
    here.ask('move-task', atBen),
    here.ask('create-task', { source: 'scan', fileId, patientId: anna }),
  ])
    await expect(whole).rejects.toMatchObject({ code: 'task_scan_partly_filed' });

  const askForRest = () => here.ask('split-scan', { ...atBen, pages: 'rest' });
  // Both requests start before either is done. The rest is page 3, and whichever comes second must
  // get the task of the first.
  const [rest, repeated] = await Promise.all([askForRest(), askForRest()]);
  expect(rest.task).toMatchObject({ doctorCode: there.doctor, patient: { id: ben } });
  // With page 3 all pages are filed, so the source is done.
  expect(rest.source.doneAt).not.toBeNull();
  expect(repeated.task.uuid).toBe(rest.task.uuid);
  expect(await openTasks(there)).toHaveLength(1);
});
