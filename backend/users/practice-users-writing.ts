import { z } from 'zod';
import type { Permission } from '#shared/permissions.ts';
import { writeActivityLog } from '../core/calls/activity-log.ts';
import { doctorCode } from '../core/calls/fields.ts';
import type { DoctorCode } from '../core/data/doctor-code.ts';
import { runHooks } from '../core/data/hooks.ts';
import { getDoctorName, heldDoctors } from '../core/data/installation.ts';
import type { OutboxTask } from '../core/data/outbox-task.ts';
import { type DoctorData, sql } from '../core/database.ts';
import { announce } from '../core/events.ts';
import { refuse } from '../core/refusal.ts';
import { databaseOf, otherDoctors } from '../db/doctor-databases.ts';
import { enqueue, resumeOutboxes } from '../db/outbox.ts';
import { makeVerifier } from './passwords.ts';
import {
  type Asking,
  type PracticeDoctorEntry,
  type PracticeUsersScan,
  scanPracticeUsers,
} from './practice-users.ts';
import { oneChangeAtATime, practiceMethod, requireFreePassword } from './users.ts';

/** The fields that all rows of a person share. */
export interface Person {
  uuid: string;
  name: string | null;
  /** The verifier of his password. */
  password: string;
}

/** One change at a time, decided on what the databases hold at that moment. */
export function changePractice<Result>(
  call: Asking,
  change: (practice: PracticeUsersScan) => Result | Promise<Result>,
): Promise<Result> {
  return oneChangeAtATime(async () => {
    // Decide on data that include the earlier changes, as far as they can be finished.
    resumeOutboxes();
    const practice = await scanPracticeUsers(call);
    if (practice.unavailable.length)
      refuse('practice_incomplete', { doctors: namesOf(practice.unavailable) });
    return change(practice);
  });
}

/** Runs a step in each doctor's database, in a transaction each. A failure at one doesn't affect the others. */
function forEachDoctor<Each extends { doctor: DoctorCode }>(
  doctors: readonly Each[],
  step: (each: Each & DoctorData) => void,
): { done: DoctorCode[]; failed: DoctorCode[] } {
  const outcome: { done: DoctorCode[]; failed: DoctorCode[] } = { done: [], failed: [] };
  for (const each of doctors) {
    try {
      const db = databaseOf(each.doctor);
      db.transaction(() => step({ ...each, db }));
      outcome.done.push(each.doctor);
      announce('users', each.doctor);
    } catch (error) {
      console.error(`[users] not done at ${each.doctor}:`, error);
      outcome.failed.push(each.doctor);
    }
  }
  return outcome;
}

/** The same for a user's request: refuses with the names of the doctors where it failed. */
export function everywhere<Entry extends PracticeDoctorEntry>(
  entries: readonly Entry[],
  step: (entry: Entry) => void,
): void {
  const { failed } = forEachDoctor(entries, step);
  if (failed.length) refuse('not_done_everywhere', { doctors: namesOf(failed) });
}

const personWrite = z.object({
  uuid: z.string(),
  /** Another person who becomes the same one. */
  joined: z.string().optional(),
  name: z.string().nullish(),
  password: z.string().optional(),
});
type PersonWrite = z.output<typeof personWrite>;

/** Writes a person at one doctor. Until it succeeds, a password that was changed still opens that doctor's account. */
export const writePersonTask: OutboxTask<PersonWrite & { doctor: DoctorCode; by: number | null }> = {
  kind: 'practice-user',
  entry: personWrite.extend({ doctor: doctorCode, by: z.number().nullable() }),
  run({ doctor, by, ...write }) {
    if (!heldDoctors().includes(doctor)) return;
    const db = databaseOf(doctor);
    db.transaction(() => writePersonAt({ doctor, db, by }, write));
    announce('users', doctor);
  },
};

/** Makes a person the same at every doctor. Where that fails, the outbox retries it. */
export function writePersonEverywhere(entries: readonly PracticeDoctorEntry[], write: PersonWrite): void {
  const [first] = entries;
  if (!first) return;
  // Always the same doctor's outbox, so that a retried change can't overtake a later one.
  const owner = otherDoctors(first.doctor).reduce<DoctorData>((a, b) => (a.doctor < b.doctor ? a : b), first);
  const attempts = owner.db.transaction(() =>
    entries.map(({ doctor, me }) => ({
      doctor,
      attempt: enqueue(owner, writePersonTask, `users:${doctor}`, { ...write, doctor, by: me?.id ?? null }),
    })),
  );
  const failed = attempts.filter(({ attempt }) => !attempt.done).map(({ doctor }) => doctor);
  if (failed.length) refuse('done_later', { doctors: namesOf(failed) });
}

/** A repetition finds nothing to change, and leaves no second trace in the log. */
function writePersonAt(at: DoctorData & { by: number | null }, write: PersonWrite): void {
  const { uuid, joined = uuid, name, password } = write;
  const wanted = { practice_user_uuid: uuid, name, password };
  const differences = Object.entries(wanted).flatMap(([column, value]) =>
    value === undefined ? [] : sql`${sql.named(column)} IS NOT ${value}`,
  );
  const [changed] = at.db.all<{ id: number; name: string | null }>`
    UPDATE users SET ${sql.set(wanted)}
    WHERE practice_user_uuid IN (${uuid}, ${joined}) AND (${sql.join(differences, ' OR ')})
    RETURNING id, name`;
  if (!changed) return;
  const log = (action: string) => logUserAction(at, action, at.by, changed);
  if (joined !== uuid) {
    runHooks('user-uuid-changed', at.db, { doctor: at.doctor, from: joined, to: uuid });
    log('usersJoined');
    return;
  }
  if (name !== undefined) log('userRenamed');
  if (password !== undefined) log('userPasswordChanged');
}

/** A doctor's first user is the administrator. Returns the user's id. */
export function addFirst(at: DoctorData, person: Person): number {
  const id = insertUser(at, person, true, []);
  logUserAction(at, 'firstUserCreated', id, { ...person, id });
  return id;
}

export function addPerson(at: DoctorData, person: Person, denied: readonly Permission[], by: number): void {
  const id = insertUser(at, person, false, denied);
  runHooks('user-added', at.db, { doctor: at.doctor, person: person.uuid });
  logUserAction(at, 'userAdded', by, { ...person, id });
}

const insertUser = (
  { db }: DoctorData,
  { uuid, name, password }: Person,
  isAdmin: boolean,
  denied: readonly Permission[],
): number =>
  db.run`INSERT INTO users (practice_user_uuid, name, password, is_admin, denied_permissions)
    VALUES (${uuid}, ${name}, ${password}, ${isAdmin}, ${JSON.stringify(denied)})`.id;

/** The verifier of a password that nobody but `owner` has. People sign in by it alone. */
export async function newPassword(
  { entries: [entry] }: PracticeUsersScan,
  password: string,
  owner: string | null,
  isNewUser = false,
): Promise<string> {
  if (!password.trim()) refuse('password_blank');
  if (!entry) refuse('practice_changed', { what: 'doctors' });
  await requireFreePassword(entry, password, owner, { isNewUser });
  return makeVerifier(password, practiceMethod(entry));
}

export function logUserAction(
  { doctor }: Pick<DoctorData, 'doctor'>,
  action: string,
  by: number | null,
  { id, name }: { id: number; name: string | null },
): void {
  void writeActivityLog(action, doctor, by, 'users', { person: name, number: id });
}

const namesOf = (doctors: readonly DoctorCode[]) =>
  doctors.map((doctor) => getDoctorName(doctor) ?? doctor).join(', ');
