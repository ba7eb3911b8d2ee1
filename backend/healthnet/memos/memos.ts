/*
 * Turns sessions of a course into numbered memos and carries those through payment, filing away,
 * deletion, a second request to the CNS, a bill to the patient and reminders. The three ways to
 * make a memo check their input, work out lines in cents and meet in `insertMemo`, which stores
 * euros. Changes to a stored memo go through `changeMemo`, which also announces them to listeners.
 * What is allowed depends on the state that `requireMemo` derives from the memo and its billing
 * file. Checks come before the writes, and a refusal ends the operation.
 */
import { localDay } from '#shared/dates.ts';
import {
  type ActPrices,
  actAmountAtDate,
  indemnityAmounts,
  inEuros,
  type LineAmounts,
  netAgain,
  splitTariff,
} from '#shared/healthnet/amounts.ts';
import { courseState, rateOf } from '#shared/healthnet/course-state.ts';
import {
  contestedLines,
  lastDayOf,
  type MemoState,
  memoState,
  patientDue,
} from '#shared/healthnet/memo-state.ts';
import type {
  HealthNetMemo,
  HealthNetSession,
  MemoMode,
  OrdonnanceRecord,
} from '#shared/healthnet/records.ts';
import { firstSessionProblem } from '#shared/healthnet/sessions.ts';
import { isMatricule } from '#shared/healthnet/validation.ts';
import { cents } from '#shared/money.ts';
import { actPrices } from '../../billing/billing.ts';
import { type Columns, type Database, type DoctorData, insert, sql, update } from '../../core/database.ts';
import { announce } from '../../core/events.ts';
import { nextNumber } from '../../db/numbers.ts';
import { healthNetConfig } from '../config.ts';
import { matriculeOf, requireCourse } from '../courses/courses.ts';
import { refuseHealthNet } from '../healthnet-operation.ts';
import { queryCnsFiles } from '../records/files.ts';
import { queryCnsMemos } from '../records/memos.ts';
import { ordonnancesOfPatient } from '../records/ordonnances.ts';

export interface NewLine extends LineAmounts {
  sessionId: number | null;
  date: string;
  code: string;
  lieu: string | null;
  isIndemnity: boolean;
}

export interface Payment {
  paidAt?: string | null;
  paymentMethod?: string | null;
}

/**
 * `taux` is the rate the amounts were split at. The other fields are set for a memo that replaces
 * a contested one, whose id is `rebillOf`.
 */
interface MemoExtras extends Payment {
  taux: number;
  rebillOf?: number;
  refusal?: string;
  finalDecisionDate?: string;
}

/** Finds a live memo, with what can be done with it. */
export function requireMemo(db: Database, id: number): HealthNetMemo & { now: MemoState } {
  const [memo = refuseHealthNet('notFound')] = queryCnsMemos(db, sql`memo.id = ${id}`);
  // A memo in no billing file has its state derived from the memo alone.
  const [file] = memo.fileId ? queryCnsFiles(db, sql`file.id = ${memo.fileId}`) : [];
  return { ...memo, now: memoState(memo, file) };
}

/** Writes columns of a memo, and returns it as it stands then. */
export function changeMemo({ db, doctor }: DoctorData, id: number, columns: Columns): HealthNetMemo {
  update(db, 'cns_memos', id, { ...columns, updated_at: sql`datetime('now')` });
  // Deleted memos are read too, because `deleteMemo` sets `deleted_at` through this function and
  // would otherwise be refused right after its own write.
  const [memo = refuseHealthNet('notFound')] = queryCnsMemos(db, sql`memo.id = ${id}`, { withDeleted: true });
  announce('healthnet', doctor, { patientId: memo.patientId });
  announce('invoices', doctor);
  return memo;
}

/**
 * Expects checked lines and a transaction held by the caller, so that a failing line leaves no
 * memo behind. Title, prescriber and accident are copied from the course, so the memo keeps them
 * as they stood when it was made.
 */
