/*
 * Exercises the task operations from the outside: each test opens a practice of its own and sends
 * operations through `ask`, then reads the result back with other operations. The small helpers
 * below create tasks, patients and scanned documents. SQL is used directly only for rows that the
 * tests need as a starting point or for a final count. Several tests depend on the order of their
 * steps, as a later expectation builds on the state that the earlier ones left.
 */
import { expect, test } from 'vitest';
import type { TaskChangeInput } from '#shared/tasks/task-changes.ts';
import { type TestDoctor, testPractice } from '../app/testing.ts';
import { closeDatabase } from '../db/doctor-databases.ts';
import { storeDocument } from '../files/files.ts';

const create = async (here: TestDoctor, input: Parameters<typeof here.ask<'create-task'>>[1]) =>
  (await here.ask('create-task', input)).task;
/**
 * All changes go into one `update-task`, so they are accepted or refused together. Separate calls
 * to this helper are separate updates.
 */
const change = async (here: TestDoctor, uuid: string, ...changes: TaskChangeInput[]) =>
  (await here.ask('update-task', { uuid, changes })).task;

/**
 * The given name also serves as the matricule, so patients within one test need different names.
 */
const addPatient = ({ db }: TestDoctor, name: string) =>
  db.run`INSERT INTO patients (title, surname, name, matricule, address)
    VALUES ('', 'Weber', ${name}, ${name}, '')`.id;

/**
 * Stored as unread, which gives the document a notice. Without a patient it belongs to nobody yet.
 */
const addScan = (here: TestDoctor, patient: number | null = null) =>
  storeDocument(here, {
    source: 'scan',
    parts: [{ name: 'courrier.pdf', bytes: Buffer.from('%PDF-1.4') }],
    patient,
    notify: 'unread',
  });

test('a window hears of changed, done and removed tasks since it last asked', async () => {
  const here = testPractice();
  const kept = await create(here, { title: 'Rappeler' });
  const done = await create(here, { title: 'Commander' });
  const first = await here.ask('list-open-tasks');
  expect(first).toMatchObject({ full: true, tasks: [{ uuid: kept.uuid }, { uuid: done.uuid }] });

  await change(here, done.uuid, { kind: 'done' });
  const added = await create(here, { title: 'Écrire' });
  // `since` is the number from the first listing, so `kept`, which hasn't changed, is missing from
  // the answer.
  const next = await here.ask('list-open-tasks', { since: first.changeNo });
  // A task that is done has left the open list, and a window hears of it as removed.
  expect(next).toMatchObject({ full: false, tasks: [{ uuid: added.uuid }], removed: [done.uuid] });
  expect(await here.ask('list-open-tasks', { since: next.changeNo })).toMatchObject({
    tasks: [],
    removed: [],
  });
  // After a restore, the database knows nothing of that number, or has used it again.
  expect(await here.ask('list-open-tasks', { since: next.changeNo + 1 })).toMatchObject({ full: true });
  // `opening` stands for the time the database has been open. Closing it makes the next answer a
  // full list, although `since` is still the latest number.
  const { changeNo: since, opening } = next;
  expect(await here.ask('list-open-tasks', { since, opening })).toMatchObject({ full: false });
  closeDatabase(here.doctor);
  expect(await here.ask('list-open-tasks', { since, opening })).toMatchObject({ full: true });
});

test('one change that is refused takes all of them back, and in bulk only its own task', async () => {
  const here = testPractice();
  const { uuid } = await create(here, { title: 'Rappeler' });
  const before = await here.ask('get-task', { uuid });
  // The title change before it would succeed alone. This one fails because no such board exists,
  // and the comparison with `before` shows that the title was taken back too.
  const toNobody: TaskChangeInput = { kind: 'column', boardUuid: 'gone' };
  await expect(change(here, uuid, { kind: 'title', title: 'Autre' }, toNobody)).rejects.toMatchObject({
    code: 'task_part_gone',
  });
  expect(await here.ask('get-task', { uuid })).toEqual(before);
  // In bulk each task stands for itself: the unknown uuid is reported in `failed`, and the known
  // one is done all the same.
  expect(
    await here.ask('change-tasks', { uuids: [uuid, 'unknown'], change: { kind: 'done' } }),
  ).toMatchObject({
    done: [uuid],
    failed: [{ uuid: 'unknown', error: 'task_gone' }],
  });
});

