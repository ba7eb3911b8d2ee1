/*
 * Loads memos in two steps: the rows that meet a condition, then the lines of all of them in one
 * query, grouped by memo and handed to the record they belong to. The row types follow the column
 * names, and two mappers turn them into the shared records. There 0 and 1 become booleans, and
 * some nulls become empty text or zero.
 */
import { groupBy } from '#shared/group-by.ts';
import type { HealthNetAnomaly, HealthNetMemo, HealthNetMemoLine } from '#shared/healthnet/records.ts';
import { asArray, parseJson } from '#shared/json.ts';
import { type Database, type Sql, sql } from '../../core/database.ts';
import { accidentOf } from './ordonnances.ts';

/** The memos that meet the condition on `memo`, the highest number first, each with its lines. */
export function queryCnsMemos(
  db: Database,
  condition: Sql = sql`1`,
  { withDeleted = false }: { withDeleted?: boolean } = {},
): HealthNetMemo[] {
  // A condition that contains OR must bring its own parentheses: AND binds tighter, so the test on
  // deleted_at would otherwise apply to its last part only.
  const rows = db.all<Row>`
    SELECT * FROM cns_memos AS memo WHERE ${condition} AND ${withDeleted ? sql`1` : sql`deleted_at IS NULL`}
    ORDER BY number DESC`;
  // Stops here so that the IN list below has at least one id.
  if (!rows.length) return [];
  const lines = db.all<LineRow>`
    SELECT * FROM cns_memo_lines WHERE memo_id IN ${sql.list(rows.map(({ id }) => id))} ORDER BY line_date, id`;
  const byMemo = groupBy(lines, ({ memo_id }) => memo_id);
  // A memo without lines has no entry in the map and gets an empty list. The order by number stays
  // as the first query gave it.
  return rows.map((row) => recordOf(row, byMemo.get(row.id) ?? []));
}

interface Row {
  id: number;
  number: number;
  patient_id: number;
  ordonnance_id: number | null;
  mode: HealthNetMemo['mode'];
  memo_date: string;
  titre: string | null;
  taux: number | null;
  prescriber_code: string | null;
  ordonnance_date: string | null;
  accident_number: string | null;
  accident_date: string | null;
  paid_at: string | null;
  payment_method: string | null;
  file_id: number | null;
  rejected_file_id: number | null;
  rebill_of: number | null;
  rebilled: number;
  classed: number;
  billed_patient: number;
  refusal: string | null;
  final_decision_date: string | null;
  rappel1_at: string | null;
  rappel2_at: string | null;
  tribunal_at: string | null;
  deleted_at: string | null;
}

interface LineRow {
  id: number;
  memo_id: number;
  session_id: number | null;
  line_reference: string | null;
  line_date: string;
  code: string;
  lieu: string | null;
  is_indemnity: number;
  brut: number;
  net: number;
  part: number;
  paid: number | null;
  anomalies: string;
}

/**
 * A null taux reads as 0, so a reader can't tell a missing rate from a rate of zero. The dates
 * after the accident keep their null.
 */
const recordOf = (row: Row, lines: readonly LineRow[]): HealthNetMemo => ({
  id: row.id,
  number: row.number,
  patientId: row.patient_id,
  ordonnanceId: row.ordonnance_id,
  mode: row.mode,
  date: row.memo_date,
  titre: row.titre ?? '',
  taux: row.taux ?? 0,
  prescriberCode: row.prescriber_code ?? '',
  ordonnanceDate: row.ordonnance_date,
  accident: accidentOf(row),
  paidAt: row.paid_at,
  paymentMethod: row.payment_method,
  fileId: row.file_id,
  rejectedFileId: row.rejected_file_id,
  rebillOf: row.rebill_of,
  rebilled: row.rebilled === 1,
  classed: row.classed === 1,
  billedPatient: row.billed_patient === 1,
  refusal: row.refusal,
  finalDecisionDate: row.final_decision_date,
  rappel1At: row.rappel1_at,
  rappel2At: row.rappel2_at,
  tribunalAt: row.tribunal_at,
  deletedAt: row.deleted_at,
  lines: lines.map(lineOf),
});

/**
 * The text '[]' is answered without parsing, with the same result. A null in paid is passed on as
 * null and so stays distinct from an amount of 0.
 */
const lineOf = (row: LineRow): HealthNetMemoLine => ({
  id: row.id,
  sessionId: row.session_id,
  reference: row.line_reference ?? '',
  date: row.line_date,
  code: row.code,
  lieu: row.lieu,
  isIndemnity: row.is_indemnity === 1,
  brut: row.brut,
  net: row.net,
  part: row.part,
  paid: row.paid,
  anomalies: row.anomalies === '[]' ? [] : (asArray(parseJson(row.anomalies)) as HealthNetAnomaly[]),
});