export function insertMemo(
  here: DoctorData,
  course: OrdonnanceRecord,
  mode: MemoMode,
  lines: readonly NewLine[],
  extras: MemoExtras,
): HealthNetMemo {
  const { db } = here;
  // Whatever memos are here: those of another place have numbers of their own.
  const number = nextNumber(db, 'cns memos');
  const id = insert(db, 'cns_memos', {
    number,
    patient_id: course.patientId,
    ordonnance_id: course.id,
    mode,
    memo_date: localDay(),
    titre: course.reply?.titre ?? '',
    taux: extras.taux,
    prescriber_code: course.prescriberCode,
    ordonnance_date: course.date,
    accident_number: course.accident?.number || null,
    accident_date: course.accident?.date || null,
    paid_at: extras.paidAt,
    payment_method: extras.paymentMethod,
    rebill_of: extras.rebillOf,
    refusal: extras.refusal,
    final_decision_date: extras.finalDecisionDate,
  });
  // References follow this order: by date, and on the same day an act before an indemnity. Memo 1
  // with two sessions gets 1-1 for the earlier and 1-2 for the later, whatever order the caller
  // passed.
  const inOrder = lines.toSorted(
    (a, b) => a.date.localeCompare(b.date) || Number(a.isIndemnity) - Number(b.isIndemnity),
  );
  for (const [index, line] of inOrder.entries()) {
    insert(db, 'cns_memo_lines', {
      memo_id: id,
      session_id: line.sessionId,
      line_reference: `${number}-${index + 1}`,
      line_date: line.date,
      code: line.code,
      lieu: line.lieu || null,
      is_indemnity: line.isIndemnity,
      ...amountColumns(line),
    });
  }
  // Changes no column but `updated_at`. It has to follow the loop, since it reads the memo back
  // with its new lines and announces it.
  return changeMemo(here, id, {});
}

export const amountColumns = ({ brut, net, part }: LineAmounts) => ({
  brut: inEuros(brut),
  net: inEuros(net),
  part: inEuros(part),
});

/** Bills chosen sessions of a course, to the CNS ("TP") or to the patient ("PD"). */
export function createMemoFromSessions(
  here: DoctorData,
  courseId: number,
  sessionIds: readonly number[],
  mode: MemoMode,
  payment: Payment,
): HealthNetMemo {
  const { db } = here;
  return db.transaction(() => {
    const [today, config, prices] = [localDay(), healthNetConfig(), actPrices(db)];
    const course = requireCourse(db, courseId);
    // The lines follow the order of the billable sessions, not that of the ids asked for.
    const chosen = courseState(course, today, config).billable.filter(({ id }) => sessionIds.includes(id));
    // Differing lengths reveal a session that can't be billed as well as an id given twice: for
    // [7, 7] one session is found, and 1 is not 2.
    if (!chosen.length || chosen.length !== sessionIds.length) refuseHealthNet('memoSessions');
    const ofPatient = ordonnancesOfPatient(db, course.patientId);
    if (firstSessionProblem(course, chosen, ofPatient, today, config)) refuseHealthNet('memoBlocked');
    // An indemnity may accompany acts in a "TP" memo, but can't be its sole content.
    if (mode === 'TP' && chosen.every(({ isIndemnity }) => isIndemnity)) refuseHealthNet('memoMode');
    const matricule = matriculeOf(db, course.patientId);
    // Later it would hold up the whole month's billing file.
    if (mode === 'TP' && !isMatricule(matricule)) refuseHealthNet('matricule');
    const taux = rateOf(course, matricule, config);
    const lines = chosen.map((session) => lineOf(session, taux, prices));
    // The patient can't have paid before the last session billed. The lines aren't sorted yet at
    // this point, so the latest date is looked up here; there is at least one line.
    if (payment.paidAt)
      checkPaymentDay(
        payment.paidAt,
        lines
          .map(({ date }) => date)
          .sort()
          .at(-1)!,
      );
    return insertMemo(here, course, mode, lines, { taux, ...payment });
  });
}

/**
 * An indemnity takes the amount stored with its session, while an act is priced by its code and
 * date.
 */
