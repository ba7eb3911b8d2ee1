import type { DoctorCode } from '../core/doctor-code.ts';
import { announce } from '../core/events.ts';
import { getStoredUserPassword, knownDoctors, setStoredUserPassword } from '../core/installation.ts';
import type { RequestUser } from '../core/operation.ts';

/**
 * What the back end knows of each window: whose account it has open, who signed in there, and with which
 * password. In memory only, so that no password ever lies in a page or on disk; a reload of the page keeps all.
 */
interface Session {
  doctor: DoctorCode | null;
  user: RequestUser | null;
  password: string | null;
}
const sessions = new Map<string, Session>();
const nobody: Session = { doctor: null, user: null, password: null };

export const sessionOf = (window: string): Readonly<Session> => sessions.get(window) ?? nobody;

/** The windows that have a doctor's account open. */
export const sessionsAt = (doctor: DoctorCode): string[] =>
  [...sessions].flatMap(([window, session]) => (session.doctor === doctor ? window : []));

/** Nothing ends the window's session: it is back at the choice of a doctor. */
export function setSession(window: string, session: Session | null): void {
  sessions.set(window, session ?? nobody);
  announce('session', null);
}

/** Somebody has another password: his windows, and what this computer remembers, follow. */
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
 * A change of people is told to the windows before its answer is here. Their calls wait for it: with the password of
 * before they would be refused.
 */
export function changingPasswords(change: () => Promise<void>): Promise<void> {
  const changed = change();
  settled = Promise.allSettled([settled, changed]).then(() => {});
  return changed;
}
export const passwordsSettled = (): Promise<unknown> => settled;

/** Whoever has the password is signed out of this computer. */
export function forgetPassword(password: string): void {
  for (const doctor of knownDoctors()) {
    if (getStoredUserPassword(doctor) === password) setStoredUserPassword(doctor, null);
  }
  for (const [window, session] of sessions) {
    if (session.password === password) sessions.set(window, nobody);
  }
  announce('session', null);
}

export const forgetWindow = (window: string): boolean => sessions.delete(window);
