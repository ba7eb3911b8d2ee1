import type { DoctorCode } from '../core/doctor-code.ts';

/**
 * What the back end knows of each window: whose account it has open, and the password of the person signed
 * in there. In memory only, so that neither ever lies in a page or on disk; a reload of the page keeps both.
 */
interface Session {
  doctor: DoctorCode | null;
  password: string | null;
}
const sessions = new Map<string, Session>();

export const sessionOf = (window: string): Readonly<Session> =>
  sessions.get(window) ?? { doctor: null, password: null };

export function setWindowDoctor(window: string, doctor: DoctorCode | null): void {
  const before = sessionOf(window);
  sessions.set(window, { doctor, password: before.doctor === doctor ? before.password : null });
}

export function setWindowPassword(window: string, password: string | null): void {
  sessions.set(window, { ...sessionOf(window), password });
}

export const forgetWindow = (window: string): boolean => sessions.delete(window);
