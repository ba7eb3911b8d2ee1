import { randomUUID } from 'node:crypto';
import { existsSync, rmSync } from 'node:fs';
import {
  adminDeniablePermissions,
  allPermissions,
  decidePermission,
  defaultDeniedPermissions,
  type Permission,
} from '#shared/permissions.ts';
import type { DoctorCode } from '../core/data/doctor-code.ts';
import { onHook, runHooks } from '../core/data/hooks.ts';
import { returnMark } from '../core/data/installation.ts';
import type { Database, DoctorData } from '../core/database.ts';
import { announce } from '../core/events.ts';
import { refuse } from '../core/refusal.ts';
import { databaseOf, otherDoctors } from '../db/doctor-databases.ts';
import { getDoctorRow } from '../doctors/doctors.ts';
import {
  type Asking,
  isLeftToPractice,
  type PracticeDoctorEntry,
  type PracticeUsersScan,
} from './practice-users.ts';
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
import { deleteUser, hasUsers, isLastAdministrator, listUsers } from './users.ts';

/** What a change means for the passwords that the caller's computer holds. It names none but those that he gave. */
export interface PasswordNews {
  passwordChanges?: { from: string; to: string }[];
  /** Opens these doctors' accounts from now on. */
  remember?: { password: string; doctors: DoctorCode[] };
}

/** A new person. The practice's first becomes its administrator, at every doctor. */
export function createPracticeUser(
  call: Asking,
  asked: { name: string; password: string; deniedPermissions: Permission[]; doctors: string[] },
): Promise<PasswordNews> {
  return changePractice(call, async (practice) => {
    const isFirst = practice.active.every(({ users }) => !users.length);
    const chosen = practice.entries.filter(({ doctor, archived, users }) =>
      isFirst ? !archived || !users.length : asked.doctors.includes(doctor),
    );
    if (!chosen.length) refuse('practice_changed', { what: 'doctors' });
    requireAdministrator(chosen.filter(({ users }) => users.length));
    const open = chosen.filter(({ users }) => !users.length).map(({ doctor }) => doctor);
    const admin = isFirst || !open.length ? null : administratorOf(practice);
    const password = await newPassword(practice, asked.password, null, true);
    const person = { uuid: newUuid(), name: asked.name.trim() || null, password };

    everywhere(chosen, (entry) => {
      if (isFirst) return void addFirst(entry, person);
      const by = entry.me?.id ?? addFirst(entry, admin!);
      addPerson(entry, person, asked.deniedPermissions, by);
    });
    return open.length ? { remember: { password: admin?.typed ?? asked.password, doctors: open } } : {};
  });
}

/** Name and password hold at every doctor, rights at each by themselves. What isn't given stays as it is. */
export function savePracticeUser(
  call: Asking,
  {
    uuid,
    ...asked
  }: { uuid: string; name?: string; password?: string; rights: Record<string, Permission[]> },
): Promise<PasswordNews> {
  return changePractice(call, async (practice) => {
    const { entries } = whereIs(practice, uuid);
    // Archived doctors too: the new password opens their accounts as well.
    if (asked.name !== undefined || asked.password !== undefined) requireAdministrator(entries);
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
    return changes.password ? newsOf(passwordsOf(practice, uuid), asked.password) : {};
  });
}

/** Takes a person out of the practice. An administrator goes only when nobody else is left. */
export function removePracticeUser(call: Asking, uuid: string): Promise<PasswordNews> {
  return changePractice(call, (practice) => {
    const { entries, active } = whereIs(practice, uuid);
    requireAdministrator(entries.filter((entry) => !isLeftToPractice(entry)));
    const isLast = practice.active.every(({ users }) =>
      users.every((user) => user.practiceUserUuid === uuid),
    );
    if (!isLast && active.some((entry) => rowOf(entry, uuid)?.isAdmin)) refuse('person_is_admin');
    if (entries.some((entry) => isLastAdministrator(entry.users, rowOf(entry, uuid)!.id)))
      refuse('person_is_admin');
    const admin = isLast || isCaller(practice, uuid) ? null : administratorOf(practice);

    everywhere(entries, (entry) => {
      const row = rowOf(entry, uuid)!;
      deleteUser(entry, row.id);
      logUserAction(entry, 'userRemoved', entry.me?.id ?? null, row);
      // An archived doctor keeps an administrator as long as the practice has one.
      if (isLeftToPractice(entry) && admin) addFirst(entry, admin);
    });
    return {};
  });
}