test('two people edit one description: each keeps his own lines, and the same line is asked about', async () => {
  const here = testPractice();
  const { uuid } = await create(here, { title: 'Rappeler', description: 'un\ndeux\ntrois' });
  // The text both people started from. Each change is compared with it line by line to find what
  // its author really touched.
  const was = 'un\ndeux\ntrois';
  await change(here, uuid, { kind: 'description', description: 'UN\ndeux\ntrois', was });
  // Its first line equals that of `was`, so it counts as untouched and the stored `UN` stays. Only
  // `TROIS` is taken over.
  await change(here, uuid, { kind: 'description', description: 'un\ndeux\nTROIS', was });
  expect((await here.ask('get-task', { uuid })).description).toBe('UN\ndeux\nTROIS');
  // Here `un` became `eins`, but the stored line is already `UN`. Neither may win silently, so the
  // change is refused.
  await expect(
    change(here, uuid, { kind: 'description', description: 'eins\ndeux\ntrois', was }),
  ).rejects.toMatchObject({ code: 'changed_meanwhile' });
});

test('a task that repeats comes back once, on its day', async () => {
  const here = testPractice();
  // Months count from 0: this is 31 January 2030, 9 o'clock local time.
  const showAt = new Date(2030, 0, 31, 9).toISOString();
  const { uuid } = await create(here, { title: 'Commander', showAt, repeat: { n: 1, unit: 'month' } });
  await change(here, uuid, { kind: 'done' });
  // Doing it a second time must not add another follower, hence the single task in the listing.
  await change(here, uuid, { kind: 'reopen' }, { kind: 'done' });
  const { tasks, counts } = await here.ask('list-open-tasks');
  // February 2030 has 28 days, so the 31st falls back to the 28th.
  expect(tasks).toMatchObject([{ linkedFromUuid: uuid, showAt: new Date(2030, 1, 28, 9).toISOString() }]);
  expect(counts).toMatchObject({ open: 0, scheduled: 1 });
  // From 28 February it goes on to 31 March, not 28 March: the repetition remembers its day of the
  // month.
  await change(here, tasks[0]!.uuid, { kind: 'done' });
  expect((await here.ask('list-open-tasks')).tasks).toMatchObject([
    { showAt: new Date(2030, 2, 31, 9).toISOString() },
  ]);
});

test('a task that is put off comes back from its new day, and one of the 31st from a short month', async () => {
  const here = testPractice();
  const at = (month: number, day: number) => new Date(2030, month, day, 9).toISOString();
  const { uuid } = await create(here, { title: 'INR', showAt: at(0, 31), repeat: { n: 1, unit: 'month' } });
  // Sends the repetition back as it was read, so that only the new date can alter its day.
  const put = async (showAt: string) => {
    const { repeat } = await here.ask('get-task', { uuid });
    await change(here, uuid, { kind: 'schedule', showAt, repeat });
    return (await here.ask('get-task', { uuid })).repeat?.day;
  };
  // The 28th is the last day of February and therefore still fits a repetition on the 31st. The
  // 1st doesn't, and becomes the new day.
  expect(await put(at(1, 28))).toBe(31);
  expect(await put(at(1, 1))).toBe(1);
  await change(here, uuid, { kind: 'done' });
  expect((await here.ask('list-open-tasks')).tasks).toMatchObject([{ showAt: at(2, 1) }]);
});

