/*
 * Drives the way back to a copy end to end: a practice makes a checked copy, goes on changing its
 * data, stages the copy and starts again. A start is imitated by closing the databases and
 * applying staged restores, since staging alone changes nothing in the open database. The first
 * test follows ids, exchange identities and passwords across that start, the second follows who
 * can still log in.
 */
import { rmSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test, vi } from 'vitest';
import { addDoctor, testPractice } from '../app/testing.ts';
import type { DoctorCode } from '../core/data/doctor-code.ts';
import { getDbPath, getIsMulti, setDoctorName, setIsClient, setIsMulti } from '../core/data/installation.ts';
import { insert, sql } from '../core/database.ts';
import { writeFileAtomic } from '../core/files/files.ts';
import { closeAllDatabases, databaseOf } from '../db/doctor-databases.ts';
import { readSetting } from '../db/settings.ts';
import { UNKNOWN_SINCE } from '../db/take-over.ts';
import { deleteDoctor } from '../doctors/doctors.ts';
import { ExchangeIdResolver } from '../exchange/identities.ts';
import { users } from '../users/feature.ts';
import { createPracticeUser, removePracticeUser, savePracticeUser } from '../users/practice-users-changes.ts';
import { createUser, findUserByPassword } from '../users/users.ts';
import { listCheckedCopies, makeCheckedCopy, removeCheckedCopy, stageCheckedCopy } from './checked-copy.ts';
import { applyStagedRestores, failedRestores } from './restore/stage.ts';

test.each(['several doctors', 'one doctor'])(
  'an installation for %s goes back to a copy, and its new rows are told from the lost ones',
  async (kind) => {
    // The practice begins with several doctors. For the other case its database is serialized
    // while still open, and getDbPath is asked anew after setIsMulti, so that the file lands where
    // a single doctor's database is looked for.
    const { doctor, db } = testPractice();
    setIsClient(false);
    setDoctorName('Dr Weber', doctor);
    if (kind === 'one doctor') {
      const file = db.connection.serialize();
      closeAllDatabases();
      rmSync(getDbPath(doctor), { recursive: true });
      setIsMulti(false);
      writeFileAtomic(join(getDbPath(doctor), 'db.db'), file);
    }
    const addType = (name: string) => insert(databaseOf(doctor), 'fixed_data_types', { name });
    // A new resolver and a new databaseOf for each call: nothing remembered from before a restart
    // can answer for the restored database.
    const identityOf = (id: number) =>
      new ExchangeIdResolver(databaseOf(doctor), { includes: () => sql`true` }).get(
        { name: 'fixed_data_types', uuidColumn: false },
        id,
      );
    const before = addType('Before');
    const known = identityOf(before);
    // These get the ids 1 and 2. The copy keeps both with their old passwords, while the running
    // database then loses 1 and changes 2.
    databaseOf(doctor).run`INSERT INTO users (password) VALUES ('dismissed'), ('yesterday’s')`;
    await makeCheckedCopy(doctor, 'import');
    databaseOf(doctor).run`DELETE FROM users WHERE id = 1`;
    databaseOf(doctor).run`UPDATE users SET password = 'today’s'`;
    // Written after the copy, so this row exists in the replaced database alone.
    const lost = addType('Lost');
    const ofLost = identityOf(lost);

    const [copy] = await listCheckedCopies(doctor, 'import');
    const restart = () => {
      closeAllDatabases();
      applyStagedRestores();
    };
    await stageCheckedCopy(copy!);
    // With this marker in the staging folder the start must keep the current database, so "Lost"
    // is still there afterwards. The expected error output is silenced.
    writeFileSync(join(getDbPath(doctor), 'restore.tmp', 'rollback'), '');
    vi.spyOn(console, 'error').mockImplementation(() => {});
    restart();
    expect(databaseOf(doctor).value`SELECT name FROM fixed_data_types WHERE id = ${lost}`).toBe('Lost');
    failedRestores.clear();

    // The failed attempt hasn't used up the copy: the same one is staged again.
    await stageCheckedCopy(copy!);
    restart();
    expect(getIsMulti()).toBe(kind === 'several doctors');
    const after = addType('After');
    // Ids go on after the lost row instead of being given out twice. If "Lost" had id 8, "After"
    // gets 9, though the copy has never seen an 8.
    expect(after).toBe(lost + 1);
    expect([identityOf(before), identityOf(lost)]).toEqual([known, ofLost]);
    // The lost id keeps its old identity, but ids given out since the restore must start with
    // other 16 digits, or another system could take a new row for a lost one.
    expect(identityOf(after)!.slice(0, 16)).not.toBe(ofLost!.slice(0, 16));
    // The users come from the replaced database, not from the copy: the dismissed one stays away
    // and today's password holds.
    expect(databaseOf(doctor).all`SELECT id, password FROM users`).toEqual([{ id: 2, password: 'today’s' }]);
    // The next start finds the practice's own database.
    restart();
    expect(addType('Next day')).toBe(lost + 2);
    expect(readSetting(databaseOf(doctor), UNKNOWN_SINCE)).toBeNull();
    removeCheckedCopy(doctor, copy!.id);
    expect(await listCheckedCopies(doctor, 'import')).toEqual([]);
  },
);

