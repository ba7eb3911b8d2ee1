/*
 * Drives the course operations through the same named calls that clients use, on a fresh practice
 * for each test. The tests cover what saving a prescription keeps, the way of a course from title
 * to replacement and back, refusals over HTTP, the stored connection password, and how report
 * texts are emptied. Refusals are recognised by their code, so renaming a code breaks these tests.
 */
import { expect, test } from 'vitest';
import { addDays, localDay } from '#shared/dates.ts';
import { startTestServer } from '../../server/testing.ts';
import { authorisedCourse, dietitianPractice, typedOrdonnance } from '../testing.ts';

/**
 * The lists are copied, so a change to them here can't reach the shared fixture.
 */
const asTyped = {
  ...typedOrdonnance,
  pathologies: [...typedOrdonnance.pathologies],
  actes: [...typedOrdonnance.actes],
};

// Unusable input is dropped or trimmed, not refused. Of the six pathologies the repeated EX1 and
// the unknown XX go, and EX4 falls away after three are kept. The count 9.7 comes back as 1, and
// an accident date that is no date becomes empty.
test('a typed prescription keeps what is usable', async () => {
  const { ask } = dietitianPractice();
  const { id, status, actes, type } = await ask('create-healthnet-ordonnance', { patientId: 1 });
  expect({ status, type, acts: actes.length }).toEqual({ status: 'draft', type: 'TI', acts: 3 });
  const saved = await ask('save-healthnet-ordonnance', {
    ...asTyped,
    id,
    pathologies: ['EX1', 'EX1', 'XX', 'EX2', 'EX3', 'EX4'],
    actes: [
      { code: 'ZD11', count: 9.7 },
      { code: 'XX99', count: 2 },
    ],
    accident: { number: ' u123456789 ', date: 'yesterday' },
  });
  expect(saved).toMatchObject({
    status: 'draft',
    prescriberCode: '90000034',
    pathologies: ['EX1', 'EX2', 'EX3'],
    actes: [{ code: 'ZD11', count: 1 }],
    accident: { number: 'U123456789', date: '' },
  });
});

test('a title that was typed in opens a course, whose end can bring its replacement', async () => {
  const practice = dietitianPractice();
  const { ask } = practice;
  const course = await authorisedCourse(practice);
  expect(course).toMatchObject({
    status: 'ok',
    source: 'titre',
    reply: { titre: 'DIE202601010001', taux: 88 },
  });
  // A course with the status ok is no longer editable, even for its unchanged fields.
  await expect(ask('save-healthnet-ordonnance', { ...asTyped, id: course.id })).rejects.toMatchObject({
    code: 'healthnet:locked',
  });
  // The end of a replaced course may be today but not later, so tomorrow is refused first and the
  // course is still open for the next call.
  const today = localDay();
  await expect(
    ask('finish-healthnet-course', { id: course.id, mode: 'replaced', date: addDays(today, 1) }),
  ).rejects.toMatchObject({ code: 'healthnet:date' });
  const { ordonnance, replacement } = await ask('finish-healthnet-course', {
    id: course.id,
    mode: 'replaced',
    date: today,
  });
  expect(ordonnance).toMatchObject({ status: 'done', invalidation: { mode: 'replaced', date: today } });
  expect(replacement).toMatchObject({
    status: 'draft',
    date: today,
    type: 'TI',
    actes: course.actes,
    reply: null,
  });
  // Reopening takes back the end of the course but not its replacement, which is why the patient
  // has two prescriptions afterwards.
  expect(await ask('reopen-healthnet-course', { id: course.id })).toMatchObject({
    status: 'ok',
    invalidation: null,
  });
  const { ordonnances, billerCode } = await ask('get-healthnet-patient', { patientId: 1 });
  expect([ordonnances.length, billerCode]).toEqual([2, '39000012']);
});

test('another program reads a refusal as a HealthNet code', async () => {
  const { doctors, stop } = await startTestServer();
  const { port, token } = doctors[0];
  const answer = await fetch(`http://127.0.0.1:${port}/api/healthnet/ordonnance-class`, {
    method: 'POST',
    headers: { authorization: token, 'content-type': 'application/json' },
    body: '{"id": 5}',
  });
  expect([answer.status, await answer.json()]).toEqual([
    422,
    expect.objectContaining({ error: 'healthnet:notFound' }),
  ]);
  await stop();
});

// An empty password means "keep the stored one", which holds while the server is the same. Naming
// port 22 and another folder keeps it; changing sftp to ftp loses it.
test('the password is asked for again when the server is another one', async () => {
  const { ask } = dietitianPractice();
  const typed = { server: 'sftp://cns.example/in', username: 'die', password: 'secret' };
  expect(await ask('save-healthnet-connection', typed)).toMatchObject({
    hasPassword: true,
    associationCode: '',
  });
  const withoutPassword = { ...typed, password: '', associationCode: '12-345-678-9' };
  expect(
    await ask('save-healthnet-connection', { ...withoutPassword, server: 'sftp://cns.example:22/out' }),
  ).toMatchObject({ hasPassword: true, associationCode: '12345678' });
  expect(
    await ask('save-healthnet-connection', { ...withoutPassword, server: 'ftp://cns.example/in' }),
  ).toMatchObject({ hasPassword: false });
});

test('a report keeps a proposed text out that was taken out, and what was never proposed can still come', async () => {
  const practice = dietitianPractice();
  const { id } = await authorisedCourse(practice);
  const save = async (values: Record<string, string>, emptied?: string[]) =>
    (await practice.ask('save-healthnet-report', { id, kind: 'rap1', values, emptied })).reports.rap1;
  // An empty text alone leaves no trace, while a field named as emptied is stored as empty. A
  // later text replaces that mark. The last call names no emptied fields, so its empty text is
  // stored as it came.
  expect(await save({ poids: '80', assoc: '' }, [])).toEqual({ poids: '80' });
  expect(await save({ poids: '80' }, ['assoc'])).toEqual({ poids: '80', assoc: '' });
  expect(await save({ poids: '80', assoc: 'Asthme' }, [])).toEqual({ poids: '80', assoc: 'Asthme' });
  // Another program names nothing.
  expect(await save({ assoc: '' })).toEqual({ assoc: '' });
});