test('a repeating task that was reopened goes on, also if its next one was deleted meanwhile', async () => {
  const here = testPractice();
  const showAt = new Date(2030, 0, 31, 9).toISOString();
  const { uuid } = await create(here, { title: 'Contrôle INR', showAt, repeat: { n: 1, unit: 'month' } });
  const open = async () => (await here.ask('list-open-tasks')).tasks.map((task) => task.uuid);
  await change(here, uuid, { kind: 'done' }, { kind: 'reopen' });
  // Finishing the task created its follower, and reopening leaves that in the list. Both are open
  // now, so the task itself is filtered out.
  const [next, ...further] = (await open()).filter((each) => each !== uuid);
  expect(further).toEqual([]);
  await change(here, uuid, { kind: 'done' });
  // The follower from the first time is used again.
  expect(await open()).toEqual([next]);

  await change(here, uuid, { kind: 'reopen' });
  await here.ask('delete-task', { uuid: next! });
  await change(here, uuid, { kind: 'done' });
  // With the follower deleted, finishing the task has to create a new one, or the repetition would
  // end here.
  expect(await open()).toHaveLength(1);
});

test('a deleted task comes back neither by its repetition nor by its source', async () => {
  const here = testPractice();
  // A day in the past, so a follower would have been due long ago.
  const showAt = new Date(2020, 0, 31, 9).toISOString();
  const fileId = await addScan(here, addPatient(here, 'Anna'));
  const monthly = await create(here, { fileId, showAt, repeat: { n: 1, unit: 'month' } });
  await here.ask('delete-task', { uuid: monthly.uuid });
  expect((await here.ask('list-open-tasks')).tasks).toEqual([]);

  const ofMail = { title: 'Répondre', sourceRef: 'mail-1' };
  const first = await create(here, ofMail);
  // The same `sourceRef` gives back the existing task as long as that isn't deleted. Afterwards it
  // gets a task with a new uuid.
  expect((await create(here, ofMail)).uuid).toBe(first.uuid);
  await here.ask('delete-task', { uuid: first.uuid });
  expect((await create(here, ofMail)).uuid).not.toBe(first.uuid);
});

test('a document and its task go together: notice, patient, title', async () => {
  const here = testPractice();
  const [anna, ben] = [addPatient(here, 'Anna'), addPatient(here, 'Ben')];
  const fileId = await addScan(here);
  const { uuid } = await create(here, { source: 'scan', fileId, title: 'Lettre' });
  await change(here, uuid, { kind: 'done' });
  // Whoever gives it a new task wants it done again.
  expect(await create(here, { source: 'scan', fileId })).toMatchObject({
    ...{ uuid, title: 'Lettre', doneAt: null },
  });

  // Moving the document takes the task to the patient. The next change goes the other way, from
  // the task to the document's patient and title.
  await here.ask('move-file', { fileId, patientId: anna });
  expect(await here.ask('get-task', { uuid })).toMatchObject({
    patient: { id: anna },
    history: [{ text: expect.stringContaining('"to":"Weber Anna"') }],
  });
  await change(
    here,
    uuid,
    { kind: 'patient', patientId: ben },
    { kind: 'title', title: 'Lettre du Dr Thill' },
  );
  expect(await here.ask('get-file', { fileId })).toMatchObject({
    patient_id: ben,
    title: 'Lettre du Dr Thill',
  });

  const [notice] = await here.ask('get-notifications');
  // Reading the notice finishes the task, and reopening the task makes the notice count as new
  // again.
  await here.ask('mark-notification-read', { id: notice!.notification_id });
  expect((await here.ask('get-task', { uuid })).doneAt).not.toBeNull();
  await change(here, uuid, { kind: 'reopen' });
  expect(await here.ask('count-new-notifications')).toBe(1);
});

test('a note in the record goes with its task, unless the doctor has written into it', async () => {
  const here = testPractice();
  const [anna, ben] = [addPatient(here, 'Anna'), addPatient(here, 'Ben')];
  const notesOf = (patientId: number) => here.ask('get-consultation-data-by-patient-id', { patientId });
  const { uuid } = await create(here, { title: 'Rappeler', patientId: anna });
  await change(here, uuid, { kind: 'consultation', on: true });
  await change(here, uuid, { kind: 'patient', patientId: ben });
  expect(await notesOf(anna)).toEqual([]);

  const { consultationId } = await change(here, uuid, { kind: 'consultation', on: true });
  // The added line makes the note the doctor's own text, no longer just what the task put there.
  await here.ask('update-consultation-data', { id: consultationId!, data: { 9: 'Rappeler\nVu le 3' } });
  const changes = [{ kind: 'patient', patientId: anna }] as const;
  // The task moves to Anna and lets go of the note, which stays in Ben's record. `leavesNote`
  // tells the caller so.
  expect((await here.ask('update-task', { uuid, changes: [...changes] })).leavesNote).toBe(true);
  expect(await notesOf(ben)).toHaveLength(1);
  expect((await here.ask('get-task', { uuid })).consultationId).toBeNull();
});

