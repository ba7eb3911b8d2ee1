import { localDay } from '#shared/dates.ts';
import { groupBy } from '#shared/group-by.ts';
import { type HealthNetAlerts, healthNetAlerts } from '#shared/healthnet/billing-month.ts';
import { memoProblem } from '#shared/healthnet/memo-state.ts';
import type { HealthNetFile, HealthNetMemo, HealthNetPatient } from '#shared/healthnet/records.ts';
import type { SessionProblem } from '#shared/healthnet/sessions.ts';
import { type Database, type Sql, sql } from '../../core/database.ts';
import { searchPatientCards } from '../../patients/patients.ts';
import { healthNetConfig } from '../config.ts';
import { readConnection } from '../exchange/connection.ts';
import { queryCnsFiles } from '../records/files.ts';
import { queryCnsMemos } from '../records/memos.ts';
import { queryCnsOrdonnances } from '../records/ordonnances.ts';
import { loadPatientsById } from '../records/people.ts';

const isOpen = sql`memo.deleted_at IS NULL AND classed = 0 AND rebilled = 0 AND billed_patient = 0`;
const inFile = (state: Sql) =>
  sql`memo.file_id IN (SELECT id FROM cns_files WHERE kind = 'FAC' AND ${state})`;

const hasLine = (condition: Sql) =>
  sql`memo.id IN (SELECT memo_id FROM cns_memo_lines WHERE is_indemnity = 0 AND ${condition})`;
/** The reply to its billing file names it, as `isAnswered` tells. */
const isNamed = sql`EXISTS (
  SELECT 1 FROM cns_memo_lines WHERE memo_id = memo.id AND is_indemnity = 0 AND paid IS NOT NULL)`;

/** As `patientDue` calculates it. */
const hasPatientPart = sql`(mode <> 'TP' OR rebill_of IS NULL)
  AND EXISTS (SELECT 1 FROM cns_memo_lines WHERE memo_id = memo.id AND iif(mode = 'PD', brut, part) > 0)`;

/** The parts of the list of memos, each as `memoState` tells them apart. */
const segments = {
  all: sql`1`,
  /** Waiting for a billing file, also after a rejected one. */
  send: sql`mode = 'TP' AND file_id IS NULL AND ${isOpen}`,
  /** On its way, or waiting for the CNS's reply. */
  sent: sql`${isOpen} AND (${inFile(sql`state IN ('queued', 'sent')`)}
    OR ${inFile(sql`state = 'replied'`)} AND ${hasLine(sql`paid IS NULL`)} AND NOT ${isNamed})`,
  contested: sql`${isOpen} AND ${inFile(sql`state = 'replied'`)}
    AND (${hasLine(sql`paid < net`)} OR ${hasLine(sql`paid IS NULL AND net > 0`)} AND ${isNamed})`,
  /** Owed by patients. */
  unpaid: sql`paid_at IS NULL AND memo.deleted_at IS NULL AND classed = 0 AND ${hasPatientPart}`,
};
export type MemoSegment = keyof typeof segments;
export const memoSegments = Object.keys(segments) as [MemoSegment, ...MemoSegment[]];

interface Search {
  segment: MemoSegment;
  /** A patient's name or matricule, or a memo's number. */
  text: string;
  /** The lowest number of the page before. */
  before?: number;
  count: number;
}

interface Listed {
  memos: HealthNetMemo[];
  files: HealthNetFile[];
  patients: Record<number, HealthNetPatient>;
}

interface PatientMemos extends Listed {
  /** The years that have memos. */
  years: number[];
}

export interface FoundMemos extends Listed {
  /** By the memo's id: what keeps it out of the next billing file. */
  problems: Record<number, SessionProblem>;
  /** By their ids: the numbers of the memos that some of these bill again. */
  numbers: Record<number, number>;
  /** Of the whole segment, whatever page is shown. */
  total: number;
}

