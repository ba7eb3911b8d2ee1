import { randomUUID } from 'node:crypto';
import { adminDeniablePermissions, defaultDeniedPermissions, type Permission } from '#shared/permissions.ts';
import type { DoctorCode } from '../core/doctor-code.ts';
import { follow, tellFollowers } from '../core/events.ts';
import type { Call, RequestUser } from '../core/operation.ts';
import { refuse } from '../core/refusal.ts';
import type { Database } from '../db/database.ts';
import { databaseOf, otherDoctors } from '../db/doctor-databases.ts';
import { getDoctorRow } from '../doctors/doctors.ts';
import type { PracticeDoctorEntry, PracticeUsersScan } from './practice-users.ts';
import {
  addFirst,
  addPerson,
  changePractice,
  everywhere,
  logUserAction,
  newPassword,
  type Person,
  writePersonEverywhere,
} from './practice-users-writing.ts';
import { deleteUser, hasUsers, listUsers, requestUserOf } from './users.ts';

type Asking = Pick<Call, 'address' | 'passwordsAt' | 'doctorIfAny'>;

/** Something when the password is the caller's own: `user` is he in the account that he has open. */
type Own = { user: RequestUser | null } | null;

/** A new person. The practice's first becomes its administrator, at every doctor. */
export function createPracticeUser(
  call: Asking,
  asked: { name: string; password: string; deniedPermissions: Permission[]; doctors: string[] },
): Promise<Own> {
  return changePractice(call, async (practice) => {
    const isFirst = practice.active.every(({ users }) => !users.length);
    const chosen = practice.entries.filter(({ doctor, archived, users }) =>
      isFirst ? !archived || !users.length : asked.doctors.includes(doctor),
    );
    if (!chosen.length) refuse('no_doctor');
    requireAdministrator(chosen.filter(({ users }) => users.length));
    const admin = isFirst || chosen.every(({ users }) => users.length) ? null : administratorOf(practice);
    const password = await newPassword(practice, asked.password, null);
    const person = { uuid: newUuid(), name: asked.name.trim() || null, password };

    everywhere(chosen, (entry) => {
      if (isFirst) return void addFirst(entry, person);
      const by = entry.me?.id ?? addFirst(entry, admin!);
      addPerson(entry, person, asked.deniedPermissions, by);
    });
    return isFirst ? { user: userAt(call.doctorIfAny, person.uuid) } : null;
  });
}

/** Name and password hold at every doctor, rights at each by themselves. What isn't given stays as it is. */
export function savePracticeUser(
  call: Asking,
  {
    uuid,
    ...asked
  }: { uuid: string; name?: string; password?: string; rights: Record<string, Permission[]> },
): Promise<Own> {
  return changePractice(call, async (practice) => {
    const { entries, active } = whereIs(practice, uuid);
    if (asked.name !== undefined || asked.password !== undefined) requireAdministrator(active);
    const rights = Object.entries(asked.rights).map(([code, denied]) => {
      const entry = entries.find(({ doctor }) => doctor === code) ?? refuse('person_not_found');
      return { ...entry, denied };
    });
    requireAdministrator(rights);
    const people = entries.map((entry) => personIn(entry.db, uuid)!);
    const changes: Partial<Person> = {};
    if (asked.name !== undefined) changes.name = asked.name.trim() || null;
    if (asked.password !== undefined) changes.password = await newPassword(practice, asked.password, uuid);
    for (const field of ['name', 'password'] as const) {
      if (people.every((person) => person[field] === changes[field])) delete changes[field];
    }

    everywhere(rights, (entry) => {
      const row = rowOf(entry, uuid)!;
      const denied = entry.denied.filter((key) => !row.isAdmin || adminDeniablePermissions.includes(key));
      if ([...denied].sort().join() === [...row.deniedPermissions].sort().join()) return;
      entry.db.run`UPDATE users SET denied_permissions = ${JSON.stringify(denied)} WHERE id = ${row.id}`;
      logUserAction(entry, 'userRightsChanged', entry.me!.id, { ...row, ...changes });
    });
    if (Object.keys(changes).length) writePersonEverywhere(entries, { uuid, ...changes });
    return changes.password && isCaller(practice, uuid) ? { user: userAt(call.doctorIfAny, uuid) } : null;
  });
}

/** Takes a person out of the practice. An administrator goes only when nobody else is left. */
export function removePracticeUser(call: Asking, uuid: string): Promise<void> {
  return changePractice(call, (practice) => {
    const { entries, active } = whereIs(practice, uuid);
    requireAdministrator(active);
    const isLast = practice.active.every(({ users }) =>
      users.every((user) => user.practiceUserUuid === uuid),
    );
    if (!isLast && active.some((entry) => rowOf(entry, uuid)?.isAdmin)) refuse('person_is_admin');
    const admin = isLast || isCaller(practice, uuid) ? null : administratorOf(practice);

    everywhere(entries, (entry) => {
      const row = rowOf(entry, uuid)!;
      deleteUser(entry, row.id);
      logUserAction(entry, 'userRemoved', entry.me?.id ?? null, row);
      // An archived doctor keeps an administrator as long as the practice has one.
      if (entry.archived && entry.users.length === 1 && admin) addFirst(entry, admin);
    });
  });
}