test('whoever has no right to records sees the task without its document and values', async () => {
  const here = testPractice();
  const fileId = await addScan(here, addPatient(here, 'Anna'));
  const { uuid } = await create(here, { source: 'scan', fileId, description: 'Glycémie 2,4' });
  // Gives an `ask` for a second user who lacks this one right.
  const secretary = await here.userWithout('patients.profile');
  expect(await secretary('get-task', { uuid })).toMatchObject({ document: null, description: '' });
  // The AI has read the record for its comment.
  here.db.run`INSERT INTO task_comments (task_id, kind, text, created_at)
    SELECT id, 'ai', 'HbA1c 9,1 %', updated_at FROM tasks`;
  expect((await secretary('get-task', { uuid })).comments).toMatchObject([{ text: '', isHidden: true }]);
  expect((await here.ask('get-task', { uuid })).comments).toMatchObject([{ text: 'HbA1c 9,1 %' }]);
  const limited = [{ document: null, labSummary: null }];
  expect((await secretary('list-open-tasks')).tasks).toMatchObject(limited);
  // A window that has listed them with the right gets them anew once it is gone.
  const { changeNo: since, opening } = await here.ask('list-open-tasks');
  // Nothing has changed since that number, yet the task is sent again in its limited form, because
  // the number came from a listing with the right.
  expect((await secretary('list-open-tasks', { since, opening })).tasks).toMatchObject(limited);
  // Nor does she learn the text by writing over it, or by looking for it.
  const changes = [{ kind: 'description', description: 'x', was: '' } as const];
  await expect(secretary('update-task', { uuid, changes })).rejects.toMatchObject({
    code: 'permission_denied',
  });
  // `list-done-tasks` finds finished tasks only. The query also shows that case and accents don't
  // matter: `glycemie` finds `Glycémie`.
  await here.ask('update-task', { uuid, changes: [{ kind: 'done' }] });
  const found = (ask: typeof secretary) => ask('list-done-tasks', { query: 'glycemie' });
  expect([await found(secretary), await found(here.ask)]).toMatchObject([
    { tasks: [] },
    { tasks: [{ uuid }] },
  ]);
});

test('a comment is stored once with its files, and a deleted task takes them along', async () => {
  const here = testPractice();
  const { uuid } = await create(here, { title: 'Rappeler' });
  await here.ask('comment-task', { uuid, text: 'Sans réponse' });
  await expect(here.ask('comment-task', { uuid })).rejects.toMatchObject({ code: 'comment_empty' });
  expect(await here.ask('get-task', { uuid })).toMatchObject({
    commentsCount: 1,
    comments: [{ kind: 'person' }],
  });
  const fileId = await addScan(here);
  await create(here, { source: 'scan', fileId });
  const { tasks } = await here.ask('list-open-tasks');
  // The second task in the list is the one of the scan, and its document is deleted with it.
  expect(await here.ask('delete-task', { uuid: tasks[1]!.uuid })).toEqual({ deletedDocument: true });
  expect(here.db.value`SELECT count(*) FROM files`).toBe(0);
});

test('a user who leaves frees his open tasks', async () => {
  const here = testPractice();
  await here.userWithout();
  const { people } = await here.ask('get-task-context');
  const person = people.at(-1)!;
  // Tasks name a person by uuid, while `delete-user` takes the user's id, so `person` supplies
  // both.
  const { uuid } = await create(here, { title: 'Rappeler', assignee: { person: person.uuid } });
  await here.ask('delete-user', { id: person.userId });
  expect((await here.ask('get-task', { uuid })).assigneeUuid).toBeNull();
});
