import { randomUUID } from 'node:crypto';
import { closePageSitesOf } from '../core/calls/page-sites.ts';
import type { DoctorCode } from '../core/data/doctor-code.ts';
import { getStoredUserPassword, knownDoctors, setStoredUserPassword } from '../core/data/installation.ts';
import { announce } from '../core/events.ts';
import type { AccountDatabase, RequestUser } from '../core/operation.ts';

/**
 * A window's session: the open doctor, the signed-in user and the password. It lives in memory only, so that no
 * password is in a page or on disk, and it survives a reload.
 */
interface Session {
  doctor: DoctorCode | null;
  user: RequestUser | null;
  password: string | null;
  /**
   * The key of whoever typed his password last. He stays known once he leaves an account, and through any that opens by a
   * remembered password. Missing until somebody types his.
   */
  person?: string;
  /** Missing if the practice server has an earlier version. */
  account?: AccountDatabase;
}
const sessions = new Map<string, Session>();
const nobody: Session = { doctor: null, user: null, password: null };

/** One person may have several passwords. */
export const keyOf = ({ userUuid, userId }: RequestUser): string => userUuid ?? String(userId);

export const sessionOf = (window: string): Readonly<Session> => sessions.get(window) ?? nobody;

const keys = new Map<string, string>();

/** Tells the password limiter that a call belongs to a sign-in. It changes whenever somebody else signs in. */
export const sessionKeyOf = (window: string): string | undefined => keys.get(window);

/** The windows that have a doctor's account open. */
export const sessionsAt = (doctor: DoctorCode): string[] =>
  [...sessions].flatMap(([window, session]) => (session.doctor === doctor ? window : []));

/** Pass null to end the session, which returns the window to the choice of a doctor. */
export function setSession(window: string, session: Session | null): void {
  const former = sessionOf(window);
  if (session?.password !== former.password) keys.set(window, randomUUID());
  sessions.set(window, session ?? nobody);
  // They may show a patient, or somebody who is signed in there.
  if (former.doctor && session?.doctor !== former.doctor) closePageSitesOf(window);
  announce('session', null);
}

/** Updates the sessions and the remembered passwords after a password change. */
export function replacePassword(old: string, password: string): void {
  for (const doctor of knownDoctors()) {
    if (getStoredUserPassword(doctor) === old) setStoredUserPassword(doctor, password);
  }
  for (const [window, session] of sessions) {
    if (session.password === old) sessions.set(window, { ...session, password });
  }
  announce('session', null);
}

/** A password opens more doctors now. It is remembered for them only if it is remembered already. */
export function spreadPassword(password: string, doctors: readonly DoctorCode[]): void {
  const known = knownDoctors();
  if (!known.some((doctor) => getStoredUserPassword(doctor) === password)) return;
  for (const doctor of doctors) if (known.includes(doctor)) setStoredUserPassword(doctor, password);
}

let settled: Promise<unknown> = Promise.resolve();

/**
 * A change of users is announced before its answer arrives. The windows' calls wait for it, because they would be
 * refused with the old password.
 */
export function changingPasswords(change: () => Promise<void>): Promise<void> {
  const changed = change();
  settled = Promise.allSettled([settled, changed]).then(() => {});
  return changed;
}
export const passwordsSettled = (): Promise<unknown> => settled;

/** Signs the owner of a password out of a window, and remembers him no longer. */
export function forgetPassword(password: string, window: string): void {
  for (const doctor of knownDoctors()) {
    if (getStoredUserPassword(doctor) === password) setStoredUserPassword(doctor, null);
  }
  if (sessionOf(window).password === password) setSession(window, null);
  else announce('session', null);
}

export function forgetWindow(window: string): void {
  sessions.delete(window);
  keys.delete(window);
}
