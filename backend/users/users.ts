import { randomUUID } from 'node:crypto';
import { parseJson } from '#shared/json.ts';
import { defaultDeniedPermissions, type Permission } from '#shared/permissions.ts';
import { logRefusedAccess } from '../core/calls/access-log.ts';
import { runHooks } from '../core/data/hooks.ts';
import type { Database, DoctorData } from '../core/database.ts';
import { announce } from '../core/events.ts';
import type { Caller, RequestUser } from '../core/operation.ts';
import { SerialQueue } from '../core/processes/queue.ts';
import { refuse } from '../core/refusal.ts';
import { otherDoctors } from '../db/doctor-databases.ts';
import { attempts, limitAttempts, PasswordAttemptLimiter, sourceOf, THIS_COMPUTER } from './attempts.ts';
import { makeVerifier, methodOf, newMethod, passwordDigest } from './passwords.ts';

export { attempts, passwordDigest };

/** A practice user as the back end knows him. The verifier of his password never leaves this folder. */
export interface UserRecord {
  id: number;
  deniedPermissions: string[];
  isAdmin: boolean;
  name: string | null;
  practiceUserUuid: string | null;
}

interface UserRow {
  id: number;
  password: string;
  denied_permissions: string;
  is_admin: number;
  name: string | null;
  practice_user_uuid: string | null;
}

export function hasUsers(db: Database): boolean {
  return db.value`SELECT 1 FROM users LIMIT 1` === 1;
}

export function listUsers(db: Database): UserRecord[] {
  return db.all<UserRow>`SELECT * FROM users ORDER BY id`.map(userOfRow);
}

export function getUserById(db: Database, id: number): UserRecord | null {
  const row = db.get<UserRow>`SELECT * FROM users WHERE id = ${id}`;
  return row ? userOfRow(row) : null;
}

export async function findUserByPassword(db: Database, password: string): Promise<UserRecord | null> {
  const [row] = await rowsWithPassword(db, password);
  return row ? userOfRow(row) : null;
}

/** The same for a password that a caller brings: whoever guesses has to wait, at a workstation or in a window. */
export async function findCallingUser(
  { doctor, db }: DoctorData,
  caller: Pick<Caller, 'address' | 'window' | 'session'>,
  password: string,
): Promise<UserRecord | null> {
  const source = sourceOf(caller);
  if (!source) return findUserByPassword(db, password);
  const user = await limitAttempts(source, password, () => findUserByPassword(db, password), caller.session);
  // The practice server logs the requests that it refuses.
  if (!user && !caller.address && password && !attempts.hasMatched(source, password)) {
    await logRefusedAccess(doctor, null, {
      authError: 'invalid_user_password',
      remoteAddress: null,
      userPasswordHash: passwordDigest(password),
    });
  }
  return user;
}

export const newPasswords = new PasswordAttemptLimiter(20);

/**
 * Refuses a password that somebody else has. The refusal tells that it opens an account, so every password offered
 * here counts as a guess. A new user's doesn't, as he is there for all to see: his removal does. Only setting passwords
 * is paused by it.
 */
export async function requireFreePassword(
  here: DoctorData,
  password: string,
  except: string | null,
  { isNewUser = false } = {},
): Promise<void> {
  newPasswords.refuseWhilePaused(THIS_COMPUTER);
  const isInUse = await isPasswordInUse(here, password, except);
  if (isInUse || !isNewUser) newPasswords.recordFailedAttempt(THIS_COMPUTER, password);
  if (isInUse) refuse('password_in_use');
}

/** Whether anybody of the practice but one person has the password; nobody else may take it then. */
export async function isPasswordInUse(
  { doctor, db }: DoctorData,
  password: string,
  except: string | null,
): Promise<boolean> {
  const databases = [db, ...otherDoctors(doctor).map((colleague) => colleague.db)];
  const found = await Promise.all(databases.map((each) => rowsWithPassword(each, password)));
  return found.flat().some((row) => row.practice_user_uuid !== except);
}