/** One page of the memos, the highest number first. */
export function findMemos(db: Database, { segment, text, before, count }: Search): FoundMemos {
  const isFound = sql`${segments[segment]} AND ${text.trim() ? isMeant(db, text) : sql`1`}`;
  const total = db.value<number>`SELECT count(*) FROM cns_memos AS memo WHERE ${isFound}`!;
  const ids = db.all<{ id: number }>`
    SELECT id FROM cns_memos AS memo WHERE ${isFound} AND ${before ? sql`number < ${before}` : sql`1`}
    ORDER BY number DESC LIMIT ${count}`.map(({ id }) => id);
  const memos = queryCnsMemos(db, sql`memo.id IN ${sql.list(ids)}`, { withDeleted: true });
  const billedAgain = memos.flatMap(({ rebillOf }) => rebillOf ?? []);
  const numbers = db.all<{ id: number; number: number }>`
    SELECT id, number FROM cns_memos WHERE id IN ${sql.list(billedAgain)}`;
  return {
    ...withOthers(db, memos),
    problems: problemsOf(db, memos),
    numbers: Object.fromEntries(numbers.map(({ id, number }) => [id, number])),
    total,
  };
}

/** The memos of which patients pay a part: all that is owed, or all of a year, paid and deleted ones too. */
export function listPatientMemos(db: Database, year?: number): PatientMemos {
  const ofYear = sql`memo_date BETWEEN ${`${year}-01-01`} AND ${`${year}-12-31`} AND ${hasPatientPart}`;
  const memos = queryCnsMemos(db, year ? ofYear : segments.unpaid, { withDeleted: true });
  const years = db.all<{ year: number }>`
    SELECT DISTINCT CAST(substr(memo_date, 1, 4) AS INTEGER) AS year FROM cns_memos`;
  return { ...withOthers(db, memos), years: years.map((each) => each.year) };
}

function withOthers(db: Database, memos: HealthNetMemo[]): Listed {
  const fileIds = memos.flatMap(({ fileId, rejectedFileId }) => fileId ?? rejectedFileId ?? []);
  const patientIds = memos.map(({ patientId }) => patientId);
  return {
    memos,
    files: fileIds.length ? queryCnsFiles(db, sql`file.id IN ${sql.list([...new Set(fileIds)])}`) : [],
    patients: loadPatientsById(db, patientIds),
  };
}

function problemsOf(db: Database, memos: readonly HealthNetMemo[]): FoundMemos['problems'] {
  const waiting = memos.filter(({ mode, fileId, deletedAt }) => mode === 'TP' && !fileId && !deletedAt);
  if (!waiting.length) return {};
  const patientIds = [...new Set(waiting.map(({ patientId }) => patientId))];
  const courses = groupBy(
    queryCnsOrdonnances(db, sql`course.patient_id IN ${sql.list(patientIds)}`),
    ({ patientId }) => patientId,
  );
  const [today, config] = [localDay(), healthNetConfig()];
  return Object.fromEntries(
    waiting.flatMap((memo) => {
      const problem = memoProblem(memo, courses.get(memo.patientId) ?? [], today, config);
      return problem ? [[memo.id, problem]] : [];
    }),
  );
}

function isMeant(db: Database, text: string): Sql {
  const patients = searchPatientCards(db, text, 100).map(({ id }) => id);
  return sql`(number = ${Number(text) || 0} OR patient_id IN ${sql.list(patients)})`;
}

/** What waits for the user: the count on the rail, and the notices above the lists. */
export function readAlerts(db: Database): HealthNetAlerts & { connectionError: string | null } {
  const memos = queryCnsMemos(db, sql`(${segments.send} OR ${segments.contested})`);
  const courses = queryCnsOrdonnances(db, sql`status IN ('ok', 'done')`);
  const files = queryCnsFiles(db, sql`file.kind = 'FAC'`);
  return {
    ...healthNetAlerts(memos, files, courses, localDay(), healthNetConfig()),
    connectionError: readConnection(db).lastError,
  };
}
