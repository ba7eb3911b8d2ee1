/*
 * Drives sign-in through `dispatch` against the databases of three doctors, two of whom have a
 * user with the same password while the third has none. Most tests act on the window `w`, and its
 * session, the remembered passwords and the databases carry over from one test to the next, so
 * their order matters. `openDoctor` sends the password of the window's current session along,
 * which is how one typed for one doctor can open another.
 */
import fs from 'node:fs';
import { syncBuiltinESMExports } from 'node:module';
import { afterAll, beforeAll, expect, onTestFinished, test, vi } from 'vitest';
import type { Desktop } from '#desktop/desktop.ts';
import { dispatch, runCall } from '../app/dispatch.ts';
import { openInstallation } from '../app/testing.ts';
import { DoctorCode } from '../core/data/doctor-code.ts';
import {
  getDbPath,
  getStoredUserPassword,
  setDoctorName,
  setStoredUserPassword,
} from '../core/data/installation.ts';
import { setDesktop } from '../core/processes/desktop.ts';
import { databaseOf, ensureDoctorDatabase } from '../db/doctor-databases.ts';
import { testMigrationContext } from '../db/testing.ts';
import { createDoctor } from '../doctors/doctors.ts';
import { createUser, findUserByPassword, setUserName } from '../users/users.ts';
import { watchSessionUsers } from './session-users.ts';
import { forgetWindow, sessionOf } from './sessions.ts';

const installation = openInstallation();
const [weber, klein, open] = ['1', '2', '3'].map(DoctorCode.from) as [DoctorCode, DoctorCode, DoctorCode];

beforeAll(async () => {
  // Only the secure storage is provided, hence the cast. Code that reaches for another part of the
  // desktop finds it undefined.
  setDesktop({ secure: testMigrationContext.secure } as Desktop);
  for (const doctor of [weber, klein, open]) {
    setDoctorName(`Dr ${doctor}`, doctor);
    ensureDoctorDatabase(doctor, getDbPath(doctor), testMigrationContext);
  }
  // The two accounts share a name and a password but live in separate databases, so opening the
  // second doctor shows that the password carries over.
  await createUser({ doctor: weber, db: databaseOf(weber) }, 'partout', { name: 'Léa' });
  await createUser({ doctor: klein, db: databaseOf(klein) }, 'partout', { name: 'Léa' });
});
afterAll(installation.close);

/** What became of opening a doctor's account in the window: its user's name, or the refusal. */
async function openDoctor(doctor: DoctorCode, input: object = {}): Promise<string | null | undefined> {
  // After `forgetWindow` this is null, so an account can then open only by a typed or a remembered
  // password, or if it has no users.
  const { password } = sessionOf('w');
  const caller = { window: 'w', address: null, doctor: null, password };
  return dispatch('open-doctor', { doctor, ...input }, caller).then(
    () => sessionOf('w').user?.userName ?? null,
    (error) => error.code,
  );
}

test('a doctor without users opens at once, another asks for a password', async () => {
  expect(await openDoctor(open)).toBe(null);
  expect(await openDoctor(weber)).toBe('missing_user_password');
  expect(await openDoctor(weber, { password: 'autre' })).toBe('invalid_user_password');
  // Neither refusal touched the session: the window still has the doctor who opened first.
  expect(sessionOf('w').doctor).toBe(open);
});

test('a password typed for one doctor opens the others, also from the next day on when remembered', async () => {
  expect(await openDoctor(weber, { password: 'partout', remember: true })).toBe('Léa');
  expect(await openDoctor(klein)).toBe('Léa');
  // Drops the password held in memory, so the next opening depends on the remembered one.
  forgetWindow('w');
  expect(await openDoctor(klein)).toBe('Léa');
});

test('whoever typed his password stays known once he leaves the account, and nobody is by a remembered one', async () => {
  const whoTyped = async () =>
    Object(
      await dispatch('get-installation', {}, { window: 'w', address: null, doctor: null, password: null }),
    ).person;
  await openDoctor(weber, { password: 'partout', remember: true });
  const lea = sessionOf('w').user!.userUuid;
  await dispatch('leave-doctor', {}, { window: 'w', address: null, doctor: weber, password: 'partout' });
  expect(await whoTyped()).toBe(lea);
  // This doctor has no users, so the session gets no user, yet the person who typed a password
  // before stays known.
  await openDoctor(open);
  expect(await whoTyped()).toBe(lea);
  forgetWindow('w');
  // The elements are evaluated from left to right, so the second asks once the account is open.
  // Léa is its user, but nobody has typed a password since the window was forgotten.
  expect([await openDoctor(weber), await whoTyped()]).toEqual(['Léa', null]);
});

