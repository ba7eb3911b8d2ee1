/*
 * Checks `dispatch` and `runOperation` against a real database in an installation opened for these
 * tests. One doctor's database serves them all, so their order matters: the early ones count on
 * its having no users, and the last one signs in with a user that the test before it created. Most
 * declare a small operation of their own and run it with a variation of the shared caller.
 */
import { afterAll, beforeAll, expect, test } from 'vitest';
import { rowId, text } from '../core/calls/fields.ts';
import { DoctorCode } from '../core/data/doctor-code.ts';
import { getDbPath } from '../core/data/installation.ts';
import { operation } from '../core/operation.ts';
import { databaseOf, ensureDoctorDatabase } from '../db/doctor-databases.ts';
import { migrationContextOf } from '../db/migration-context.ts';
import { createUser } from '../users/users.ts';
import { dispatch, runOperation } from './dispatch.ts';
import { openInstallation } from './testing.ts';

const installation = openInstallation();
const doctor = DoctorCode.from('12345678');
const caller = { window: 'w', address: null, doctor, password: null as string | null };

beforeAll(() => {
  ensureDoctorDatabase(doctor, getDbPath(doctor), migrationContextOf(doctor));
});
afterAll(installation.close);

/**
 * Turns the outcome into a string, so that successes and refusals can be compared in one list. An
 * error without a code gives its message.
 */
const refusalOf = (call: Promise<unknown>) =>
  call.then(
    () => 'answered',
    (error) => error.code ?? error.message,
  );

test('an unknown name, a name of the language and a bad input are refused, the last with its field', async () => {
  expect(await refusalOf(dispatch('no-such-thing', {}, caller))).toBe('unknown_operation');
  // Every plain object inherits `constructor`, so a lookup without `Object.hasOwn` would find a
  // function here.
  expect(await refusalOf(dispatch('constructor', {}, caller))).toBe('unknown_operation');
  await expect(dispatch('set-lang', { lang: 'it' }, caller)).rejects.toMatchObject({
    code: 'invalid_input',
    detail: { field: 'lang' },
  });
});

test('a call without a doctor is refused when it asks for his data', async () => {
  const read = operation('GET settings/x', { needs: 'user', run: (_, { db }) => db.value`SELECT 1` });
  expect(await refusalOf(runOperation(read, {}, { ...caller, doctor: null }))).toBe('no_doctor');
  expect(await runOperation(read, {}, caller)).toBe(1);
});

test('nobody has a right by leaving his account', async () => {
  const save = dispatch('load-nomenclature', { text: '' }, { ...caller, doctor: null });
  expect(await refusalOf(save)).toBe('no_doctor');
});

test('a write that finds no room on the disk is refused in words that help', async () => {
  const write = operation('PUT x', {
    needs: 'user',
    run(_, { db }) {
      // SQLite doesn't lower the limit below the pages already in use, so the database simply
      // can't grow, and a million bytes don't fit.
      db.script(`PRAGMA max_page_count = 1; CREATE TABLE big AS SELECT zeroblob(1000000)`);
    },
  });
  expect(await refusalOf(runOperation(write, {}, caller))).toBe('disk_full');
  // The limit lasts as long as the connection, and later tests must be able to write their users.
  databaseOf(doctor).script('PRAGMA max_page_count = 1000000');
});

test('numbers are read from the text of an address as well', async () => {
  const show = operation('GET x/:id', {
    needs: 'user',
    input: { id: rowId, q: text('') },
    run: (input) => input,
  });
  // The text '12' becomes the number 12, and the missing `q` takes its default.
  expect(await runOperation(show, { id: '12' }, caller)).toEqual({ id: 12, q: '' });
  // An empty text must not pass as an id, although `Number('')` is 0.
  expect(await refusalOf(runOperation(show, { id: '' }, caller))).toBe('invalid_input');
});

test('one rule decides for every kind of user', async () => {
  const remove = operation('DELETE x', { needs: 'patient.delete', run: () => 'done' });
  const chat = operation('GET chat', { needs: 'chat.access', run: () => 'done' });
  const open = operation('GET name', { needs: 'nothing', run: () => 'done' });
  // Runs the three operations with one password; the results keep the order remove, chat, open.
  const outcomes = (password: string | null) =>
    Promise.all([remove, chat, open].map((one) => refusalOf(runOperation(one, {}, { ...caller, password }))));

  // Without users nobody is asked for a password, and the permission rule decides for a null user:
  // it allows the deletion but not the chat.
  expect(await outcomes(null)).toEqual(['answered', 'permission_denied', 'answered']);
  await createUser({ doctor: doctor, db: databaseOf(doctor) }, 'chef de cabinet');
  await createUser({ doctor: doctor, db: databaseOf(doctor) }, 'secrétaire');
  // From the first user on, a password is required. `open` still answers, because `authorise`
  // returns before it looks at the password.
  expect(await outcomes(null)).toEqual(['missing_user_password', 'missing_user_password', 'answered']);
  expect(await outcomes('autre')).toEqual(['invalid_user_password', 'invalid_user_password', 'answered']);
  expect(await outcomes('chef de cabinet')).toEqual(['answered', 'answered', 'answered']);
  // A valid password is not enough: the second user is recognised, but holds neither right.
  expect(await outcomes('secrétaire')).toEqual(['permission_denied', 'permission_denied', 'answered']);
});

test('a question to the practice brings every answer, and names whoever could not give one', async () => {
  const colleague = DoctorCode.from('23456789');
  ensureDoctorDatabase(colleague, getDbPath(colleague), migrationContextOf(colleague));
  // Answers with the doctor it ran for, which shows that each database was asked under its own
  // doctor.
  const whose = operation('GET whose', { needs: 'user', run: (_, call) => call.doctor });
  const everybody = operation('GET practice', {
    needs: 'user',
    run: (_, call) => call.ofPractice(whose, {}),
  });
  const password = 'chef de cabinet';
  const answers = [doctor, colleague].map((each) => ({ doctor: each, answer: each }));
  // The colleague has no users yet, so this password opens his database too.
  expect(await runOperation(everybody, {}, { ...caller, password })).toEqual({ answers, failed: [] });

  // Now the same password is unknown at the colleague's. His refusal is listed under `failed`, and
  // the first doctor's answer still arrives.
  await createUser({ doctor: colleague, db: databaseOf(colleague) }, 'somebody else');
  expect(await runOperation(everybody, {}, { ...caller, password })).toEqual({
    answers: [answers[0]],
    failed: [{ doctor: colleague, code: 'invalid_user_password' }],
  });
});
