/*
 * Adds, corrects and deletes the sessions of a course. Each of these operations runs in one
 * transaction: it loads the course, refuses what isn't allowed, writes one row and ends in
 * sessionsChanged, which announces the change and answers the course. Amounts are reckoned in
 * cents and stored in euros. An indemnity's amount has a ceiling taken from the tariff of an act,
 * while an act added here is stored without an amount.
 */
import { isDay, localDay } from '#shared/dates.ts';
import { actAmountAtDate, indemnityFor, inEuros } from '#shared/healthnet/amounts.ts';
import { actSessionsOf, courseState, sessionRefusal, sessionsOn } from '#shared/healthnet/course-state.ts';
import type { HealthNetSession, OrdonnanceRecord } from '#shared/healthnet/records.ts';
import { type Cents, cents } from '#shared/money.ts';
import { actPrices } from '../../billing/billing.ts';
import { type Database, type DoctorData, insert, sql, update } from '../../core/database.ts';
import { announce } from '../../core/events.ts';
import { healthNetConfig } from '../config.ts';
import { changeCourse, requireCourse } from '../courses/courses.ts';
import { refuseHealthNet } from '../healthnet-operation.ts';
import { ordonnancesOfPatient } from '../records/ordonnances.ts';

export function insertCnsSession(
  db: Database,
  course: OrdonnanceRecord,
  date: string,
  acte: string,
  options: {
    lieu?: string;
    indemnity?: boolean;
    /**
     * In cents, unlike the amount in Typed.
     */
    amount?: Cents;
    consultationId?: number;
    /** The visit brought the session, so it goes with the visit. */
    isFromVisit?: boolean;
  } = {},
): number {
  const { places, defaultPlace } = healthNetConfig();
  // The first place that is still configured wins: the given one, then that of the course's last
  // act. The default place is used if neither fits.
  const lieu = [options.lieu, actSessionsOf(course).at(-1)?.lieu].find(
    (place) => place && places.includes(place),
  );
  // Null stands for no amount given, so an amount of 0 is stored as 0.
  return insert(db, 'cns_sessions', {
    ordonnance_id: course.id,
    patient_id: course.patientId,
    session_date: date,
    acte,
    is_indemnity: !!options.indemnity,
    amount: options.amount === undefined ? null : inEuros(options.amount),
    lieu: lieu ?? defaultPlace,
    consultation_data_id: options.consultationId ?? null,
    is_from_visit: !!options.isFromVisit,
    updated_at: sql`datetime('now')`,
  });
}

/** Records the course's next act on a day. */
export function addSession(here: DoctorData, courseId: number, date: string): OrdonnanceRecord {
  const { db } = here;
  return db.transaction(() => {
    const course = requireCourse(db, courseId);
    const [today, config] = [localDay(), healthNetConfig()];
    // The day is checked against all of the patient's courses, not this one alone.
    const refusal = sessionRefusal(course, date, ordonnancesOfPatient(db, course.patientId), today, config);
    if (refusal) refuseHealthNet(refusal);
    // The assertion relies on sessionRefusal having refused a course with no next act. A change to
    // that check must keep this true.
    insertCnsSession(db, course, date, courseState(course, today, config).nextAct!);
    return sessionsChanged(here, courseId);
  });
}

export function addIndemnitySession(
  here: DoctorData,
  { ordonnanceId, code, date = '', amount }: Typed & { ordonnanceId: number; code: string },
): OrdonnanceRecord {
  const { db } = here;
  return db.transaction(() => {
    const course = requireCourse(db, ordonnanceId);
    const [today, config] = [localDay(), healthNetConfig()];
    // A missing or malformed date means today here, whereas a correction keeps the session's own
    // date.
    const day = isDay(date) ? date : today;
    if (!config.indemnities.includes(code)) refuseHealthNet('invalid');
    if (!courseState(course, today, config).isOpen) refuseHealthNet('locked');
    // Days are compared as text, so they must be written year first. The day of the prescription
    // and today are both allowed.
    if (day > today || day < course.date!) refuseHealthNet('date');
    const ofDay = course.sessions.filter((session) => session.date === day);
    // A course can have several indemnities on one day, but only one of each code.
    if (ofDay.some((session) => session.isIndemnity && session.acte === code)) {
      refuseHealthNet('indemnityNotAllowed');
    }
    const held = ofDay.find(({ isIndemnity }) => !isIndemnity);
    if (isDuringSession(code) && !held) refuseHealthNet('indemnityNotAllowed');
    // Without an act to go by, or a tariff for it on that day, there is no ceiling, and the
    // indemnity is refused.
    const most = mostFor(db, course, code, day) ?? refuseHealthNet('price');
    // It takes the place of the act held that day, if there was one. The highest amount stands in
    // where no usable one was typed.
    insertCnsSession(db, course, day, code, {
      indemnity: true,
      lieu: held?.lieu,
      amount: cappedAt(most, amount) ?? most,
    });
    return sessionsChanged(here, course.id);
  });
}

