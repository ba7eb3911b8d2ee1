import { fold } from '#shared/text.ts';
import { activityOfDay } from '../core/calls/activity-log.ts';
import { practiceOf } from '../core/data/demo-practice.ts';
import type { DoctorCode } from '../core/data/doctor-code.ts';
import { heldDoctors } from '../core/data/installation.ts';
import type { Database } from '../core/database.ts';
import { refuse } from '../core/refusal.ts';
import { databaseOf } from '../db/doctor-databases.ts';
import { doctorDisplayName } from '../db/doctor-name.ts';
import { getDoctorRow } from '../doctors/doctors.ts';
import { limitAttempts } from './attempts.ts';
import { linkPeople } from './link-people.ts';
import { findUserByPassword, listUsers, type UserRecord } from './users.ts';

/**
 * A person who works for several doctors has a row in each database, all with the same uuid, name and password. This
 * file merges them into one view of the practice.
 */
export interface PracticeDoctorEntry {
  doctor: DoctorCode;
  db: Database;
  name: string;
  /** Without the first name, unless two doctors would read alike. */
  shortName: string;
  archived: boolean;
  users: UserRecord[];
  /** The caller, when one of his passwords is known here. */
  me: UserRecord | null;
  myPassword: string | null;
}

export interface PracticeUsersScan {
  entries: PracticeDoctorEntry[];
  active: PracticeDoctorEntry[];
  /** Doctors whose databases can't be opened. */
  unavailable: DoctorCode[];
  /** Whose each of the caller's passwords is, doctor by doctor. */
  owners: Map<string, Map<DoctorCode, UserRecord>>;
}

/** A person's account at one doctor. */
export interface PracticeSignIn {
  userId: number;
  isAdmin: boolean;
  deniedPermissions: string[];
  /** Those that wait for anybody once he leaves. His results and scans, which have a document, go to a colleague. */
  openTasks: number;
}

export interface PracticePerson {
  uuid: string;
  name: string | null;
  number: number;
  me: boolean;
  /** By doctor code. */
  signIns: Record<string, PracticeSignIn>;
  /** The caller may change name and password. */
  editable: boolean;
  removable: boolean;
}

/** Wrong passwords count against `address`. */
export interface Asking {
  address: string | null;
  /** The passwords that the calling computer holds for a doctor, the likeliest first. */
  passwordsAt(doctor: DoctorCode): string[];
}

/** Who works where, as far as the caller may see it: the doctors who know him, and those without users. */
export async function getPracticeUsers(call: Asking) {
  const practice = await scanPracticeUsers(call);
  const { entries, active } = practice;
  if (active.some(({ users }) => users.length) && !entries.some(({ me }) => me)) {
    refuse('unknown_person', { isMissing: !entries.some(({ doctor }) => call.passwordsAt(doctor).length) });
  }
  return buildPracticeUsersView(practice);
}

export function buildPracticeUsersView({ entries, active }: PracticeUsersScan) {
  const visible = entries
    .filter(({ users, me }) => me || !users.length)
    .sort((one, other) => Number(one.archived) - Number(other.archived));
  const admin = active.find(({ me }) => me?.isAdmin)?.me;
  return {
    doctors: visible.map(({ doctor, name, shortName, archived, users, me }) => ({
      code: doctor,
      name,
      shortName,
      archived,
      hasUsers: users.length > 0,
      admin: me?.isAdmin === true,
    })),
    people: peopleOf(visible, entries, active),
    /** Nobody has a password yet. */
    firstUser: active.every(({ users }) => !users.length),
    isAdmin: admin !== undefined,
    /** The caller as the administrator whom a doctor without users gets first. */
    admin: admin ? { uuid: admin.practiceUserUuid, name: admin.name, number: admin.id } : null,
  };
}

/** What was done on a day in a doctor's account, for its administrators. */
export async function readSignInLog(call: Asking, doctor: string, date: string) {
  const { entries } = await scanPracticeUsers(call);
  const entry = entries.find((each) => each.doctor === doctor);
  if (!entry?.me?.isAdmin) refuse('permission_denied');
  const names = new Map(entry.users.map(({ id, name }) => [id, name]));
  return (await activityOfDay(date, entry.doctor))
    .toReversed()
    .map(({ timestamp, category, action, userId, details }) => ({
      timestamp,
      category,
      action,
      userId,
      userName: names.get(userId ?? 0) ?? null,
      details: details as Record<string, unknown> | null,
    }));
}

