import type { Database } from '../../core/database.ts';

/** One treatment of a prescribed course, with the fee note or invoice that carries it. */
interface CourseSession {
  patientId: number;
  ordonnanceId: number;
  sessionId: number;
  acte: string;
  isIndemnity: boolean;
  consultationId: number | null;
  memoId: number | null;
  memoNumber: number | null;
  privateInvoiceId: number | null;
}

/** The day's treatments of all courses, for the queue and the record. */
export function readCnsSessionsOfDay(db: Database, day: string): CourseSession[] {
  return db.all<CourseSession>`
    SELECT session.patient_id AS patientId, course.id AS ordonnanceId, session.id AS sessionId, acte,
      session.is_indemnity AS isIndemnity, consultation_data_id AS consultationId, memo.id AS memoId,
      memo.number AS memoNumber, private_invoice_id AS privateInvoiceId
    FROM cns_sessions AS session
    JOIN cns_ordonnances AS course ON course.id = session.ordonnance_id AND course.deleted_at IS NULL
    LEFT JOIN cns_memos AS memo ON memo.id = (
      SELECT min(cns_memos.id) FROM cns_memo_lines JOIN cns_memos ON cns_memos.id = memo_id
      WHERE session_id = session.id AND cns_memos.deleted_at IS NULL)
    WHERE session_date = ${day} AND session.deleted_at IS NULL ORDER BY session.id`.map((session) => ({
    ...session,
    isIndemnity: Boolean(session.isIndemnity),
  }));
}