const lineOf = (session: HealthNetSession, rate: number, prices: ActPrices): NewLine => ({
  sessionId: session.id,
  date: session.date,
  code: session.acte,
  lieu: session.lieu,
  isIndemnity: session.isIndemnity,
  ...(session.isIndemnity
    ? indemnityAmounts(cents(session.amount))
    : amountsAt(session.acte, session.date, rate, prices)),
});

/**
 * An act without a price on that day is refused instead of being billed at zero. At a rate of 88,
 * an act of 50 euros splits into 44 for the CNS and 6 for the patient.
 */
export const amountsAt = (act: string, date: string, rate: number, prices: ActPrices): LineAmounts =>
  splitTariff(actAmountAtDate(act, date, prices) ?? refuseHealthNet('price'), rate);

/**
 * Both ends are allowed. Days are compared as text, which works for year-month-day, and the empty
 * string that `payMemo` passes for a missing day sorts before any date and is refused.
 */
function checkPaymentDay(paidAt: string, payableFrom: string): void {
  if (paidAt > localDay() || paidAt < payableFrom) refuseHealthNet('date');
}

/** Records the patient's payment. One that was recorded meanwhile stays. */
export function payMemo(here: DoctorData, id: number, payment: Required<Payment>): HealthNetMemo {
  return here.db.transaction(() => {
    const memo = requireMemo(here.db, id);
    // Tested before `isCollectable`, so that a second attempt is told that the memo is paid.
    // Reading and writing share one transaction, so no other payment slips in between.
    if (memo.paidAt) refuseHealthNet('memoPaid', memo.number);
    if (!memo.now.isCollectable) refuseHealthNet('locked', memo.number);
    checkPaymentDay(payment.paidAt ?? '', lastDayOf(memo));
    return changeMemo(here, id, { paid_at: payment.paidAt, payment_method: payment.paymentMethod });
  });
}

export function unpayMemo(here: DoctorData, id: number): HealthNetMemo {
  // Called for its refusal alone: `changeMemo` would accept a deleted memo.
  requireMemo(here.db, id);
  return changeMemo(here, id, { paid_at: null, payment_method: null });
}

/** Files a memo away, or takes it out again. One that waits in a billing file leaves it. */
export function classMemo(here: DoctorData, id: number, classed: boolean): HealthNetMemo {
  return here.db.transaction(() => {
    const { isEditable } = requireMemo(here.db, id).now;
    // `null` takes the memo out of its file, `undefined` stands for no change. Taking the memo out
    // again doesn't put it back into the file it left.
    return changeMemo(here, id, { classed, file_id: classed && isEditable ? null : undefined });
  });
}

/** Its sessions can be billed again, and a memo that it had replaced is open again. */
export function deleteMemo(here: DoctorData, id: number): void {
  here.db.transaction(() => {
    const memo = requireMemo(here.db, id);
    if (!memo.now.isEditable) refuseHealthNet('locked');
    changeMemo(here, id, { deleted_at: sql`datetime('now')`, file_id: null });
    // Lifts the flag that `rebillMemo` or `billPatient` had set on the replaced memo.
    if (memo.rebillOf) changeMemo(here, memo.rebillOf, { [replacedBy(memo.mode)]: false });
  });
}

/**
 * Tells from the mode of the replacement which flag its predecessor carries: `billPatient` makes
 * "BILL" memos, `rebillMemo` makes "TP" ones.
 */
const replacedBy = (mode: MemoMode) => (mode === 'BILL' ? 'billed_patient' : 'rebilled');