/** Reads every database afresh, and identifies the caller by the passwords that the calling computer holds. */
export async function scanPracticeUsers({ address, passwordsAt }: Asking): Promise<PracticeUsersScan> {
  const unavailable: DoctorCode[] = [];
  const doctors = practiceOf(heldDoctors());
  linkPeople(doctors);
  const found = doctors.flatMap((doctor) => {
    try {
      return readEntry(doctor) ?? [];
    } catch (error) {
      console.error(`[users] the database of ${doctor} can't be opened:`, error);
      unavailable.push(doctor);
      return [];
    }
  });
  const entries = found
    .map((entry) => {
      const isAlone = found.every((other) => other === entry || other.shortName !== entry.shortName);
      return isAlone ? entry : { ...entry, shortName: entry.name };
    })
    .sort(
      (one, other) =>
        one.shortName.localeCompare(other.shortName) || Number(one.doctor) - Number(other.doctor),
    );

  const owners = new Map<string, Map<DoctorCode, UserRecord>>();
  for (const password of new Set(entries.flatMap(({ doctor }) => passwordsAt(doctor)))) {
    const find = () => findOwner(entries, password);
    const owner = await (address ? limitAttempts(address, password, find) : find());
    if (owner) owners.set(password, owner);
  }
  for (const entry of entries) {
    const ownerOf = (password: string | null) => owners.get(password ?? '')?.get(entry.doctor) ?? null;
    entry.myPassword = passwordsAt(entry.doctor).find(ownerOf) ?? null;
    entry.me = ownerOf(entry.myPassword);
  }
  return { entries, active: entries.filter(({ archived }) => !archived), unavailable, owners };
}

function readEntry(doctor: DoctorCode): PracticeDoctorEntry | null {
  const db = databaseOf(doctor);
  const row = getDoctorRow(db);
  if (!row) return null;
  const name = doctorDisplayName(db) ?? doctor;
  const shortName = [row.title, row.surname].filter(Boolean).join(' ') || name;
  const archived = row.archived === 1;
  return { doctor, db, name, shortName, archived, users: listUsers(db), me: null, myPassword: null };
}

/** The person's row at each doctor where the password fits; returns nothing for a password that nobody has. */
async function findOwner(entries: PracticeDoctorEntry[], password: string) {
  const rows = new Map<DoctorCode, UserRecord>();
  for (const { doctor, db } of entries) {
    const user = await findUserByPassword(db, password);
    if (user) rows.set(doctor, user);
  }
  return rows.size ? rows : null;
}

/** Named people in the order of the alphabet, then the others. */
function peopleOf(
  visible: PracticeDoctorEntry[],
  entries: PracticeDoctorEntry[],
  active: PracticeDoctorEntry[],
): PracticePerson[] {
  const people = new Map<string, PracticePerson>();
  const own = new Set(entries.map(({ me }) => me?.practiceUserUuid));
  for (const { doctor, db, users } of visible) {
    const tasks = openTasksIn(db);
    for (const { id, practiceUserUuid: uuid, name, isAdmin, deniedPermissions } of users) {
      if (!uuid) continue;
      const person = people.get(uuid) ?? {
        uuid,
        name,
        number: id,
        me: own.has(uuid),
        signIns: {},
        ...rightsOver(uuid, entries, active),
      };
      person.name ??= name;
      person.signIns[doctor] = { userId: id, isAdmin, deniedPermissions, openTasks: tasks.get(uuid) ?? 0 };
      people.set(uuid, person);
    }
  }
  const key = (name: string) => fold(name);
  return [...people.values()].sort((one, other) => {
    if (!one.name || !other.name) return Number(!one.name) - Number(!other.name) || one.number - other.number;
    return key(one.name).localeCompare(key(other.name)) || one.number - other.number;
  });
}

/** The last administrator of a practice goes last. */
function rightsOver(uuid: string, entries: PracticeDoctorEntry[], active: PracticeDoctorEntry[]) {
  const isPerson = (user: UserRecord) => user.practiceUserUuid === uuid;
  const where = active.filter(({ users }) => users.some(isPerson));
  const foreign = entries.filter(({ users, me }) => users.some(isPerson) && !me?.isAdmin);
  const editable = where.length > 0 && !foreign.length;
  const isAdmin = where.some(({ users }) => users.some((user) => isPerson(user) && user.isAdmin));
  const isLast = active.every(({ users }) => users.every(isPerson));
  return { editable, removable: where.length > 0 && foreign.every(isLeftToPractice) && (!isAdmin || isLast) };
}

/** An archived doctor whose only user leaves passes to the administrator who removes that user. */
export const isLeftToPractice = ({ archived, users }: PracticeDoctorEntry): boolean =>
  archived && users.length === 1;

function openTasksIn(db: Database): Map<string, number> {
  const rows = db.all<{ person: string; count: number }>`
    SELECT assignee_uuid AS person, count(*) AS count FROM tasks
    WHERE assignee_uuid IS NOT NULL AND file_id IS NULL AND done_at IS NULL AND deleted_at IS NULL
    GROUP BY assignee_uuid`;
  return new Map(rows.map(({ person, count }) => [person, count]));
}
