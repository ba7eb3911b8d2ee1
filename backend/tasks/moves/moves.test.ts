import { expect, test, vi } from 'vitest';
import { resultFiles } from '#stand-ins/lab-program.ts';
import { addDoctor, type TestDoctor, testPractice } from '../../app/testing.ts';
import { pdfFromTextPages, storeDocument } from '../../files/files.ts';
import { saveRegiboxFileFromClient } from '../../labs/inbox/save-delivery.ts';

const ELISE = { matricule: '1985031512345' };
const addPatient = ({ db }: TestDoctor, name = 'Élise') =>
  db.run`INSERT INTO patients (title, surname, name, matricule, address)
    VALUES ('', 'Müller', ${name}, ${name === 'Élise' ? ELISE.matricule : name}, '')`.id;

async function deliver(here: TestDoctor, value: number) {
  const { pdf, xml } = resultFiles({ ...ELISE, value });
  await saveRegiboxFileFromClient(here, {
    document: { name: 'a.pdf', type: 'pdf', bytes: pdf },
    xml: { name: 'a.xml', bytes: xml },
    contentType: 1,
  });
}
const openTasks = async (here: TestDoctor) => (await here.ask('list-open-tasks')).tasks;

test('a task goes to a colleague and back with all that hangs on it, and its exam follows', async () => {
  const here = testPractice();
  const there = addDoctor();
  const [patient, thePatientThere] = [addPatient(here), addPatient(there)];
  await deliver(here, 11);
  const [task] = await vi.waitFor(async () => {
    const tasks = await openTasks(here);
    expect(tasks).toMatchObject([{ patient: { id: patient }, labSummary: { count: 1 } }]);
    return tasks;
  });
  const { uuid } = task!;
  await here.ask('comment-task', { uuid, text: 'À voir' });
  const move = { uuid, toDoctor: there.doctor, toPatientId: thePatientThere };
  await here.ask('move-task', move);
  expect((await here.ask('move-task', move)).task.uuid).toBe(uuid);

  expect(await openTasks(here)).toEqual([]);
  expect(here.db.value`SELECT count(*) FROM files`).toBe(0);
  expect(await there.ask('get-task', { uuid })).toMatchObject({
    patient: { id: thePatientThere },
    document: { missing: false, childType: 'xml' },
    comments: [{ text: 'À voir' }],
    moving: false,
  });

  await deliver(here, 10);
  await vi.waitFor(async () => {
    expect(await openTasks(here)).toEqual([]);
    expect(await openTasks(there)).toMatchObject([{ uuid, labSummary: { first: [{ value: '10' }] } }]);
  });
  await there.ask('move-task', { uuid, toDoctor: here.doctor, toPatientId: patient });
  expect(await openTasks(here)).toMatchObject([{ uuid, patient: { id: patient }, commentsCount: 1 }]);
  await deliver(here, 9);
  await vi.waitFor(async () => expect(await openTasks(here)).toHaveLength(1));
});

test('until the removal at its former doctor has run, a moved task is locked there', async () => {
  const here = testPractice();
  const there = addDoctor();
  const { uuid } = (await here.ask('create-task', { title: 'Rappeler' })).task;
  here.db.script(`CREATE TRIGGER broken BEFORE DELETE ON tasks BEGIN SELECT RAISE(ABORT, 'broken'); END;`);
  await here.ask('move-task', { uuid, toDoctor: there.doctor });
  await expect(here.ask('comment-task', { uuid, text: 'Trop tard' })).rejects.toMatchObject({
    code: 'task_moving',
  });
  here.db.script('DROP TRIGGER broken');
});

test('a pile of scanned post is split among the patients of two doctors', async () => {
  const here = testPractice();
  const there = addDoctor();
  const [anna, ben] = [addPatient(here), addPatient(there, 'Ben')];
  const bytes = await pdfFromTextPages([['un'], ['deux'], ['trois']]);
  const fileId = await storeDocument(here, { source: 'scan', parts: [{ name: 'courrier.pdf', bytes }] });
  const { uuid } = (await here.ask('create-task', { source: 'scan', fileId, title: 'Courrier' })).task;

  const first = { uuid, pages: [1, 2], toDoctor: here.doctor, toPatientId: anna };
  const { task, source } = await here.ask('split-scan', first);
  expect(task).toMatchObject({
    title: 'Pages 1-2 de « Courrier »',
    patient: { id: anna },
    linkedFrom: { uuid },
  });
  expect(source).toMatchObject({ scanFiledPages: [1, 2], doneAt: null });
  expect((await here.ask('split-scan', first)).task.uuid).toBe(task.uuid);
  await expect(here.ask('split-scan', { ...first, pages: [2, 3] })).rejects.toMatchObject({
    code: 'pages_filed',
  });

  const rest = await here.ask('split-scan', {
    uuid,
    pages: 'rest',
    toDoctor: there.doctor,
    toPatientId: ben,
  });
  expect(rest.task).toMatchObject({ doctorCode: there.doctor, patient: { id: ben } });
  expect(rest.source.doneAt).not.toBeNull();
  expect(await openTasks(there)).toHaveLength(1);
});
