/*
 * Tests reading and changing the people of a practice by direct calls on real databases, without
 * HTTP. Each test gets its own installation with three doctors and no users, the third doctor
 * archived. Anna is usually created first, because the first person becomes administrator and the
 * helpers ask with her password. Many results are checked by asking whom a password lets in at
 * each doctor, so that names, passwords and accounts are proved together.
 */
import { beforeEach, expect, onTestFinished, test, vi } from 'vitest';
import { localDay } from '#shared/dates.ts';
import { defaultDeniedPermissions, type Permission } from '#shared/permissions.ts';
import { openInstallation } from '../app/testing.ts';
import { DoctorCode } from '../core/data/doctor-code.ts';
import { databaseOf } from '../db/doctor-databases.ts';
import { createDoctor, deleteDoctor } from '../doctors/doctors.ts';
import { getPracticeUsers, readSignInLog } from './practice-users.ts';
import {
  addFirstSignIn,
  addPracticeSignIn,
  createPracticeUser,
  joinPracticeUsers,
  removePracticeSignIn,
  removePracticeUser,
  savePracticeUser,
  separateSignIn,
} from './practice-users-changes.ts';
import { createUser, findUserByPassword, listUsers } from './users.ts';

/**
 * The owners helper answers in this order too: index 0 is Weber, 1 is Klein, 2 the archived
 * doctor.
 */
const [weber, klein, old] = ['1', '2', '3'].map(DoctorCode.from) as [DoctorCode, DoctorCode, DoctorCode];
const both = [weber, klein];

beforeEach(() => {
  // Closes the installation after the test, whether it passed or failed.
  onTestFinished(openInstallation().close);
  createDoctor(weber, { title: 'Dr', name: 'Anna', surname: 'Weber' });
  createDoctor(klein, { title: 'Dr', name: 'Marc', surname: 'Klein' });
  // Shares the surname Klein with the second doctor, so both appear with their first names. As an
  // archived doctor he is scanned, but isn't among the active ones.
  createDoctor(old, { title: 'Dr', name: 'Paul', surname: 'Klein' }, { archived: true });
});

/** Somebody at a computer that holds these passwords. */
const as = (...passwords: string[]) => ({ address: null, passwordsAt: () => passwords });
/**
 * Holds 'anna' for every doctor. Once Anna's password changes, this caller is unknown and a test
 * has to ask with the new one.
 */
const anna = as('anna');

/**
 * The password is the name in lower case, so create('Léa') is followed by as('léa'), and
 * create('Anna') makes the caller above known.
 */
const create = (name: string, doctors: DoctorCode[] = both, deniedPermissions: Permission[] = []) =>
  createPracticeUser(anna, { name, password: name.toLowerCase(), deniedPermissions, doctors });
/**
 * Asks as Anna, so she must exist and still have her first password.
 */
const uuidOf = async (name: string) =>
  (await getPracticeUsers(anna)).people.find((person) => person.name === name)!.uuid;
/** Who a password lets in, doctor by doctor. */
const owners = (password: string) =>
  Promise.all(
    [weber, klein, old].map(async (code) => (await findUserByPassword(databaseOf(code), password))?.name),
  );
/**
 * Calls the function without the schema of the HTTP step, which would supply the empty rights;
 * hence they are given here.
 */
const save = (
  uuid: string,
  change: { name?: string; password?: string; rights?: Record<string, Permission[]> },
) => savePracticeUser(anna, { uuid, rights: {}, ...change });

test('the first person becomes administrator everywhere, and signs in at once', async () => {
  // A caller without passwords is refused only once an active doctor has users.
  expect(await getPracticeUsers(as())).toMatchObject({ firstUser: true, people: [] });
  // No doctor is chosen, yet the first person gets an account at all three, the archived one
  // included. The order is that of the scan, by short name: Dr Marc Klein, Dr Paul Klein, Dr
  // Weber.
  expect(await create('Anna', [])).toEqual({ remember: { password: 'anna', doctors: [klein, old, weber] } });
  expect(await owners('anna')).toEqual(['Anna', 'Anna', 'Anna']);

  const view = await getPracticeUsers(anna);
  // The view moves archived doctors to the end, so Paul Klein now follows Weber. Weber's surname
  // is unique and needs no first name.
  expect(view.doctors.map(({ shortName }) => shortName)).toEqual([
    'Dr Marc Klein',
    'Dr Weber',
    'Dr Paul Klein',
  ]);
  // An administrator can be removed here only because nobody else is left in the practice.
  expect(view.people).toMatchObject([{ name: 'Anna', me: true, editable: true, removable: true }]);
  // Verifiers of passwords must not get into the view.
  expect(JSON.stringify(view)).not.toContain('scrypt');
  await expect(getPracticeUsers(as())).rejects.toMatchObject({
    code: 'unknown_person',
    detail: { isMissing: true },
  });
  // A wrong password is told apart from none at all, so that a caller knows whether to ask for one
  // or to report a mistake.
  await expect(getPracticeUsers(as('x'))).rejects.toMatchObject({ detail: { isMissing: false } });
});

