import { addDays, addMonths, daysBetween } from '../dates.ts';
import type { HealthNetConfig } from './config.ts';
import type { HealthNetSession, OrdonnanceRecord } from './records.ts';

/** What can be done with a course today. */
export interface CourseState {
  /** The CNS has accepted it, so it has a title. */
  isAuthorised: boolean;
  /** Sessions can be recorded, changed and deleted. */
  isOpen: boolean;
  /** The sessions that aren't indemnities, in the order of their days: as many as `done` of the `allowed`. */
  actSessions: HealthNetSession[];
  done: number;
  allowed: number;
  /** The act of the next session, or null if there is none left. */
  nextAct: string | null;
  /** All sessions were held, or the title has run out. */
  isDue: boolean;
  nextStep: CourseStep | null;
  /** What can be billed on a memo, indemnities included. */
  billable: HealthNetSession[];
  /** The sessions of a refused or closed course that only the patient can pay. */
  toPatient: HealthNetSession[];
  /** Until when the title must be asked for. */
  deadline: { day: string; daysLeft: number } | null;
}

/** "title": type in the title that the patient has. "refusal": read why the CNS said no. */
export type CourseStep = 'send' | 'title' | 'refusal' | 'finish' | 'memo';

/** Whether only the patient can pay its sessions. */
export const isRefusedCourse = ({ status }: OrdonnanceRecord): boolean =>
  status === 'ko' || status === 'closed';

export function courseState(course: OrdonnanceRecord, today: string, config: HealthNetConfig): CourseState {
  const isAuthorised = hasTitle(course);
  const isRefused = isRefusedCourse(course);
  const isOpen =
    !isRefused && course.status !== 'done' && !!course.date && (course.source === 'cns' || isAuthorised);
  const actSessions = actSessionsOf(course);
  const plan = planOf(course, config);
  const allowed = plan.reduce((sum, { count }) => sum + count, 0);
  const nextAct = plan.find(({ code, count }) => sessionsOfAct(course, code).length < count)?.code ?? null;
  const isDue =
    (allowed > 0 && actSessions.length >= allowed) ||
    (!!course.reply?.validTo && course.reply.validTo < today);
  const unbilled = course.sessions.filter(({ memoId, privateInvoiceId }) => !memoId && !privateInvoiceId);
  const billable = isAuthorised && !isRefused ? unbilled.filter(({ date }) => date <= today) : [];
  return {
    isAuthorised,
    isOpen,
    actSessions,
    done: actSessions.length,
    allowed,
    nextAct,
    isDue,
    nextStep: nextStepOf(course, isAuthorised, isDue, billable.length > 0),
    billable,
    toPatient: isRefused ? unbilled : [],
    deadline: deadlineOf(course, today, config),
  };
}

export const hasTitle = ({ reply }: OrdonnanceRecord): boolean => reply?.decision === 'ACC';

export const actSessionsOf = ({ sessions }: OrdonnanceRecord): HealthNetSession[] =>
  sessions.filter(({ isIndemnity }) => !isIndemnity);

export const sessionsOfAct = (course: OrdonnanceRecord, act: string): HealthNetSession[] =>
  actSessionsOf(course).filter(({ acte }) => acte === act);

/** The day from which a course counts: its first session of the first act, else the prescription's. */
export const startOf = (course: OrdonnanceRecord, config: HealthNetConfig): string | null =>
  sessionsOfAct(course, config.initialPlan[0]?.code ?? '')[0]?.date ?? course.date;

/** True if the day lies outside the validity of the course's title. Without a title, no day does. */
export function isOutOfTitle(course: OrdonnanceRecord, day: string): boolean {
  const { validFrom, validTo } = course.reply ?? {};
  return hasTitle(course) && ((!!validFrom && day < validFrom) || (!!validTo && day > validTo));
}

/** The last day on which a session can still be recorded. */
export const lastSessionDay = (course: OrdonnanceRecord, today: string): string => {
  const end = hasTitle(course) && course.reply?.validTo;
  return end && end < today ? end : today;
};

/** Why no session of the next act can be recorded on a day, or null if it can. */
export function sessionRefusal(
  course: OrdonnanceRecord,
  day: string,
  coursesOfPatient: readonly OrdonnanceRecord[],
  today: string,
  config: HealthNetConfig,
): 'locked' | 'date' | 'sessionNotAllowed' | null {
  const { isOpen, nextAct } = courseState(course, today, config);
  if (!isOpen || !nextAct) return 'locked';
  if (day < course.date! || day > lastSessionDay(course, today)) return 'date';
  return sessionsOn(coursesOfPatient, day).length ? 'sessionNotAllowed' : null;
}

/** The act sessions that a patient had on a day, whatever the course. */
export const sessionsOn = (courses: readonly OrdonnanceRecord[], day: string): HealthNetSession[] =>
  courses.flatMap(actSessionsOf).filter(({ date }) => date === day);

/** How many of each act the CNS allows, or else the doctor. */
const allowedActs = (course: OrdonnanceRecord) =>
  hasTitle(course)
    ? course.reply!.lines.map(({ code, authorized }) => ({ code, count: authorized }))
    : course.actes;

export const allowedSessions = (course: OrdonnanceRecord): number =>
  allowedActs(course).reduce((sum, { count }) => sum + count, 0);

/** The acts of a course in the order in which they must be held, with how many are allowed. */
function planOf(course: OrdonnanceRecord, { acts }: HealthNetConfig) {
  const allowed = allowedActs(course);
  return acts.flatMap((code) => {
    const count = allowed.filter((act) => act.code === code).reduce((sum, act) => sum + act.count, 0);
    return count > 0 ? [{ code, count }] : [];
  });
}

function nextStepOf(
  { status, source }: OrdonnanceRecord,
  isAuthorised: boolean,
  isDue: boolean,
  isBillable: boolean,
): CourseStep | null {
  if (status === 'draft' || status === 'tosend') return source === 'titre' ? 'title' : 'send';
  if (status === 'ko') return 'refusal';
  if (status === 'ok' && isDue) return 'finish';
  return isAuthorised && isBillable ? 'memo' : null;
}

function deadlineOf({ status, date }: OrdonnanceRecord, today: string, config: HealthNetConfig) {
  if (!date || !['draft', 'tosend', 'ko'].includes(status)) return null;
  const day = addDays(date, config.demautDeadlineDays);
  return { day, daysLeft: daysBetween(today, day) };
}

/** The title's rate, else the one for the patient's age on the day of the prescription. */
export function rateOf(course: OrdonnanceRecord, matricule: string, config: HealthNetConfig): number {
  if (course.reply?.taux) return course.reply.taux;
  const born = matricule.replace(/\D/g, '').replace(/^(\d{4})(\d{2})(\d{2}).*/, '$1-$2-$3');
  const isMinor = /^\d{4}-\d{2}-\d{2}$/.test(born) && addMonths(born, 18 * 12) > (course.date ?? '');
  return isMinor ? config.tauxMinor : config.taux;
}
