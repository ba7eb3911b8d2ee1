import type { DoctorCode } from '../core/doctor-code.ts';
import { announce } from '../core/events.ts';
import { getStoredUserPassword, knownDoctors, setStoredUserPassword } from '../core/installation.ts';
import type { OwnPassword, RequestUser } from '../core/operation.ts';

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

/** The person at a window has another password: his other windows, and what this computer remembers, follow. */
export function takeNewPassword(window: string, { password, user }: OwnPassword): void {
  const old = sessionOf(window).password;
  for (const doctor of old ? knownDoctors() : []) {
    if (getStoredUserPassword(doctor) === old) setStoredUserPassword(doctor, password);
  }
  for (const [each, session] of sessions) {
    if (each === window) sessions.set(each, { ...session, password, user: user ?? session.user });
    else if (old && session.password === old) sessions.set(each, { ...session, password });
  }
  announce('session', null);
}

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