test('users whom each doctor had for himself become one person when name and password agree', async () => {
  // createUser writes to a single database, which gives rows that were never linked across
  // doctors.
  const at = (doctor: DoctorCode) => ({ doctor, db: databaseOf(doctor) });
  await createUser(at(weber), 'anna', { name: 'Anna' });
  await createUser(at(klein), 'klein', { name: 'Marc' });
  await createUser(at(weber), 'léa', { name: 'Léa' });
  // Differs from 'Léa' by the accent and a trailing space, which don't count in the comparison.
  // The password is the same, so both rows become one person.
  await createUser(at(klein), 'léa', { name: 'Lea ' });
  // Has Anna's password but another name, so this row stays a person of its own.
  await createUser(at(klein), 'anna', { name: 'Une autre Anna' });
  const { people } = await getPracticeUsers(as('anna', 'klein'));
  // Keys that look like whole numbers are listed in ascending order, so Weber's '1' precedes
  // Klein's '2' although Klein is scanned first.
  expect(people.map(({ name, signIns }) => [name, Object.keys(signIns)])).toEqual([
    ['Anna', [weber]],
    ['Lea', [weber, klein]],
    ['Marc', [klein]],
    ['Une autre Anna', [klein]],
  ]);
});

test('a secretary is added with her rights, and may not change anybody', async () => {
  await create('Anna');
  expect(await create('Léa', [weber], ['invoice.delete'])).toEqual({});
  const lea = as('léa');
  const seen = await getPracticeUsers(lea);
  // The other two doctors have Anna as a user and don't know 'léa', so they are hidden from this
  // caller.
  expect(seen.doctors.map(({ code, admin }) => [code, admin])).toEqual([[weber, false]]);
  expect(seen.people.map(({ name, editable }) => [name, editable])).toEqual([
    ['Anna', false],
    ['Léa', false],
  ]);
  const [, own] = seen.people;
  expect(own?.signIns[weber]?.deniedPermissions).toEqual(['invoice.delete']);

  const { uuid } = own!;
  // Kept as functions, so that each call starts only when its turn comes and its rejection is
  // awaited at once. Several concern Léa herself: without being an administrator she can't change
  // even her own name.
  for (const attempt of [
    () => createPracticeUser(lea, { name: 'Max', password: 'max', deniedPermissions: [], doctors: [weber] }),
    () => savePracticeUser(lea, { uuid, name: 'Chef', rights: {} }),
    () => savePracticeUser(lea, { uuid, rights: { [weber]: [] } }),
    () => addPracticeSignIn(lea, { uuid, doctor: klein }),
    () => removePracticeSignIn(lea, { uuid, doctor: weber }),
    () => removePracticeUser(lea, uuid),
    () => separateSignIn(lea, { uuid, doctor: weber, password: 'neu' }),
    () => joinPracticeUsers(lea, { uuid, otherUuid: seen.people[0]!.uuid, passwordOf: uuid }),
    () => readSignInLog(lea, weber, localDay()),
  ]) {
    await expect(attempt()).rejects.toThrow('permission_denied');
  }
});

test('nobody gets the password of somebody else, and a changed one holds everywhere', async () => {
  await create('Anna');
  await create('Léa', [weber]);
  await expect(save(await uuidOf('Léa'), { password: 'anna' })).rejects.toThrow('password_in_use');
  await expect(save(await uuidOf('Léa'), { password: '  ' })).rejects.toThrow('password_blank');
  expect(await save(await uuidOf('Anna'), { password: 'neuf' })).toEqual({
    passwordChanges: [{ from: 'anna', to: 'neuf' }],
  });
  // The archived doctor's account changes as well, or the old password would still open it.
  expect(await owners('neuf')).toEqual(['Anna', 'Anna', 'Anna']);
  expect(await owners('anna')).toEqual([undefined, undefined, undefined]);
});

