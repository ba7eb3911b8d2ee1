import { defaultDeniedPermissions, type Permission } from '#shared/permissions.ts';
import type { RequestUser } from '../core/operation.ts';
import type { Database } from '../db/database.ts';
import { makeVerifier, newSalt, passwordDigest, readVerifier, sameVerifier } from './passwords.ts';

/** A practice user as the back end knows him. The verifier never leaves this folder. */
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

/** Found passwords, until a user of that database changes: the hash is slow and a station asks all day. */
const found = new WeakMap<Database, { version: number; users: Map<string, number> }>();

export async function findUserByPassword(db: Database, password: string): Promise<UserRecord | null> {
  const version = usersVersion(db);
  let known = found.get(db);
  if (known?.version !== version) {
    known = { version, users: new Map() };
    found.set(db, known);
  }
  const digest = passwordDigest(password);
  const id = known.users.get(digest) ?? (await matchingUser(db, password));
  if (id === null) return null;
  known.users.set(digest, id);
  return getUserById(db, id);
}

export async function createUser(
  db: Database,
  password: string,
  options: { deniedPermissions?: readonly Permission[]; name?: string | null } = {},
): Promise<UserRecord> {
  if (!password.trim()) throw new Error('Password is required');
  const verifier = await makeVerifier(password, practiceSalt(db) ?? newSalt());
  return db.transaction(() => {
    const isFirst = !hasUsers(db);
    const denied = isFirst
      ? []
      : [...new Set([...(options.deniedPermissions ?? []), ...defaultDeniedPermissions])];
    const { id } = db.run`INSERT INTO users (password, denied_permissions, is_admin, name)
      VALUES (${verifier}, ${JSON.stringify(denied)}, ${isFirst}, ${options.name?.trim() || null})`;
    usersChanged(db);
    const user = getUserById(db, id);
    if (!user) throw new Error('Unable to fetch newly created user');
    return user;
  });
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

const versions = new WeakMap<Database, number>();
const usersVersion = (db: Database) => versions.get(db) ?? 0;
/** To be called by whatever writes to the users of a database. */
export function usersChanged(db: Database): void {
  versions.set(db, usersVersion(db) + 1);
}

async function matchingUser(db: Database, password: string): Promise<number | null> {
  const rows = db.all<{ id: number; password: string }>`SELECT id, password FROM users`;
  const hashes = new Map<string, string>();
  for (const row of rows) {
    const salt = readVerifier(row.password)?.salt;
    if (!salt) continue;
    const key = salt.toString('base64url');
    if (!hashes.has(key)) hashes.set(key, await makeVerifier(password, salt));
    if (sameVerifier(hashes.get(key)!, row.password)) return row.id;
  }
  return null;
}

function practiceSalt(db: Database): Buffer | null {
  const stored = db.value<string>`SELECT password FROM users ORDER BY id LIMIT 1`;
  return (stored && readVerifier(stored)?.salt) || null;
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
  try {
    const keys = JSON.parse(text);
    return Array.isArray(keys) && keys.every((key) => typeof key === 'string') ? keys : [];
  } catch {
    return [];
  }
}