test.each([
  // Of each password, whether it opens the account: the administrator's of then and today's, and those of a dismissed
  // secretary and of one who works for this doctor alone.
  {
    case: 'was removed and returns',
    isRemoved: true,
    opens: { anna: false, neuf: true, léa: false, eva: false },
  },
  { case: 'was never removed', isRemoved: false, opens: { anna: false, neuf: true, léa: false, eva: true } },
  {
    case: 'returns to nobody',
    isRemoved: true,
    isAlone: true,
    opens: { anna: true, neuf: false, léa: true, eva: true },
  },
])('who opens a restored account, if the doctor $case', async ({ isRemoved, isAlone, opens }) => {
  const [{ doctor: weber }, { doctor: klein }] = [testPractice(), addDoctor()];
  setIsClient(false);
  // Each user's password is the user's name, so the keys of "opens" serve both as names and as
  // passwords to try.
  const as = (password: string) => ({ address: null, passwordsAt: () => [password] });
  const create = (name: string, doctors: DoctorCode[]) =>
    createPracticeUser(as('anna'), { name, password: name, deniedPermissions: [], doctors });
  await create('anna', []);
  await create('léa', [weber, klein]);
  await create('eva', [klein]);
  await makeCheckedCopy(klein, 'import');
  if (isRemoved) deleteDoctor({ doctor: klein, db: databaseOf(klein) });
  // Read from the other doctor's database, because the restored one may have been deleted by now.
  const uuidOf = (name: string) =>
    databaseOf(weber).value<string>`SELECT practice_user_uuid FROM users WHERE name = ${name}`!;
  await removePracticeUser(as('anna'), uuidOf('léa'));
  // Comes after the removal, as both changes are made with the password "anna", which this one
  // replaces with "neuf".
  await savePracticeUser(as('anna'), { uuid: uuidOf('anna'), rights: {}, password: 'neuf' });
  // Leaves no current accounts to go by, so those in the copy are expected to open as they were.
  if (isAlone) databaseOf(weber).run`DELETE FROM users`;

  const restart = async () => {
    closeAllDatabases();
    applyStagedRestores();
    await users.start();
  };
  const opened = async () => {
    const passwords = Object.keys(opens).map(async (password) => [
      password,
      !!(await findUserByPassword(databaseOf(klein), password)),
    ]);
    return Object.fromEntries(await Promise.all(passwords));
  };
  await stageCheckedCopy((await listCheckedCopies(klein, 'import'))[0]!);
  await restart();
  expect(await opened()).toEqual(opens);
  // The next start leaves whoever has come since.
  await createUser({ doctor: klein, db: databaseOf(klein) }, 'later');
  await restart();
  expect(await findUserByPassword(databaseOf(klein), 'later')).toBeTruthy();
});