interface Typed {
  date?: string;
  lieu?: string;
  /** In euros. */
  amount?: number;
}

/** Corrects a session that isn't billed. */
export function updateSession(here: DoctorData, id: number, typed: Typed): OrdonnanceRecord {
  const { db } = here;
  return db.transaction(() => {
    const { course, session } = findSession(db, id);
    const [today, config] = [localDay(), healthNetConfig()];
    // Tested before anything typed is looked at, so even the place of a billed session can't be
    // changed.
    if (isBilled(session) || !courseState(course, today, config).isOpen) refuseHealthNet('locked');
    const date = typed.date && isDay(typed.date) ? typed.date : session.date;
    // The rules on days apply only when the day changes. Otherwise, a session could not have its
    // place corrected without passing them again.
    if (date !== session.date) {
      if (date > today || date < (course.date ?? '')) refuseHealthNet('date');
      // Looks through all the patient's courses. The session itself is still stored under its old
      // day, so whatever is found on the new day is another one. Indemnities may move to a day
      // that has a session.
      const others = sessionsOn(ordonnancesOfPatient(db, course.patientId), date);
      if (!session.isIndemnity && others.length) refuseHealthNet('sessionNotAllowed');
    }
    const lieu = typed.lieu && config.places.includes(typed.lieu) ? typed.lieu : session.lieu;
    // If no ceiling can be worked out any more, the stored amount serves as one: it can be lowered
    // but not raised.
    const most = mostFor(db, course, session.acte, date) ?? cents(session.amount);
    // An amount typed for an act is ignored. For an indemnity, a missing, zero or negative amount
    // gives undefined, not the ceiling as it does when adding.
    const amount = session.isIndemnity ? cappedAt(most, typed.amount) : undefined;
    update(db, 'cns_sessions', id, {
      session_date: date,
      lieu,
      amount: amount === undefined ? undefined : inEuros(amount),
      updated_at: sql`datetime('now')`,
    });
    return sessionsChanged(here, course.id);
  });
}

/** Only what is neither billed nor part of a finished course. */
export function deleteSession(here: DoctorData, id: number): OrdonnanceRecord {
  const { db } = here;
  return db.transaction(() => {
    const { course, session } = findSession(db, id);
    // Less strict than correcting, which asks for an open course: here only the status 'done'
    // locks it.
    const isLocked = course.status === 'done' || isBilled(session);
    if (isLocked) refuseHealthNet('locked');
    // The row stays, and the queries for sessions pass over it through deleted_at.
    update(db, 'cns_sessions', id, { deleted_at: sql`datetime('now')` });
    return sessionsChanged(here, course.id);
  });
}

/** The day's list of what is still to be billed shows sessions too. */
function sessionsChanged(here: DoctorData, courseId: number): OrdonnanceRecord {
  announce('invoices', here.doctor);
  // The change is empty because the session's row is already written; the call is made for the
  // course that it answers.
  return changeCourse(here, courseId, {});
}

/**
 * Finds the course through the session's row, then takes the session from the course's own list.
 * That record carries the memo and invoice ids that isBilled tests. An unknown or deleted id is
 * refused as 'notFound'.
 */
function findSession(db: Database, id: number) {
  const courseId = db.value<number>`SELECT ordonnance_id FROM cns_sessions WHERE id = ${id} AND deleted_at IS NULL`;
  const course = requireCourse(db, courseId ?? refuseHealthNet('notFound'));
  return { course, session: course.sessions.find((session) => session.id === id)! };
}

/**
 * When sessions are loaded, both ids are filled only from memos and invoices that aren't deleted,
 * so a session whose invoice was deleted counts as not billed.
 */
const isBilled = ({ memoId, privateInvoiceId }: HealthNetSession) => !!memoId || !!privateInvoiceId;

/** This indemnity is asked for beside a session, the others in place of one. */
const isDuringSession = (code: string) => code === 'DCP2';

/** The most that an indemnity may cost on a day: a share of the act that was held, or that would have been next. */
function mostFor(db: Database, course: OrdonnanceRecord, code: string, day: string): Cents | null {
  const config = healthNetConfig();
  // The act held is looked up on the given day, but the next act is the course's next one as of
  // today, even if the day lies in the past.
  const act = isDuringSession(code)
    ? sessionsOn([course], day)[0]?.acte
    : courseState(course, localDay(), config).nextAct;
  // The tariff is the one in force on the indemnity's day, not today's.
  const tariff = act && actAmountAtDate(act, day, actPrices(db));
  return tariff ? indemnityFor(code, tariff, config) : null;
}

/**
 * The typed amount is in euros and the ceiling in cents. With a ceiling of 2000, typing 15 gives
 * 1500 and typing 30 gives 2000. Nothing, zero or a negative amount gives undefined, and the
 * caller decides what that means.
 */
const cappedAt = (most: Cents, typed: number | undefined): Cents | undefined =>
  typed && typed > 0 ? Math.min(cents(typed), most) : undefined;
