/*
 * Tells what is wrong with a session for display, and what stops a choice of sessions from being
 * billed. `firstSessionProblem` reuses the flags of `sessionFlags` one at a time, so the screen
 * and the billing check judge a day alike. The order of acts comes from the position of their
 * codes in `initialPlan`.
 */
import { addMonths } from '../dates.ts';
import type { HealthNetConfig } from './config.ts';
import { actSessionsOf, isOutOfTitle, sessionsOn } from './course-state.ts';
import type { HealthNetSession, OrdonnanceRecord } from './records.ts';

/** What is wrong with a session: the warnings under its day. */
export type SessionFlag = 'future' | 'outOfTitle' | 'twoSameDay' | 'order';

export function sessionFlags(
  course: OrdonnanceRecord,
  session: HealthNetSession,
  coursesOfPatient: readonly OrdonnanceRecord[],
  today: string,
  config: HealthNetConfig,
): SessionFlag[] {
  const flags: SessionFlag[] = session.date > today ? ['future'] : [];
  // An indemnity can be in the future, but the rules on titles, days and order are for acts.
  if (session.isIndemnity) return flags;
  if (isOutOfTitle(course, session.date)) flags.push('outOfTitle');
  // The given course takes the place of its own copy in the list; otherwise its sessions would
  // count twice and each day would look doubled.
  const others = coursesOfPatient.filter(({ id }) => id !== course.id);
  if (sessionsOn([course, ...others], session.date).length > 1) flags.push('twoSameDay');
  const before = previousAct(session.acte, config);
  // Only the act just before this one in the plan is compared, by its first session. If it has
  // none, no order is broken here.
  const first = before && actSessionsOf(course).find(({ acte }) => acte === before);
  if (first && session.date < first.date) flags.push('order');
  return flags;
}

/** What keeps sessions from being billed on a memo. */
export type SessionProblem =
  | { kind: 'outOfTitle' | 'twoSameDay'; date: string }
  /** The session that must be billed first, or was held too early. */
  | { kind: 'sequence'; acte: string; date: string }
  | { kind: 'accidentNumber' };

/** How long the CNS covers an accident's sessions without its number. */
const ACCIDENT_MONTHS = 3;

/**
 * Returns one problem at most, in a fixed order: title, doubled day, sequence, accident number. A
 * future date alone is not a problem here.
 */
export function firstSessionProblem(
  course: OrdonnanceRecord,
  chosen: readonly HealthNetSession[],
  coursesOfPatient: readonly OrdonnanceRecord[],
  today: string,
  config: HealthNetConfig,
): SessionProblem | null {
  // `filter` makes a new array, so the sort leaves the caller's choice as it was. The earliest
  // faulty day is the one reported.
  const acts = chosen.filter(({ isIndemnity }) => !isIndemnity).sort((a, b) => (a.date < b.date ? -1 : 1));
  const outside = acts.find(({ date }) => isOutOfTitle(course, date));
  if (outside) return { kind: 'outOfTitle', date: outside.date };
  const flagged = (flag: SessionFlag) =>
    acts.find((session) => sessionFlags(course, session, coursesOfPatient, today, config).includes(flag));
  const double = flagged('twoSameDay');
  if (double) return { kind: 'twoSameDay', date: double.date };
  // A session left out comes before one held too early, and the problem then names the session
  // that was left out, not a chosen one.
  const broken = skippedSession(course, acts, config) ?? flagged('order');
  if (broken) return { kind: 'sequence', acte: broken.acte, date: broken.date };
  const { accident } = course;
  // The last day is still covered: for an accident on 2024-01-15, a session on 2024-04-15 passes
  // and one on 2024-04-16 is late. Indemnities count here too.
  const isLate = ({ date }: HealthNetSession) =>
    !!accident?.date && date > addMonths(accident.date, ACCIDENT_MONTHS);
  return accident?.date && !accident.number && chosen.some(isLate) ? { kind: 'accidentNumber' } : null;
}

/** The first session of an earlier act that would stay unbilled. */
export function skippedSession(
  course: OrdonnanceRecord,
  chosen: readonly HealthNetSession[],
  { initialPlan }: HealthNetConfig,
): HealthNetSession | undefined {
  // An act outside the plan ranks -1, so it is neither reported as skipped nor makes others look
  // skipped.
  const rank = ({ acte }: HealthNetSession) => initialPlan.findIndex(({ code }) => code === acte);
  // With nothing chosen this is -Infinity, and no session ranks below it.
  const last = Math.max(...chosen.map(rank));
  return actSessionsOf(course).find(
    (session) =>
      !session.memoId &&
      !session.privateInvoiceId &&
      !chosen.some(({ id }) => id === session.id) &&
      rank(session) >= 0 &&
      rank(session) < last,
  );
}

/**
 * The first act of the plan and an act outside it have no predecessor.
 */
function previousAct(act: string, { initialPlan }: HealthNetConfig): string | undefined {
  const rank = initialPlan.findIndex(({ code }) => code === act);
  return rank > 0 ? initialPlan[rank - 1]!.code : undefined;
}
