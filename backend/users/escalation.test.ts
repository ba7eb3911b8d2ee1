/*
 * Plays people who try to get further than their rights allow, or to find out passwords, and
 * expects the refusal's code. Requests go through `askAs` or `answerWindow`, so that sign-in,
 * rights and the pause after wrong passwords all take part. Most tests begin with `smallPractice`,
 * which opens an installation and closes it when the test ends.
 */
import { expect, onTestFinished, test, vi } from 'vitest';
import type { Desktop } from '#desktop/desktop.ts';
import { answerWindow } from '../app/app.ts';
import { askAs, openInstallation, testPractice } from '../app/testing.ts';
import { readActivityLog } from '../core/calls/activity-log.ts';
import { DoctorCode } from '../core/data/doctor-code.ts';
import {
  setDoctorClientToken,
  setDoctorName,
  setDoctorServerIpAndPort,
  setIsClient,
} from '../core/data/installation.ts';
import { setDesktop } from '../core/processes/desktop.ts';
import { databaseOf } from '../db/doctor-databases.ts';
import { testMigrationContext } from '../db/testing.ts';
import { createDoctor } from '../doctors/doctors.ts';
import { freePort } from '../server/testing-ports.ts';
import { createUser, findUserByPassword, listUsers } from './users.ts';

const [weber, klein] = ['10000001', '20000002'].map(DoctorCode.from) as [DoctorCode, DoctorCode];
const card = { title: 'Dr', name: 'Marc', surname: 'Klein' };
/**
 * Used with `toMatchObject`, so only the code is compared and further details of a refusal don't
 * matter.
 */
const refusal = (code: string) => ({ code });

/** One doctor with an administrator and a secretary who has the default rights. */
async function smallPractice() {
  onTestFinished(openInstallation().close);
  createDoctor(weber, { title: 'Dr', name: 'Anna', surname: 'Weber' });
  const here = { doctor: weber, db: databaseOf(weber) };
  // Neither call names a role: the first user of an empty database becomes the administrator, so
  // Anna has to come before Léa.
  const admin = await createUser(here, 'anna', { name: 'Anna' });
  const secretary = await createUser(here, 'léa', { name: 'Léa' });
  return { ...here, admin, secretary };
}

/** The throttle of the activity log outlives a test, so each one that guesses takes place an hour after the last. */
let hours = 0;
/**
 * The spy's first call still reads the real time, to which the growing number of hours is added.
 * Time then stands still for `Date.now()` until the test ends. The limiter's pauses follow
 * `performance.now()` and aren't moved by this.
 */
function anHourLater(): void {
  const clock = vi.spyOn(Date, 'now').mockReturnValue(Date.now() + ++hours * 3_600_000);
  onTestFinished(() => clock.mockRestore());
}

test('a secretary does not take over the administrator by way of an archived doctor', async () => {
  const { db, admin } = await smallPractice();
  const uuid = admin.practiceUserUuid!;
  const atWeber = askAs(weber, 'léa');
  // With her default rights Léa puts the only doctor away, adds another and creates Boss, who then
  // acts as administrator there. These steps are allowed; what has to fail is the reach from Klein
  // back to Anna.
  await atWeber('archive-doctor', { archived: true });
  await atWeber('add-doctor', { codePrestataire: klein, ...card });
  await atWeber('create-practice-user', { name: 'Boss', password: 'boss' });
  const boss = askAs(klein, 'boss');
  await boss('create-practice-user', { name: 'Puppet', password: 'puppet', doctors: [klein] });
  const puppet = listUsers(databaseOf(klein))[1]!.practiceUserUuid!;
  // Gives Anna a sign-in at Klein too, which brings her into the list that Boss administers.
  await boss('add-practice-sign-in', { doctor: klein, uuid });

  const denied = refusal('permission_denied');
  await expect(boss('save-practice-user', { uuid, password: 'mine' })).rejects.toMatchObject(denied);
  // Joined like this, Anna would go on with the puppet's password, which Boss knows.
  const join = { uuid, otherUuid: puppet, passwordOf: puppet };
  await expect(boss('join-practice-users', join)).rejects.toMatchObject(denied);
  await expect(boss('remove-practice-user', { uuid })).rejects.toMatchObject(denied);
  // Her old password still opens Weber's database with all her rights, so none of the three
  // attempts changed anything on the way to its refusal.
  expect(await findUserByPassword(db, 'anna')).toMatchObject({ isAdmin: true });
  expect((await boss('get-practice-users')).people.find((person) => person.uuid === uuid)).toMatchObject({
    editable: false,
    removable: false,
  });
});

test('merging two cards needs the right to their medical records too', async () => {
  const ask = await testPractice().userWithout('patients.profile');
  await expect(ask('merge-patients', { id: 1, otherId: 2 })).rejects.toMatchObject(
    refusal('permission_denied'),
  );
});

test('the only administrator goes last', async () => {
  const { db, admin, secretary } = await smallPractice();
  const ask = askAs(weber, 'anna');
  // Refused as long as Léa is there, since she would be left without an administrator. Once she is
  // gone Anna may delete herself, and an empty list is a valid end.
  await expect(ask('delete-user', { id: admin.id })).rejects.toMatchObject(refusal('person_is_admin'));
  await ask('delete-user', { id: secretary.id });
  await ask('delete-user', { id: admin.id });
  expect(listUsers(db)).toEqual([]);
});