test('a change that one database refused is told, and made up for by itself', async () => {
  await create('Anna');
  await create('Léa');
  databaseOf(klein).script(
    `CREATE TRIGGER stuck BEFORE UPDATE ON users BEGIN SELECT RAISE(ABORT, 'no'); END`,
  );
  const lea = await uuidOf('Léa');
  // Only these two are replaced, so the retry waits for the test while dates and other timers stay
  // real.
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] });
  // The refusal names just the doctor where the write failed. Weber's database has its own
  // transaction and keeps the new name.
  await expect(save(lea, { name: 'Léa Thill' })).rejects.toMatchObject({
    code: 'done_later',
    detail: { doctors: 'Dr Marc Klein' },
  });
  expect(await owners('léa')).toEqual(['Léa Thill', 'Léa', undefined]);

  // The first retry meets the trigger and fails again. The second comes after the trigger is
  // dropped and succeeds.
  await vi.advanceTimersToNextTimerAsync();
  databaseOf(klein).script('DROP TRIGGER stuck');
  await vi.advanceTimersToNextTimerAsync();
  vi.useRealTimers();
  expect(await owners('léa')).toEqual(['Léa Thill', 'Léa Thill', undefined]);
  const renamed = async () =>
    (await readSignInLog(anna, weber, localDay())).filter(({ action }) => action === 'userRenamed');
  // The log is written without being awaited, hence the polling. One entry shows that Klein's
  // retries left no further trace at Weber.
  await expect.poll(renamed).toHaveLength(1);
});

test('an administrator keeps his rights, but for those that he may be refused', async () => {
  await create('Anna');
  const uuid = await uuidOf('Anna');
  // Of the two, an administrator can be refused only 'chat.access'; 'settings.access' is dropped
  // without an error.
  await save(uuid, { rights: { [weber]: ['settings.access', 'chat.access'] } });
  const [person] = (await getPracticeUsers(anna)).people;
  expect(person?.signIns[weber]?.deniedPermissions).toEqual(['chat.access']);
  await create('Léa');
  // With Léa still there, Anna isn't the last person, so as administrator she can't be removed.
  // After Léa she can, and the practice is back at its first user.
  await expect(removePracticeUser(anna, uuid)).rejects.toThrow('person_is_admin');
  await removePracticeUser(anna, await uuidOf('Léa'));
  await removePracticeUser(anna, uuid);
  expect(await getPracticeUsers(as())).toMatchObject({ firstUser: true });
});

test('a sign-in is given and taken; a new doctor gets the administrator of the practice', async () => {
  await create('Anna');
  await create('Léa', [weber]);
  const uuid = await uuidOf('Léa');
  await addPracticeSignIn(anna, { uuid, doctor: klein });
  expect(await owners('léa')).toEqual(['Léa', 'Léa', undefined]);
  const given = (await getPracticeUsers(anna)).people.find((person) => person.uuid === uuid)?.signIns[klein];
  // Léa was created without refused rights at Weber, yet the account added later starts with the
  // defaults.
  expect(given?.deniedPermissions).toEqual(defaultDeniedPermissions);
  await removePracticeSignIn(anna, { uuid, doctor: weber });
  expect(await owners('léa')).toEqual([undefined, 'Léa', undefined]);

  const fourth = DoctorCode.from('4');
  createDoctor(fourth, { title: 'Dr', name: 'Eva', surname: 'Roth' });
  // Nobody gave Anna this account: creating the doctor brought it, with her password and
  // administrator rights.
  expect(await findUserByPassword(databaseOf(fourth), 'anna')).toMatchObject({ isAdmin: true });
});

