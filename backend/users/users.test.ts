/*
 * Covers creating users, finding them by password, the shared hashing method and the changing of
 * denied rights, on two doctors' databases of one installation. The tests build on each other and
 * must run in order: the first creates the administrator " chef " and the user "aide", whom the
 * later ones address as id 2. Some calls go straight to the functions, others through dispatch,
 * where the caller's rights count too.
 */
import { afterAll, beforeAll, expect, test } from 'vitest';
import { dispatch } from '../app/dispatch.ts';
import { openInstallation } from '../app/testing.ts';
import { DoctorCode } from '../core/data/doctor-code.ts';
import { getDbPath } from '../core/data/installation.ts';
import type { DoctorData } from '../core/database.ts';
import { ensureDoctorDatabase } from '../db/doctor-databases.ts';
import { testMigrationContext } from '../db/testing.ts';
import { createUser, findUserByPassword, isPasswordInUse } from './users.ts';

const installation = openInstallation();
let weber: DoctorData;
let klein: DoctorData;

beforeAll(() => {
  [weber, klein] = ['1', '2'].map(DoctorCode.from).map((doctor) => {
    return { doctor, db: ensureDoctorDatabase(doctor, getDbPath(doctor), testMigrationContext) };
  }) as [DoctorData, DoctorData];
});
afterAll(installation.close);

test('the first user is an administrator; those after him start without the delicate rights', async () => {
  // Refused before anything is written, so the next user is still the first one.
  await expect(createUser(weber, '   ')).rejects.toThrow('Password is required');
  // The password keeps its spaces, as trimming only serves the check for emptiness. The blank name
  // becomes null, and the denied list is ignored for a first user.
  const first = await createUser(weber, ' chef ', { deniedPermissions: ['chat.access'], name: '  ' });
  expect(first).toMatchObject({ isAdmin: true, deniedPermissions: [], name: null });
  const second = await createUser(weber, 'aide', {
    deniedPermissions: ['settings.access', 'invoice.delete'],
  });
  // The order is part of the check: the rights asked for come first, then the defaults, with
  // duplicates dropped.
  expect(second).toMatchObject({
    isAdmin: false,
    deniedPermissions: [
      ...['settings.access', 'invoice.delete', 'chat.access', 'email.access', 'data.exchange'],
      ...['patient.delete', 'tasks.boards', 'tasks.ai_instructions', 'tasks.new_results'],
    ],
  });
  const found = await Promise.all(
    [' chef ', 'chef', 'aide'].map((typed) => findUserByPassword(weber.db, typed)),
  );
  expect(found.map((user) => user?.id)).toEqual([first.id, undefined, second.id]);
});

test('a practice hashes all passwords with one salt, and no two people get the same', async () => {
  const guest = await createUser(klein, 'invité');
  const saltOf = ({ db }: DoctorData) => db.value<string>`SELECT password FROM users`!.split('$')[4];
  // Klein's database had no user yet, so practiceMethod went on to the other doctors and took the
  // method of Weber's first password.
  expect(saltOf(klein)).toBe(saltOf(weber));
  // Nobody in Weber's own database has this password; the match comes from Klein's.
  expect(await isPasswordInUse(weber, 'invité', null)).toBe(true);
  expect(await isPasswordInUse(weber, 'invité', guest.practiceUserUuid)).toBe(false);

  const ask = (call: string, input: object, password: string) =>
    dispatch(call, input, { window: 'w', address: null, doctor: weber.doctor, password }).catch(
      (error) => error.code,
    );
  expect(await ask('create-user', { password: 'invité' }, ' chef ')).toBe('password_in_use');
  expect(await ask('update-user-password', { id: 2, password: ' chef ' }, ' chef ')).toBe('password_in_use');
  expect(await ask('update-user-password', { id: 2, password: 'neuf' }, 'aide')).toBe('permission_denied');
  // Both calls start before either is awaited. Unless one waits for the other, both could find the
  // password free and store it.
  const both = ['jumeau', 'jumeau'].map((password) => ask('create-user', { password }, ' chef '));
  expect(await Promise.all(both)).toEqual([expect.objectContaining({ id: 3 }), 'password_in_use']);
});

test('a workstation that doesn’t know the newer rights leaves them as they are', async () => {
  const from = (address: string | null) => ({
    window: null,
    address,
    doctor: weber.doctor,
    password: ' chef ',
  });
  const deniedAfter = async (denied: string[], address: string | null) => {
    await dispatch('update-user-permissions', { id: 2, deniedPermissions: denied }, from(address));
    return (await findUserByPassword(weber.db, 'aide'))?.deniedPermissions;
  };
  // The list names none of the three tasks rights, so those that aide was already denied stay. The
  // other old denials, such as settings.access, are replaced.
  expect(await deniedAfter(['chat.access'], '10.0.0.7')).toEqual([
    ...['chat.access', 'tasks.boards', 'tasks.ai_instructions', 'tasks.new_results'],
  ]);
  // Naming one tasks right shows that the workstation knows them, so the list is taken literally
  // and the other two denials go.
  expect(await deniedAfter(['tasks.boards'], '10.0.0.7')).toEqual(['tasks.boards']);
  // Without an address even an empty list is taken literally.
  expect(await deniedAfter([], null)).toEqual([]);
});