/** Two people turn out to be one: the rows of both become his. */
export function joinPracticeUsers(
  call: Asking,
  { uuid, otherUuid, passwordOf }: { uuid: string; otherUuid: string; passwordOf: string },
): Promise<PasswordNews> {
  return changePractice(call, (practice) => {
    if (uuid === otherUuid) refuse('invalid_input', { field: 'uuid' });
    const [one, other] = [whereIs(practice, uuid), whereIs(practice, otherUuid)];
    requireAdministrator([...one.entries, ...other.entries]);
    const both = one.entries.find((entry) => rowOf(entry, otherUuid));
    if (both) refuse('people_overlap', { doctor: both.shortName, code: both.doctor });
    const person = personIn(one.entries[0]!.db, uuid)!;
    const joined = personIn(other.entries[0]!.db, otherUuid)!;
    const { password } = passwordOf === otherUuid ? joined : person;
    writePersonEverywhere([...one.entries, ...other.entries], {
      uuid,
      joined: otherUuid,
      name: person.name ?? joined.name,
      password,
    });
    const [surviving] = passwordsOf(practice, passwordOf === otherUuid ? otherUuid : uuid);
    return newsOf([...passwordsOf(practice, uuid), ...passwordsOf(practice, otherUuid)], surviving);
  });
}

/** What was one person's account at a doctor becomes another person's. */
export function separateSignIn(
  call: Asking,
  { doctor, uuid, password }: { doctor: string; uuid: string; password: string },
): Promise<PasswordNews> {
  return changePractice(call, async (practice) => {
    const entry = administered(practice, doctor);
    const row = rowOf(entry, uuid) ?? refuse('person_not_found');
    if (row.isAdmin) refuse('person_is_admin');
    if (whereIs(practice, uuid).entries.length < 2) refuse('practice_changed', { what: 'single' });
    const person = { uuid: newUuid(), password: await newPassword(practice, password, null) };
    everywhere([entry], ({ db }) => {
      db.run`UPDATE users SET practice_user_uuid = ${person.uuid}, password = ${person.password} WHERE id = ${row.id}`;
      runHooks('user-uuid-changed', db, { doctor: entry.doctor, from: uuid, to: person.uuid });
      logUserAction(entry, 'userSeparated', entry.me!.id, row);
    });
    return {};
  });
}

/** Lets a person of the practice work for one more doctor, with the rights of a newcomer. */
export function addPracticeSignIn(
  call: Asking,
  { doctor, uuid }: { doctor: string; uuid: string },
): Promise<PasswordNews> {
  return changePractice(call, (practice) => {
    const entry = administered(practice, doctor);
    if (rowOf(entry, uuid)) refuse('practice_changed', { what: 'exists' });
    const person = personElsewhere(practice, uuid);
    // Accounts that were brought together from elsewhere may have given two people one password.
    if (entry.db.value`SELECT 1 FROM users WHERE password = ${person.password}`) refuse('password_in_use');
    const denied = deniedToNewcomer(practice, uuid);
    everywhere([entry], (at) => addPerson(at, person, denied, at.me!.id));
    return {};
  });
}

/** The first user of a doctor is his administrator: the caller, and only then the person. */
export function addFirstSignIn(
  call: Asking,
  { doctor, uuid }: { doctor: string; uuid: string },
): Promise<PasswordNews> {
  return changePractice(call, (practice) => {
    const entry = practice.entries.find((each) => each.doctor === doctor);
    if (!entry || entry.users.length) refuse('practice_changed', { what: 'doctor' });
    const admin = administratorOf(practice);
    const person = admin.uuid === uuid ? null : personElsewhere(practice, uuid);
    if (person?.password === admin.password) refuse('password_in_use');
    const denied = deniedToNewcomer(practice, uuid);
    everywhere([entry], (at) => {
      const by = addFirst(at, admin);
      if (person) addPerson(at, person, denied, by);
    });
    return { remember: { password: admin.typed, doctors: [entry.doctor] } };
  });
}

/** What a newcomer is refused, and what the person is refused wherever he works: nobody was asked to give him that. */
function deniedToNewcomer({ entries, active }: PracticeUsersScan, uuid: string): Permission[] {
  const rowsIn = (where: PracticeDoctorEntry[]) => where.flatMap((entry) => rowOf(entry, uuid) ?? []);
  const present = rowsIn(active);
  const rows = present.length ? present : rowsIn(entries);
  const refused = allPermissions.filter((key) => rows.every((row) => !decidePermission(key, row)));
  return [...new Set([...defaultDeniedPermissions, ...refused])];
}

