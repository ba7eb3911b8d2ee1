/*
 * Reads rows of cns_files, the highest id first, and turns them into the shared record. A caller's
 * condition can use the aliases file and course and the table patients. The patient's name is
 * reached through the file's prescription, so it is null for a file without one. How far an upload
 * has come is not stored as such: it is worked out from the state, two time stamps and the reject
 * reason.
 */
import type { FileUpload, HealthNetExtras, HealthNetFile } from '#shared/healthnet/records.ts';
import { parseJson } from '#shared/json.ts';
import { type Database, type Sql, sql } from '../../core/database.ts';

/** The files exchanged with the CNS, without their content. */
export const queryCnsFiles = (db: Database, condition: Sql = sql`1`): HealthNetFile[] =>
  db.all<Row>`
    SELECT file.id, file.kind, direction, file.name, period, file.reference, ordonnance_id, state, file.sent_at, ack_at,
      file.reply_at, reject_reason, totals, extras, file.created_at, final_at, last_piece_at,
      trim(patients.surname || ' ' || patients.name) AS patient_name
    FROM cns_files AS file
    LEFT JOIN cns_ordonnances AS course ON course.id = ordonnance_id
    LEFT JOIN patients ON patients.id = course.patient_id
    WHERE ${condition} ORDER BY file.id DESC`.map(recordOf);

interface Row {
  id: number;
  kind: HealthNetFile['kind'];
  direction: HealthNetFile['direction'];
  name: string;
  period: string | null;
  reference: string | null;
  ordonnance_id: number | null;
  state: HealthNetFile['state'];
  sent_at: string | null;
  ack_at: string | null;
  reply_at: string | null;
  reject_reason: string | null;
  totals: string | null;
  extras: string | null;
  created_at: string;
  final_at: string | null;
  last_piece_at: string | null;
  patient_name: string | null;
}

/** Why a billing file stays queued: the server holds one with the same reference that this practice doesn't know. */
export const REFERENCE_TAKEN = 'referenceTaken';

const recordOf = (row: Row): HealthNetFile => ({
  id: row.id,
  kind: row.kind,
  direction: row.direction,
  name: row.name,
  period: row.period,
  reference: row.reference,
  ordonnanceId: row.ordonnance_id,
  state: row.state,
  sentAt: row.sent_at,
  ackAt: row.ack_at,
  replyAt: row.reply_at,
  rejectReason: row.reject_reason,
  totals: (parseJson(row.totals) ?? null) as HealthNetFile['totals'],
  extras: (parseJson(row.extras) ?? null) as HealthNetExtras | null,
  createdAt: row.created_at,
  patientName: row.patient_name,
  upload: uploadOf(row),
});

/**
 * The order of the tests decides. A queued row with both last_piece_at and final_at is 'unknown',
 * and one with final_at alone is 'leaving' even if it has a reject reason. The reason only counts
 * while both stamps are null: 'stopped' with one, 'waiting' without.
 */
function uploadOf({ state, final_at, last_piece_at, reject_reason }: Row): FileUpload {
  if (state !== 'queued') return 'done';
  if (last_piece_at) return 'unknown';
  if (final_at) return 'leaving';
  return reject_reason ? 'stopped' : 'waiting';
}