test('a remembered password that no longer fits is forgotten, and the others are tried', async () => {
  // Only this doctor's entry is wrong. `weber` still has `partout` remembered from the tests
  // above, and that opens this account too.
  setStoredUserPassword(klein, 'ancien');
  forgetWindow('w');
  expect(await openDoctor(klein)).toBe('Léa');
  // The password that worked isn't stored in place of the wrong one.
  expect(getStoredUserPassword(klein)).toBe(null);
});

test('a full disk keeps nobody out', async () => {
  vi.spyOn(console, 'error').mockImplementation(() => {});
  vi.spyOn(fs, 'fsyncSync').mockImplementation(() => {
    throw Object.assign(new Error('full'), { code: 'ENOSPC' });
  });
  // Modules that import `fsyncSync` by name don't notice a changed property of `fs`. This call
  // carries the mock over to them, and the one after the restore brings the real function back.
  syncBuiltinESMExports();
  onTestFinished(() => {
    vi.restoreAllMocks();
    syncBuiltinESMExports();
  });
  expect(await openDoctor(weber, { password: 'partout', remember: false })).toBe('Léa');
});

test('of two doctors chosen one after the other, the second opens, also when the first answers last', async () => {
  // The second call starts without waiting for the first. `x` is nobody's password, but a doctor
  // without users opens all the same.
  await Promise.all([openDoctor(weber, { password: 'partout' }), openDoctor(open, { password: 'x' })]);
  expect(sessionOf('w').doctor).toBe(open);
});

test('new rights hold at once in the windows of the person who gets them', async () => {
  // Nothing ends this subscription, so it also refreshes the sessions of the tests below.
  watchSessionUsers({ runCall });
  await openDoctor(weber, { password: 'partout' });
  const practice = { doctor: weber, db: databaseOf(weber) };
  setUserName(practice, sessionOf('w').user!.userId!, 'Léa Thill');
  // The refresh runs by itself after the change is announced and checks the password again first,
  // so the new name appears only after a while.
  await expect.poll(() => sessionOf('w').user?.userName).toBe('Léa Thill');
});

test('whoever changes a colleague’s password stays himself, also where hers is remembered', async () => {
  for (const doctor of [weber, klein]) createDoctor(doctor, { title: 'Dr', name: 'X', surname: doctor });
  const ask = (name: string, input: object) =>
    dispatch(name, input, { window: 'w', address: null, ...sessionOf('w') });
  await openDoctor(weber, { password: 'partout' });
  await ask('create-practice-user', { name: 'Max', password: 'max', doctors: [weber, klein] });
  // Max's password is remembered for `klein` while the window's session holds Léa's. The change to
  // `neuf` must replace the first and leave the second, which `replacePassword` achieves by
  // comparing each with the old password.
  setStoredUserPassword(klein, 'max');
  const { practiceUserUuid: uuid } = (await findUserByPassword(databaseOf(klein), 'max'))!;
  await ask('save-practice-user', { uuid, password: 'neuf' });
  expect(await findUserByPassword(databaseOf(klein), 'neuf')).toMatchObject({ name: 'Max' });
  expect(sessionOf('w').password).toBe('partout');
});

test('signing out in one window leaves the person’s other windows signed in', async () => {
  // Reads the session anew for each call, so that a call after the sign-in carries the password
  // and doctor which that left behind.
  const callerIn = (window: string) => ({ window, address: null, ...sessionOf(window) });
  for (const window of ['w', 'v'])
    await dispatch('open-doctor', { doctor: weber, password: 'partout' }, callerIn(window));
  const people = await dispatch('get-signed-in-people', {}, callerIn('w'));
  const { key } = (people as { key: string; isHere: boolean }[]).find(({ isHere }) => isHere)!;
  await dispatch('sign-out', { key }, callerIn('w'));
  expect(sessionOf('w')).toMatchObject({ doctor: null, password: null });
  // Both windows hold the same password, so ending each session that has it would fail here. Only
  // the calling window's session may end.
  expect(sessionOf('v')).toMatchObject({ doctor: weber, password: 'partout' });
});