/** Asks the CNS again for what it hasn't paid of some lines, corrected or not. */
export function rebillMemo(
  here: DoctorData,
  id: number,
  corrected: readonly { lineId: number; date: string; code: string }[],
): HealthNetMemo {
  const { db } = here;
  return db.transaction(() => {
    const { memo, course } = requireContested(db, id);
    if (!isMatricule(matriculeOf(db, memo.patientId))) refuseHealthNet('matricule');
    const [config, prices, today] = [healthNetConfig(), actPrices(db), localDay()];
    const contested = contestedLines(memo);
    const lines = corrected.map(({ lineId, date, code }): NewLine => {
      // Lines that aren't contested can't be asked for again.
      const line = contested.find((each) => each.id === lineId) ?? refuseHealthNet('invalid');
      if (date > today) refuseHealthNet('date');
      // A code that the configuration doesn't list falls back to the line's own act.
      const act = config.acts.includes(code) ? code : line.code;
      // Priced anew for the corrected day, but at the rate of the first memo. `netAgain` then
      // replaces the net, so it must stay after the spread. The session remains linked to the old
      // line.
      const amounts = amountsAt(act, date, memo.taux, prices);
      return {
        sessionId: null,
        date,
        code: act,
        lieu: line.lieu ?? config.defaultPlace,
        isIndemnity: false,
        ...amounts,
        net: netAgain(amounts, line),
      };
    });
    const isDouble = new Set(corrected.map(({ lineId }) => lineId)).size < corrected.length;
    if (!lines.length || isDouble) refuseHealthNet('invalid');
    changeMemo(here, id, { rebilled: true });
    // What the patient has already paid is carried over to the new memo.
    const { taux, paidAt, paymentMethod } = memo;
    return insertMemo(here, course, 'TP', lines, { taux, paidAt, paymentMethod, rebillOf: id });
  });
}

/** Asks the patient for what the CNS has refused for good. */
export function billPatient(here: DoctorData, id: number, finalDecisionDate: string): HealthNetMemo {
  const { db } = here;
  return db.transaction(() => {
    const { memo, course } = requireContested(db, id);
    if (finalDecisionDate > localDay()) refuseHealthNet('date');
    const contested = contestedLines(memo);
    const lines = contested.map((line): NewLine => {
      // A line without a payment counts as refused in full. With a net of 44 euros and 30 paid,
      // 4400 - 3000 leaves 1400 cents for the patient.
      const refused = cents(line.net) - cents(line.paid ?? 0);
      const { date, code, lieu } = line;
      return { sessionId: null, date, code, lieu, isIndemnity: false, ...indemnityAmounts(refused) };
    });
    // Reasons shared by several lines are named once in the refusal, and anomalies without one are
    // skipped.
    const motifs = contested.flatMap(({ anomalies }) => anomalies.flatMap(({ motif }) => motif ?? []));
    changeMemo(here, id, { billed_patient: true });
    // No payment is passed on here, unlike in `rebillMemo`: this amount is a new debt.
    return insertMemo(here, course, 'BILL', lines, {
      taux: memo.taux,
      rebillOf: id,
      refusal: [...new Set(motifs)].join(' ; '),
      finalDecisionDate,
    });
  });
}

/**
 * Both replacements need the course, because `insertMemo` copies its details, so a memo without
 * one is refused.
 */
function requireContested(db: Database, id: number) {
  const memo = requireMemo(db, id);
  if (memo.now.state !== 'contested') refuseHealthNet('locked');
  return { memo, course: requireCourse(db, memo.ordonnanceId ?? refuseHealthNet('notFound')) };
}

const dunningColumns = { 1: 'rappel1_at', 2: 'rappel2_at', 3: 'tribunal_at' } as const;

/** Marks a reminder as sent, or the request to the court. What was paid meanwhile, or marked before, stays. */
export function markDunning(here: DoctorData, ids: readonly number[], step: 1 | 2 | 3): number[] {
  // The column name comes from the fixed table above, never from the caller's text.
  const column = dunningColumns[step];
  // Memos that are paid, already marked for this step or without anything due are passed over
  // without a refusal. The ids returned are those marked now, which can be fewer than were asked
  // for.
  return here.db.transaction(() =>
    queryCnsMemos(
      here.db,
      sql`memo.id IN ${sql.list(ids)} AND paid_at IS NULL AND ${sql.named(column)} IS NULL`,
    )
      .filter((memo) => patientDue(memo) > 0)
      .map(({ id }) => changeMemo(here, id, { [column]: localDay() }).id),
  );
}
