/*
 * Lists the sessions of one day across all courses, each with its place in its course. Whole
 * courses are loaded first, because a position has to be counted over all their sessions; those of
 * other days are dropped only afterwards. The result is in the order of the session ids.
 */
import { actSessionsOf, courseState } from '#shared/healthnet/course-state.ts';
import type { CourseSession } from '../../billing/billing.ts';
import { type Database, sql } from '../../core/database.ts';
import { healthNetConfig } from '../config.ts';
import { queryCnsOrdonnances } from '../records/ordonnances.ts';

/** The sessions that were held on a day, without indemnities. */
export function listSessionsOfDay(db: Database, day: string): CourseSession[] {
  const courses = queryCnsOrdonnances(
    db,
    sql`course.id IN (SELECT ordonnance_id FROM cns_sessions WHERE session_date = ${day} AND deleted_at IS NULL)`,
  );
  return courses
    .flatMap((course) => {
      const total = courseState(course, day, healthNetConfig()).allowed;
      // Numbered before the filter by day: the third act of a course has position 3 even if it is
      // the only one that day.
      return actSessionsOf(course).map((session, index) => ({ session, course, position: index + 1, total }));
    })
    .filter(({ session }) => session.date === day)
    .sort((a, b) => a.session.id - b.session.id)
    .map(({ session, course, position, total }) => ({
      patientId: course.patientId,
      ordonnanceId: course.id,
      sessionId: session.id,
      acte: session.acte,
      position,
      total,
      memoId: session.memoId,
      memoNumber: session.memoNumber,
      privateInvoiceId: session.privateInvoiceId,
      consultationId: session.consultationId,
    }));
}