test('work for one more doctor brings no right that somebody is refused wherever he works', async () => {
  const [roth, lux] = ['4', '5'].map(DoctorCode.from) as [DoctorCode, DoctorCode];
  await create('Anna');
  for (const doctor of [roth, lux]) createDoctor(doctor, { title: 'Dr', name: 'Eva', surname: doctor });
  // Creating the doctor gave him Anna as a user; addFirstSignIn is for a doctor without users.
  databaseOf(roth).run`DELETE FROM users`;
  await create('Léa', [weber], ['patients.profile', 'settings.access']);
  const uuid = await uuidOf('Léa');
  const refusedAt = (doctor: DoctorCode) =>
    listUsers(databaseOf(doctor)).find(({ practiceUserUuid }) => practiceUserUuid === uuid)
      ?.deniedPermissions;

  await addPracticeSignIn(anna, { uuid, doctor: klein });
  await addFirstSignIn(anna, { uuid, doctor: roth });
  // So far Léa is refused both rights at every doctor she works for, so each new account adds both
  // to the defaults.
  for (const doctor of [klein, roth])
    expect(refusedAt(doctor)).toEqual([...defaultDeniedPermissions, 'patients.profile', 'settings.access']);

  // From here Klein allows 'patients.profile'. That right is no longer refused everywhere, so at
  // the fifth doctor only 'settings.access' is added to the defaults.
  await save(uuid, { rights: { [klein]: ['settings.access'] } });
  await addPracticeSignIn(anna, { uuid, doctor: lux });
  expect(refusedAt(lux)).toEqual([...defaultDeniedPermissions, 'settings.access']);
});

test('a doctor who returns has today’s people, with today’s passwords', async () => {
  await create('Anna');
  await create('Léa', both, ['settings.access']);
  await create('Tom');
  await createUser({ doctor: klein, db: databaseOf(klein) }, 'own', { name: 'Eva' });
  // He may have been dismissed too, and Anna can give him a new password.
  databaseOf(klein).run`UPDATE users SET is_admin = 1 WHERE name = 'Tom'`;
  const rightsOf = () => listUsers(databaseOf(klein)).map(({ deniedPermissions }) => deniedPermissions);
  // Recorded before the doctor is deleted, to compare with what his users may do after he returns.
  const rights = rightsOf();
  deleteDoctor({ doctor: klein, db: databaseOf(klein) });
  await removePracticeUser(anna, await uuidOf('Tom'));
  await save(await uuidOf('Léa'), { name: 'Léa Thill', password: 'neuf' });
  // Comes last of the three, because uuidOf and save ask with 'anna', which opens nothing after
  // this.
  await save(await uuidOf('Anna'), { password: 'changé' });

  createDoctor(klein, { title: 'Dr', name: 'Marc', surname: 'Klein' });
  // Index 1 is Klein, the doctor who returned. Old passwords must not open his accounts again,
  // neither those changed or removed meanwhile nor Eva's, who was known to him alone.
  for (const former of ['anna', 'léa', 'tom', 'own']) expect((await owners(former))[1]).toBe(undefined);
  expect([(await owners('changé'))[1], (await owners('neuf'))[1]]).toEqual(['Anna', 'Léa Thill']);
  expect(rightsOf()).toEqual(rights);
  const { people } = await getPracticeUsers(as('changé'));
  const tom = people.find(({ name }) => name === 'Tom')!;
  // Tom's row came back without a usable password, so Anna can let him in again by setting one.
  await savePracticeUser(as('changé'), { uuid: tom.uuid, rights: {}, password: 'de retour' });
  expect((await owners('de retour'))[1]).toBe('Tom');
});

test('two people become one, and one account another person again', async () => {
  await create('Anna');
  await create('Léa', [weber]);
  await create('Thill', [klein]);
  await create('Max');
  const [lea, thill, max] = [await uuidOf('Léa'), await uuidOf('Thill'), await uuidOf('Max')];
  // Léa and Max both have an account at Weber, and a person can have only one at a doctor.
  await expect(joinPracticeUsers(anna, { uuid: lea, otherUuid: max, passwordOf: lea })).rejects.toMatchObject(
    {
      code: 'people_overlap',
      detail: { doctor: 'Dr Weber' },
    },
  );
  // The uuid and name stay Léa's, while the password is Thill's. It opens both accounts
  // afterwards, Weber's included, where Léa had her own.
  await joinPracticeUsers(anna, { uuid: lea, otherUuid: thill, passwordOf: thill });
  expect(await owners('thill')).toEqual(['Léa', 'Léa', undefined]);

  const separate = (password: string) => separateSignIn(anna, { uuid: lea, doctor: klein, password });
  // Léa's account at Weber keeps 'thill', so the account that is split off needs a different
  // password even though it had this one.
  await expect(separate('thill')).rejects.toThrow('password_in_use');
  await separate('seul');
  // The separated account keeps the name Léa, but the two passwords now open one doctor each.
  expect(await owners('seul')).toEqual([undefined, 'Léa', undefined]);
  expect(await owners('thill')).toEqual(['Léa', undefined, undefined]);
});
