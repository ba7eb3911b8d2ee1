/*
 * Takes a reply to a request for a title, finds the prescription it belongs to and stores the
 * reply, all in one transaction. A match is either adopted, which replaces the current reply and
 * may change the status, or only added to the history. The received file is stored in both cases,
 * and also without a match, as unmatched. An error on the way undoes the course change and the
 * stored file together.
 */
import type { CourseStatus, HealthNetReply, OrdonnanceRecord } from '#shared/healthnet/records.ts';
import { type DoctorData, sql } from '../../core/database.ts';
import { changeCourse } from '../courses/courses.ts';
import { parseRetaut, type Retaut } from '../messages/replies.ts';
import { queryCnsOrdonnances } from '../records/ordonnances.ts';
import { storeReply } from './stored-replies.ts';

/** Applies the CNS's answer to a request for a title. */
export function applyRetaut(here: DoctorData, name: string, xml: string): void {
  const retaut = parseRetaut(xml);
  here.db.transaction(() => {
    const course = findCourse(here, retaut);
    if (course) adoptOrArchive(here, course, retaut);
    const state = course ? 'replied' : 'unmatched';
    storeReply(here, 'RETAUT', name, xml, {
      reference: retaut.requestReference,
      ordonnance_id: course?.id,
      state,
    });
  });
}

/** A late title finds its prescription too, whatever has become of the request. */
function findCourse({ db }: DoctorData, { requestReference, ordonnanceReference }: Retaut) {
  // Either reference may be empty. Empty ones are dropped from the list, and an empty request
  // reference becomes NULL, which equals nothing in SQL, so it can't match a prescription by
  // accident.
  const references = [requestReference, ordonnanceReference].filter(Boolean);
  return queryCnsOrdonnances(
    db,
    sql`(reference = ${requestReference || null}
      OR EXISTS (SELECT 1 FROM json_each(references_history) WHERE value IN ${sql.list(references)}))`,
  )[0];
}

function adoptOrArchive(
  here: DoctorData,
  course: OrdonnanceRecord,
  { requestReference, reply }: Retaut,
): void {
  // The requested count comes from the prescription's first acte with the same code. If 8 were
  // asked for and 6 authorized, the line keeps both numbers; a code that was never asked for
  // counts as requested as authorized.
  const answer: HealthNetReply = {
    ...reply,
    reference: requestReference,
    lines: reply.lines.map((line) => ({
      ...line,
      requested: course.actes.find(({ code }) => code === line.code)?.count ?? line.authorized,
    })),
  };
  const current = course.reply;
  // A title that was typed in answers no request.
  const answered = current?.reference ?? (course.source === 'cns' ? course.reference : null);
  const history = course.replyHistory;
  if (!isAdopted(answer, current, answered, course.reference)) {
    const archived = { ...answer, sentDate: null };
    changeCourse(here, course.id, { reply_history: JSON.stringify([archived, ...history]) });
    return;
  }
  // The history runs from newest to oldest. A reply that is displaced by the answer to another
  // request moves to its front; a second answer to the same request simply replaces the first.
  const archived =
    current && answered !== requestReference
      ? [{ ...current, sentDate: course.sentAt, reference: answered ?? undefined }, ...history]
      : history;
  // A course that has ended stays so.
  const hasEnded = course.status === 'done' || course.status === 'closed';
  changeCourse(here, course.id, {
    reply: JSON.stringify(answer),
    reply_at: sql`datetime('now')`,
    reply_history: JSON.stringify(archived),
    status: hasEnded ? undefined : statusAfter(answer),
    send_error: null,
  });
}

/** An acceptance wins, whichever request it answers; otherwise the answer to the last request does. */
function isAdopted(
  answer: HealthNetReply,
  current: HealthNetReply | null,
  answered: string | null,
  lastReference: string | null,
): boolean {
  if (!current || answered === answer.reference) return true;
  const isAccepted = answer.decision === 'ACC';
  // With an acceptance in place, a refusal of a later request returns false and goes to the
  // history; the reverse replaces the refusal. Only when both or neither are acceptances does the
  // last reference decide.
  if (isAccepted !== (current.decision === 'ACC')) return isAccepted;
  return answer.reference === lastReference;
}

const statusAfter = ({ decision }: HealthNetReply): CourseStatus =>
  decision === 'ACC' ? 'ok' : decision === 'SUS' ? 'sus' : 'ko';