export function removePracticeSignIn(
  call: Asking,
  { doctor, uuid }: { doctor: string; uuid: string },
): Promise<PasswordNews> {
  return changePractice(call, (practice) => {
    const entry = administered(practice, doctor);
    const row = rowOf(entry, uuid) ?? refuse('person_not_found');
    if (row.isAdmin) refuse('person_is_admin');
    everywhere([entry], (at) => {
      deleteUser(at, row.id);
      logUserAction(at, 'userRemoved', at.me!.id, row);
    });
    return {};
  });
}

export const setPeopleOfNewDoctor = onHook('doctor-created', (db, { doctor }) => setPeople({ doctor, db }));

/** Run at the start, before anybody can sign in: a doctor who was removed may have come back from a backup. */
export function setPeopleOfReturnedDoctors(doctors: readonly DoctorCode[]): void {
  for (const doctor of doctors) {
    if (!existsSync(returnMark(doctor))) continue;
    try {
      const db = databaseOf(doctor);
      db.transaction(() => setPeople({ doctor, db }));
      rmSync(returnMark(doctor));
    } catch (error) {
      console.error(
        `[users] people of ${doctor}, who has returned from a backup, are still those of then`,
        error,
      );
    }
  }
}

/** A practice with one administrator finds him at its new doctor too; with several, nobody can say who it should be. */
function setPeople({ doctor, db }: DoctorData): void {
  if (hasUsers(db)) {
    bringPeopleUpToDate({ doctor, db });
    return;
  }
  const admins = new Map<string, Person>();
  for (const { db: other } of otherDoctors(doctor)) {
    if (getDoctorRow(other)?.archived !== 0) continue;
    for (const { isAdmin, practiceUserUuid: uuid } of listUsers(other)) {
      if (isAdmin && uuid && !admins.has(uuid)) admins.set(uuid, personIn(other, uuid)!);
    }
  }
  const [admin] = admins.values();
  if (admin && admins.size === 1) addFirst({ doctor, db }, admin);
}

/**
 * A doctor who was removed returns with his users of then. Today's people open his account with today's passwords. Anybody
 * else may have been dismissed meanwhile, and gets a new password from an administrator. If today's people include none of
 * his, his own administrators keep theirs.
 */
function bringPeopleUpToDate({ doctor, db }: DoctorData): void {
  const colleagues = otherDoctors(doctor);
  if (!colleagues.some((colleague) => hasUsers(colleague.db))) return;
  const users = listUsers(db).map(({ id, isAdmin, practiceUserUuid: uuid }) => ({
    ...{ id, isAdmin },
    today: uuid && colleagues.map((colleague) => personIn(colleague.db, uuid)).find(Boolean),
  }));
  const hasAdministrator = users.some(({ isAdmin, today }) => isAdmin && today);
  for (const { id, isAdmin, today } of users) {
    if (today) db.run`UPDATE users SET name = ${today.name}, password = ${today.password} WHERE id = ${id}`;
    // No password has this verifier.
    else if (!isAdmin || hasAdministrator)
      db.run`UPDATE users SET password = ${randomUUID()} WHERE id = ${id}`;
  }
  announce('users', doctor);
}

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
  const entry = entries.find((each) => each.doctor === doctor);
  if (!entry?.users.length) refuse('practice_changed', { what: 'doctor' });
  requireAdministrator([entry]);
  return entry;
}

/** The caller as the person who may become administrator of one more doctor. */
function administratorOf({ active }: PracticeUsersScan): Person & { typed: string } {
  const entry = active.find(({ me }) => me?.isAdmin) ?? refuse('permission_denied');
  return { ...personIn(entry.db, entry.me!.practiceUserUuid!)!, typed: entry.myPassword! };
}

const personIn = (db: Database, uuid: string) =>
  db.get<Person>`SELECT practice_user_uuid AS uuid, name, password FROM users WHERE practice_user_uuid = ${uuid}`;

/** Also somebody who is left with archived doctors only may come back to work. */
function personElsewhere({ entries }: PracticeUsersScan, uuid: string): Person {
  const entry = entries.find((each) => rowOf(each, uuid)) ?? refuse('person_not_found');
  return personIn(entry.db, uuid)!;
}

/** Those of the caller's passwords that were this person's before the change. */
const passwordsOf = ({ owners }: PracticeUsersScan, uuid: string): string[] =>
  [...owners].flatMap(([password, rows]) =>
    [...rows.values()].some((row) => row.practiceUserUuid === uuid) ? password : [],
  );

function newsOf(before: string[], to: string | undefined): PasswordNews {
  const passwordChanges = before.flatMap((from) => (to && from !== to ? { from, to } : []));
  return passwordChanges.length ? { passwordChanges } : {};
}

const newUuid = () => randomUUID().replaceAll('-', '');
