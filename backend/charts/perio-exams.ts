/*
 * Stores and reads periodontal exams, whose chart lies as JSON in one column. The schemas limit
 * what may come in, examOf turns a row into the exam that callers see, and patientStore does the
 * listing and writing. Whether an exam can still be changed isn't stored: it follows from the day
 * of its creation at each reading, and updating relies on it.
 */
import { z } from 'zod';
import { localDay, parseMoment } from '#shared/dates.ts';
import { type PerioChartData, type PerioExam, siteKeys } from '#shared/perio/chart.ts';
import { type Database, type DoctorData, sql } from '../core/database.ts';
import { NOW, patientStore } from '../record/record.ts';

/**
 * Whole numbers, both ends included. Null and absent pass as well, for what wasn't measured.
 */
const within = (least: number, most: number) => z.number().int().min(least).max(most).nullish();
const finding = z.boolean().nullish();
const site = z.object({
  ppd: within(0, 19),
  gm: within(-19, 19),
  bop: finding,
  plaque: finding,
  sup: finding,
});
/**
 * `partialRecord` allows a tooth with only some of its sites, such as `{ b: { ppd: 4 } }`. A plain
 * record over the enum would demand every site.
 */
const tooth = z.object({
  status: z.string().optional(),
  lostToPerio: z.boolean().optional(),
  mobility: within(0, 3),
  furcation: z.record(z.string(), within(0, 3)).optional(),
  sites: z.partialRecord(z.enum(siteKeys), site).optional(),
});
/**
 * Tooth numbers are a quadrant from 1 to 4 and a position from 1 to 8: 11 and 48 pass, 19 and 51
 * don't. A BPE has exactly six entries, with a null code where there is none.
 */
export const perioChart = z.object({
  teeth: z.record(z.string().regex(/^[1-4][1-8]$/), tooth).default({}),
  bpe: z
    .array(z.object({ code: z.number().int().min(0).max(4).nullable(), star: z.boolean() }))
    .length(6)
    .optional(),
});

interface Row extends Pick<PerioExam, 'id' | 'patient_id' | 'created_at' | 'updated_at'> {
  exam_type: PerioExam['examType'];
  exam_date: string;
  data_json: string | null;
}

/**
 * Latest day of examination first; of two exams on one day, the one with the higher id.
 */
export const perioExams = patientStore<Row>('perio_exams', { order: sql`exam_date DESC, id DESC` });

/** Unreadable JSON throws: an empty chart would read as a healthy mouth. */
function examOf({ id, patient_id, exam_type, exam_date, data_json, created_at, updated_at }: Row): PerioExam {
  // Compares local days, not 24 hours: an exam created at 23:50 is closed ten minutes later. A
  // time that can't be parsed makes it uneditable.
  const created = parseMoment(created_at);
  // A null or empty column, or a chart without teeth, still gives an empty `teeth` object, so
  // readers needn't check for it.
  return {
    id,
    patient_id,
    examType: exam_type,
    examDate: exam_date,
    data: { teeth: {}, ...JSON.parse(data_json || '{}') },
    created_at,
    updated_at,
    isEditable: created !== null && localDay(created) === localDay(),
  };
}

export const listPerioExams = (db: Database, patientIds: readonly number[]): PerioExam[] =>
  perioExams.list(db, patientIds).map(examOf);

export function getPerioExam(db: Database, id: number): PerioExam | null {
  const row = db.get<Row>`SELECT * FROM perio_exams WHERE id = ${id} AND deleted_at IS NULL`;
  return row ? examOf(row) : null;
}

interface Given {
  examType?: PerioExam['examType'];
  examDate?: string;
  data?: PerioChartData;
}

export function insertPerioExam(
  here: DoctorData,
  patientId: number,
  { examType = 'full', examDate = localDay(), data }: Given,
) {
  const values = { exam_type: examType, exam_date: examDate, data_json: JSON.stringify(data ?? {}) };
  return {
    lastInsertRowId: perioExams.insert(here, patientId, { ...values, created_at: NOW, updated_at: NOW }),
    changes: 1,
  };
}

/** An exam of an earlier day stays as it was charted. */
export function updateTodayPerioExam(
  here: DoctorData,
  id: number,
  patientId: number | undefined,
  { examType, examDate, data }: Given,
) {
  // Without a patient the exam's owner couldn't be compared, so nothing is even read.
  if (!patientId) return { changes: 0, refused: 'missing-patient' };
  const stored = getPerioExam(here.db, id);
  // Covers a missing exam too: its patient is undefined and differs from any id. Only the creation
  // day counts, not `exam_date`, which may lie elsewhere.
  if (stored?.patient_id !== patientId || !stored.isEditable) return { changes: 0 };
  // New data replaces the whole chart; teeth aren't merged. Without data the value stays
  // undefined, which leaves the stored chart untouched.
  return perioExams.update(here, id, {
    exam_type: examType,
    exam_date: examDate,
    data_json: data && JSON.stringify(data),
    updated_at: NOW,
  });
}