export async function createUser(
  { doctor, db }: DoctorData,
  password: string,
  options: { deniedPermissions?: readonly Permission[]; name?: string | null } = {},
): Promise<UserRecord> {
  if (!password.trim()) refuse('Password is required');
  const verifier = await makeVerifier(password, practiceMethod({ doctor, db }));
  return db.transaction(() => {
    const isFirst = !hasUsers(db);
    const denied = isFirst
      ? []
      : [...new Set([...(options.deniedPermissions ?? []), ...defaultDeniedPermissions])];
    const { id } = db.run`INSERT INTO users (password, denied_permissions, is_admin, name)
      VALUES (${verifier}, ${JSON.stringify(denied)}, ${isFirst}, ${options.name?.trim() || null})`;
    const user = getUserById(db, id);
    if (!user) throw new Error('Unable to fetch newly created user');
    announce('users', doctor);
    return user;
  });
}

export async function setUserPassword(practice: DoctorData, id: number, password: string): Promise<number> {
  if (!password.trim()) refuse('Password is required');
  const verifier = await makeVerifier(password, practiceMethod(practice));
  const { changes } = practice.db.run`UPDATE users SET password = ${verifier} WHERE id = ${id}`;
  announce('users', practice.doctor);
  return changes;
}

export function setUserName({ doctor, db }: DoctorData, id: number, name: string | null): number {
  const { changes } = db.run`UPDATE users SET name = ${name?.trim() || null} WHERE id = ${id}`;
  announce('users', doctor);
  return changes;
}

export function setUserDeniedPermissions(
  { doctor, db }: DoctorData,
  id: number,
  denied: readonly string[],
): number {
  const { changes } =
    db.run`UPDATE users SET denied_permissions = ${JSON.stringify(denied)} WHERE id = ${id}`;
  announce('users', doctor);
  return changes;
}

export function deleteUser({ doctor, db }: DoctorData, id: number): number {
  return db.transaction(() => {
    if (isLastAdministrator(listUsers(db), id)) refuse('person_is_admin');
    const person = getUserById(db, id)?.practiceUserUuid;
    const { changes } = db.run`DELETE FROM users WHERE id = ${id}`;
    newPasswords.recordFailedAttempt(THIS_COMPUTER, randomUUID());
    if (person) runHooks('user-removed', db, { doctor, person });
    announce('users', doctor);
    return changes;
  });
}

/** True when the other users would be left without an administrator. Nobody could appoint a new one. */
export function isLastAdministrator(users: readonly UserRecord[], id: number): boolean {
  const admins = users.filter(({ isAdmin }) => isAdmin);
  return users.length > 1 && admins.length === 1 && admins[0]!.id === id;
}

/** The user as a call carries him. */
export function requestUserOf(user: UserRecord): RequestUser {
  return {
    userId: user.id,
    userName: user.name,
    userUuid: user.practiceUserUuid,
    isAdmin: user.isAdmin,
    deniedPermissions: user.deniedPermissions,
  };
}

async function rowsWithPassword(db: Database, password: string): Promise<UserRow[]> {
  const rows = db.all<UserRow>`SELECT * FROM users ORDER BY id`;
  const methods = new Set(rows.flatMap((row) => methodOf(row.password) ?? []));
  const verifiers = await Promise.all([...methods].map((method) => makeVerifier(password, method)));
  return rows.filter((row) => verifiers.includes(row.password));
}

/** How the practice's first password was hashed; a database that came from elsewhere may bring another way. */
export function practiceMethod({ doctor, db }: DoctorData): string {
  for (const each of [{ db }, ...otherDoctors(doctor)]) {
    const method = methodOf(each.db.value<string>`SELECT password FROM users ORDER BY id LIMIT 1` ?? '');
    if (method) return method;
  }
  return newMethod();
}

function userOfRow(row: UserRow): UserRecord {
  return {
    id: row.id,
    deniedPermissions: readDenied(row.denied_permissions),
    isAdmin: row.is_admin === 1,
    name: row.name,
    practiceUserUuid: row.practice_user_uuid,
  };
}

function readDenied(text: string): string[] {
  const keys = parseJson(text);
  return Array.isArray(keys) && keys.every((key) => typeof key === 'string') ? keys : [];
}

const userChanges = new SerialQueue();

/** Serialises changes, so that two people can't get the same password at the same moment. */
export function oneChangeAtATime<Result>(change: () => Promise<Result>): Promise<Result> {
  return userChanges.run('all', change);
}
