import { groupBy } from '#shared/group-by.ts';
import type { PrescribedAct } from '#shared/healthnet/config.ts';
import type { HealthNetReply, HealthNetSession, OrdonnanceRecord } from '#shared/healthnet/records.ts';
import { asArray, asObject, isObject, parseJson } from '#shared/json.ts';
import { parseConsultationData } from '#shared/records/consultations.ts';
import { parseMeasurements } from '#shared/records/measures.ts';
import { normalizeUuidHex } from '../../core/data/uuid.ts';
import { type Database, type Sql, sql } from '../../core/database.ts';

/** The prescriptions that meet the condition on `course`, the newest first, each with its sessions. */
export function queryCnsOrdonnances(db: Database, condition: Sql = sql`1`): OrdonnanceRecord[] {
  const rows = db.all<Row>`
    SELECT course.*, files.id AS scan_id, files.uuid AS scan_uuid FROM cns_ordonnances AS course
    LEFT JOIN files ON files.id = scan_file_id
    WHERE course.deleted_at IS NULL AND ${condition} ORDER BY ordonnance_date DESC, course.id DESC`;
  const sessions = loadSessionsOfOrdonnances(
    db,
    rows.map(({ id }) => id),
  );
  return rows.map((row) => recordOf(row, sessions.get(row.id) ?? []));
}

export const findCnsOrdonnance = (db: Database, id: number): OrdonnanceRecord | undefined =>
  queryCnsOrdonnances(db, sql`course.id = ${id}`)[0];

export const ordonnancesOfPatient = (db: Database, patientId: number): OrdonnanceRecord[] =>
  queryCnsOrdonnances(db, sql`course.patient_id = ${patientId}`);

/** By course, in the order of their days. A session that two memos name belongs to the first. */
export function loadSessionsOfOrdonnances(
  db: Database,
  courseIds: readonly number[],
): Map<number, HealthNetSession[]> {
  if (!courseIds.length) return new Map();
  const measureTypes = db.all<{ id: number }>`
    SELECT id FROM consultation_data_types WHERE is_health_parameters = 1`.map(({ id }) => id);
  const rows = db.all<SessionRow>`
    SELECT session.*, invoice.id AS invoice_id, memo.id AS memo_id, memo.number AS memo_number, visit.data
    FROM cns_sessions AS session
    LEFT JOIN consultation_data AS visit ON visit.id = consultation_data_id AND visit.deleted_at IS NULL
    LEFT JOIN invoices AS invoice
      ON invoice.id = private_invoice_id AND invoice.deleted_at IS NULL AND invoice.fully_deleted_at IS NULL
    LEFT JOIN cns_memos AS memo ON memo.id = (
      SELECT min(cns_memos.id) FROM cns_memo_lines JOIN cns_memos ON cns_memos.id = memo_id
      WHERE session_id = session.id AND cns_memos.deleted_at IS NULL)
    WHERE session.ordonnance_id IN ${sql.list(courseIds)} AND session.deleted_at IS NULL
    ORDER BY session_date, session.id`;
  const records = rows.map(
    (row): HealthNetSession => ({
      id: row.id,
      ordonnanceId: row.ordonnance_id,
      date: row.session_date,
      acte: row.acte,
      isIndemnity: row.is_indemnity === 1,
      amount: row.amount,
      lieu: row.lieu,
      consultationId: row.consultation_data_id,
      privateInvoiceId: row.invoice_id,
      memoId: row.memo_id,
      memoNumber: row.memo_number,
      measures: measuresOf(row.data, measureTypes),
    }),
  );
  return groupBy(records, ({ ordonnanceId }) => ordonnanceId);
}

interface Row {
  id: number;
  patient_id: number;
  source: OrdonnanceRecord['source'];
  titre_by: string | null;
  ordonnance_date: string | null;
  prescriber_code: string | null;
  prescriber_name: string | null;
  prescriber_address: string | null;
  type_ordonnance: OrdonnanceRecord['type'];
  pathologies: string;
  actes: string;
  accident_number: string | null;
  accident_date: string | null;
  status: OrdonnanceRecord['status'];
  /** Null once the file is deleted. */
  scan_id: number | null;
  scan_uuid: unknown;
  reference: string | null;
  sent_at: string | null;
  send_error: string | null;
  reply: string | null;
  reply_at: string | null;
  reply_history: string;
  reports: string;
  invalidation: string | null;
}

interface SessionRow {
  id: number;
  ordonnance_id: number;
  session_date: string;
  acte: string;
  is_indemnity: number;
  amount: number | null;
  lieu: string;
  consultation_data_id: number | null;
  invoice_id: number | null;
  memo_id: number | null;
  memo_number: number | null;
  data: string | null;
}

const recordOf = (row: Row, sessions: HealthNetSession[]): OrdonnanceRecord => ({
  id: row.id,
  patientId: row.patient_id,
  source: row.source,
  titreBy: row.titre_by,
  date: row.ordonnance_date,
  type: row.type_ordonnance,
  prescriberCode: row.prescriber_code ?? '',
  prescriberName: row.prescriber_name ?? '',
  prescriberAddress: row.prescriber_address ?? '',
  pathologies: asArray(parseJson(row.pathologies)).map(String),
  actes: asArray(parseJson(row.actes)) as PrescribedAct[],
  accident: accidentOf(row),
  status: row.status,
  scanFileId: row.scan_id,
  scanUuid: normalizeUuidHex(row.scan_uuid),
  reference: row.reference,
  sentAt: row.sent_at,
  sendError: row.send_error,
  reply: row.reply ? readReply(parseJson(row.reply)) : null,
  replyAt: row.reply_at,
  replyHistory: asArray(parseJson(row.reply_history))
    .map(readReply)
    .filter((reply) => reply !== null),
  reports: asObject(parseJson(row.reports)) as OrdonnanceRecord['reports'],
  invalidation: row.invalidation ? (parseJson(row.invalidation) as OrdonnanceRecord['invalidation']) : null,
  sessions,
});

export const accidentOf = (row: { accident_number: string | null; accident_date: string | null }) =>
  row.accident_number || row.accident_date
    ? { number: row.accident_number ?? '', date: row.accident_date ?? '' }
    : null;

const readReply = (stored: unknown): HealthNetReply | null =>
  isObject(stored) ? ({ anomalies: [], lines: [], taux: 0, ...stored } as unknown as HealthNetReply) : null;

function measuresOf(data: string | null, types: readonly number[]): HealthNetSession['measures'] {
  if (!data) return null;
  const texts = parseConsultationData(data);
  const found = Object.assign({}, ...types.map((type) => parseMeasurements(texts[type])));
  const { poi: poids = '', tai: taille = '', waist: tour = '', imc = '' } = found;
  return poids || taille || tour || imc ? { poids, taille, tour, imc } : null;
}