test('a doctor without users opens neither the tokens nor the recent patients of a colleague', async () => {
  setDesktop({ secure: testMigrationContext.secure } as Desktop);
  await smallPractice();
  createDoctor(klein, card);
  // Without users nobody has to give a password, so the stranger gets in at Klein with null.
  databaseOf(klein).run`DELETE FROM users`;
  await askAs(weber, 'léa')('add-recent-patient', { patientId: 1, patientName: 'Muller' });
  const stranger = askAs(klein, null);
  await expect(stranger('get-multi-ports')).rejects.toMatchObject(refusal('unknown_person'));
  // The list is empty and not refused: the stranger may ask, but sees no entry of Léa's. She finds
  // hers even with no doctor chosen.
  expect(await stranger('get-recent-patients')).toEqual([]);
  expect(await askAs(null, 'léa')('get-recent-patients')).toMatchObject([{ patientName: 'Muller' }]);
});

test('a workstation that has lost its server can still change its role', async () => {
  onTestFinished(openInstallation().close);
  setIsClient(true);
  setDoctorName('Dr Weber', weber);
  // Nothing listens on a port that is free, so the connection fails without a wait.
  setDoctorServerIpAndPort(`127.0.0.1:${await freePort()}`, weber);
  setDoctorClientToken('token', weber);
  const ask = askAs(null, null);
  // This way needs the server's answer and fails. `choose-role` must work without it, or the
  // workstation would stay tied to a server that is gone.
  await expect(ask('set-is-server', { value: true })).rejects.toMatchObject(refusal('server_unreachable'));
  await ask('choose-role', { isClient: false });
  expect(await ask('get-installation')).toMatchObject({ isClient: false });
});

// Each row is another operation that takes a password. All have to feed the same count and the
// same log.
test.each<[string, (password: string) => Promise<unknown>]>([
  ['open-doctor', (password) => askAs(null, null)('open-doctor', { doctor: weber, password })],
  ['enter-password', (password) => askAs(null, null)('enter-password', { password, remember: false })],
  ['validate-user-password', (password) => askAs(weber, password)('validate-user-password')],
])('guessing through %s in a window is logged, and paused after ten tries', async (_, guess) => {
  anHourLater();
  await smallPractice();
  for (let tries = 0; tries < 10; tries++) await guess(`guess ${tries}`).catch(() => {});
  // Even the right password is refused now: an answer during the pause would tell the guesser that
  // it fits.
  await expect(guess('anna')).rejects.toMatchObject(refusal('too_many_attempts'));
  const log = await readActivityLog(new Date().toISOString().slice(0, 10), weber);
  // Ten entries for eleven tries, as the one refused by the pause isn't logged as an attempt.
  expect(log.filter(({ action }) => action === 'unauthorizedAccessAttempt')).toHaveLength(10);
  // A mistyped password is often nearly the real one, so the log must not hold what was entered.
  expect(JSON.stringify(log)).not.toContain('guess');
});

test('guesses stop nobody who is signed in, and her window is no way around the pause', async () => {
  anHourLater();
  await smallPractice();
  const open = (window: string, password: string) =>
    answerWindow(window, 'open-doctor', { doctor: weber, password });
  // Anna has to be at work before the guessing starts: only a session whose password has already
  // fitted gets past the pause.
  await open('desk', 'anna');
  await answerWindow('desk', 'get-users', {});
  for (let tries = 0; tries < 10; tries++) await open('hall', `guess ${tries}`).catch(() => {});
  expect(await answerWindow('desk', 'get-users', {})).toHaveLength(2);
  // All windows of this computer count as one address, so the pause holds in both. Typing the
  // password anew at Anna's desk is a new attempt, although her running session works on.
  for (const window of ['hall', 'desk']) {
    await expect(open(window, 'anna')).rejects.toMatchObject(refusal('too_many_attempts'));
  }
});

test('an administrator cannot search for passwords by setting them', async () => {
  anHourLater();
  const { secretary } = await smallPractice();
  const ask = askAs(weber, 'anna');
  const set = (password: string) => ask('update-user-password', { id: secretary.id, password });
  // Twenty passwords are accepted, and the next is refused whatever it is. Anna's own is chosen
  // for it because a reply that it is taken would confirm the guess.
  for (let tries = 0; tries < 20; tries++) await set(`guess ${tries}`);
  await expect(set('anna')).rejects.toMatchObject(refusal('too_many_attempts'));
  expect(await ask('get-users')).toHaveLength(2);
});

test('any number of new users get a password, but whoever removes them again searches for one', async () => {
  anHourLater();
  await smallPractice();
  const ask = askAs(weber, 'anna');
  const add = (number: number) => ask('create-user', { password: `new ${number}` });
  // 21 in a row, one more than the changes allowed for a single user above, and none is refused.
  for (let number = 0; number < 21; number++) await add(number);
  // Once their users are gone, the passwords count as mere tries, so the next new user is refused.
  // The administrator is left out, as she still has to ask.
  for (const { id, isAdmin } of await ask('get-users')) if (!isAdmin) await ask('delete-user', { id });
  await expect(add(21)).rejects.toMatchObject(refusal('too_many_attempts'));
});