/** Two people turn out to be one: the rows of both become his. */
export function joinPracticeUsers(
  call: Asking,
  { uuid, otherUuid, passwordOf }: { uuid: string; otherUuid: string; passwordOf: string },
): Promise<void> {
  return changePractice(call, (practice) => {
    if (uuid === otherUuid) refuse('person_not_found');
    const [one, other] = [whereIs(practice, uuid), whereIs(practice, otherUuid)];
    requireAdministrator([...one.active, ...other.active]);
    const both = one.entries.find((entry) => rowOf(entry, otherUuid));
    if (both) refuse('people_overlap', { doctor: both.shortName });
    const person = personIn(one.entries[0]!.db, uuid)!;
    const joined = personIn(other.entries[0]!.db, otherUuid)!;
    const { password } = passwordOf === otherUuid ? joined : person;
    writePersonEverywhere([...one.entries, ...other.entries], {
      uuid,
      joined: otherUuid,
      name: person.name ?? joined.name,
      password,
    });
  });
}

/** What was one person's account at a doctor becomes another person's. */
export function separateSignIn(
  call: Asking,
  { doctor, uuid, password }: { doctor: string; uuid: string; password: string },
): Promise<void> {
  return changePractice(call, async (practice) => {
    const entry = administered(practice, doctor);
    const row = rowOf(entry, uuid) ?? refuse('person_not_found');
    if (row.isAdmin) refuse('person_is_admin');
    if (whereIs(practice, uuid).entries.length < 2) refuse('person_not_found');
    const person = { uuid: newUuid(), password: await newPassword(practice, password, null) };
    everywhere([entry], ({ db }) => {
      db.run`UPDATE users SET practice_user_uuid = ${person.uuid}, password = ${person.password} WHERE id = ${row.id}`;
      tellFollowers('user-uuid-changed', db, { doctor: entry.doctor, from: uuid, to: person.uuid });
      logUserAction(entry, 'userSeparated', entry.me!.id, row);
    });
  });
}

/** Lets a person of the practice work for one more doctor, with the rights of a newcomer. */
export function addPracticeSignIn(
  call: Asking,
  { doctor, uuid }: { doctor: string; uuid: string },
): Promise<void> {
  return changePractice(call, (practice) => {
    const entry = practice.entries.find((each) => each.doctor === doctor) ?? refuse('no_doctor');
    const person = personIn(whereIs(practice, uuid).entries[0]!.db, uuid)!;
    if (rowOf(entry, uuid)) return;
    // The first user of a doctor is his administrator: the caller, and only then the person.
    const admin = entry.users.length ? null : administratorOf(practice);
    if (!admin) requireAdministrator([entry]);
    everywhere([entry], (at) => {
      const by = admin ? addFirst(at, admin) : at.me!.id;
      if (admin?.uuid !== uuid) addPerson(at, person, defaultDeniedPermissions, by);
    });
  });
}

export function removePracticeSignIn(
  call: Asking,
  { doctor, uuid }: { doctor: string; uuid: string },
): Promise<void> {
  return changePractice(call, (practice) => {
    const entry = administered(practice, doctor);
    const row = rowOf(entry, uuid) ?? refuse('person_not_found');
    if (row.isAdmin) refuse('person_is_admin');
    everywhere([entry], (at) => {
      deleteUser(at, row.id);
      logUserAction(at, 'userRemoved', at.me!.id, row);
    });
  });
}

/** A practice with one administrator finds him at its new doctor too; with several, nobody can say who it should be. */
follow('doctor-created', (db, { doctor }) => {
  if (hasUsers(db)) return;
  const admins = new Map<string, Person>();
  for (const { db: other } of otherDoctors(doctor)) {
    if (getDoctorRow(other)?.archived !== 0) continue;
    for (const { isAdmin, practiceUserUuid: uuid } of listUsers(other)) {
      if (isAdmin && uuid && !admins.has(uuid)) admins.set(uuid, personIn(other, uuid)!);
    }
  }
  const [admin] = admins.values();
  if (admin && admins.size === 1) addFirst({ doctor, db }, admin);
});

/** Everywhere a person works, archived doctors included, and at the others. */
function whereIs({ entries, active }: PracticeUsersScan, uuid: string) {
  const isThere = (entry: PracticeDoctorEntry) => rowOf(entry, uuid) !== undefined;
  const found = { entries: entries.filter(isThere), active: active.filter(isThere) };
  return found.active.length ? found : refuse('person_not_found');
}

const rowOf = ({ users }: PracticeDoctorEntry, uuid: string) =>
  users.find(({ practiceUserUuid }) => practiceUserUuid === uuid);

const isCaller = ({ entries }: PracticeUsersScan, uuid: string) =>
  entries.some(({ me }) => me?.practiceUserUuid === uuid);

function requireAdministrator(entries: readonly PracticeDoctorEntry[]): void {
  if (!entries.every(({ me }) => me?.isAdmin)) refuse('permission_denied');
}

function administered({ entries }: PracticeUsersScan, doctor: string): PracticeDoctorEntry {
  const entry = entries.find((each) => each.doctor === doctor) ?? refuse('no_doctor');
  requireAdministrator([entry]);
  return entry;
}

/** The caller as the person who may become administrator of one more doctor. */
function administratorOf({ active }: PracticeUsersScan): Person {
  const entry = active.find(({ me }) => me?.isAdmin) ?? refuse('permission_denied');
  return personIn(entry.db, entry.me!.practiceUserUuid!)!;
}

const personIn = (db: Database, uuid: string) =>
  db.get<Person>`SELECT practice_user_uuid AS uuid, name, password FROM users WHERE practice_user_uuid = ${uuid}`;

/** The person as a user of the doctor whose account the caller has open. */
function userAt(doctor: DoctorCode | null, uuid: string): RequestUser | null {
  const user =
    doctor && listUsers(databaseOf(doctor)).find(({ practiceUserUuid }) => practiceUserUuid === uuid);
  return user ? requestUserOf(user) : null;
}

const newUuid = () => randomUUID().replaceAll('-', '');
