/*
 * Corrects a memo while it is still editable: lines are dropped, or given another day or place,
 * and the linked session rows follow. Checks and writes are interleaved in one transaction, with
 * removals first, then the changes to the kept lines, then the memo itself. The courses are read
 * once, before the first write, and serve both the check for gaps and the check for two sessions
 * on one day.
 */
import { isDay, localDay } from '#shared/dates.ts';
import { sessionsOn } from '#shared/healthnet/course-state.ts';
import { patientDue } from '#shared/healthnet/memo-state.ts';
import type { HealthNetMemo, HealthNetMemoLine, OrdonnanceRecord } from '#shared/healthnet/records.ts';
import { skippedSession } from '#shared/healthnet/sessions.ts';
import { actPrices } from '../../billing/billing.ts';
import { type DoctorData, sql, update } from '../../core/database.ts';
import { healthNetConfig } from '../config.ts';
import { refuseHealthNet } from '../healthnet-operation.ts';
import { ordonnancesOfPatient } from '../records/ordonnances.ts';
import { amountColumns, amountsAt, changeMemo, requireMemo } from './memos.ts';

export interface LineChange {
  lineId: number;
  date?: string;
  lieu?: string;
}

/** Takes lines out of a memo that hasn't left yet, or corrects them together with their sessions. */
export function editMemo(
  here: DoctorData,
  id: number,
  keepLineIds: readonly number[],
  changes: readonly LineChange[],
): HealthNetMemo {
  const { db } = here;
  return db.transaction(() => {
    const memo = requireMemo(db, id);
    if (!memo.now.isEditable) refuseHealthNet('locked');
    const kept = memo.lines.filter((line) => keepLineIds.includes(line.id));
    // Ids that aren't on this memo count for nothing, so an empty or wholly foreign list is
    // refused rather than leaving a memo without lines.
    if (!kept.length) refuseHealthNet('invalid');
    const removed = memo.lines.filter((line) => !kept.includes(line));
    const courses = ordonnancesOfPatient(db, memo.patientId);
    const course = courses.find((each) => each.id === memo.ordonnanceId);
    if (removed.length && course) refuseGap(course, kept, removed);

    for (const line of removed) db.run`DELETE FROM cns_memo_lines WHERE id = ${line.id}`;
    for (const change of changes) {
      // A change for a line that was just removed, or that belongs to another memo, finds nothing
      // here and is ignored.
      const line = kept.find((each) => each.id === change.lineId);
      if (line) changeLine(here, memo, line, change, courses);
    }
    const isOnlyIndemnities = kept.every(({ isIndemnity }) => isIndemnity);
    // Indemnities are never billed to the CNS, so the memo leaves its billing file.
    const forPatient = memo.mode === 'TP' && isOnlyIndemnities && { mode: 'PD', file_id: null };
    const edited = changeMemo(here, id, forPatient || {});
    // What the patient has paid must still match what is due: with two sessions at 6.00 paid as
    // 12.00, dropping one is refused. The sum is known only after the writes, so this refusal
    // counts on the transaction to undo them.
    if (memo.paidAt && patientDue(edited) !== patientDue(memo)) refuseHealthNet('memoPaid', memo.number);
    return edited;
  });
}

/** The acts are billed in their order: a session must not be freed while a later one stays billed. */
function refuseGap(
  course: OrdonnanceRecord,
  kept: readonly HealthNetMemoLine[],
  removed: readonly HealthNetMemoLine[],
): void {
  const freed = removed.map(({ sessionId }) => sessionId);
  // Plays the removal through on copies, before any row is deleted.
  const sessions = course.sessions.map((session) =>
    freed.includes(session.id) ? { ...session, memoId: null } : session,
  );
  const chosen = sessions.filter(({ id }) => kept.some(({ sessionId }) => sessionId === id));
  const skipped = chosen.length && skippedSession({ ...course, sessions }, chosen, healthNetConfig());
  // A skipped session counts only if this edit frees it. With sessions 1, 2 and 3 on the memo,
  // taking out 2 is refused because 3 stays billed, while taking out 3 passes.
  if (skipped && freed.includes(skipped.id)) refuseHealthNet('memoBlocked');
}

function changeLine(
  { db }: DoctorData,
  memo: HealthNetMemo,
  line: HealthNetMemoLine,
  typed: LineChange,
  courses: readonly OrdonnanceRecord[],
): void {
  const { places } = healthNetConfig();
  const lieu = typed.lieu && places.includes(typed.lieu) ? typed.lieu : undefined;
  const date = typed.date && isDay(typed.date) && typed.date !== line.date ? typed.date : undefined;
  if (date) {
    // Days compare as text. Without a date on the ordonnance the lower limit is the empty string,
    // which refuses nothing.
    if (date > localDay() || date < (memo.ordonnanceDate ?? '')) refuseHealthNet('date');
    const others = sessionsOn(courses, date).filter(({ id }) => id !== line.sessionId);
    if (!line.isIndemnity && others.length) refuseHealthNet('sessionNotAllowed');
  }
  // Prices depend on the day, so a moved act is priced anew at the memo's own rate; an indemnity
  // keeps its amounts.
  const isRepriced = date && !line.isIndemnity;
  update(db, 'cns_memo_lines', line.id, {
    line_date: date,
    lieu,
    ...(isRepriced && amountColumns(amountsAt(line.code, date, memo.taux, actPrices(db)))),
  });
  if (line.sessionId && (date || lieu)) {
    update(db, 'cns_sessions', line.sessionId, {
      session_date: date,
      lieu,
      updated_at: sql`datetime('now')`,
    });
  }
}
