/*
 * Declares the calls for lab trends, growth percentiles and perio exams: what each needs, what it
 * reads and which input it takes. The work is done by the modules for lab trends, percentiles and
 * exams, which get the checked input. Patients are addressed by id or by matricule, and a
 * matricule is first turned into the ids of this database.
 */
import { z } from 'zod';
import { MAX_MONTH } from '#shared/charts/growth.ts';
import { buildLabTrendSeries } from '#shared/charts/lab-series.ts';
import { day, listOf, number, oneOf, rowId, shortText } from '../core/calls/fields.ts';
import { operation } from '../core/operation.ts';
import { refuse } from '../core/refusal.ts';
import { askColleagues, byMatricule, byPatient, patientIdsOf } from '../record/record.ts';
import {
  getGrowthPercentiles,
  getGrowthPercentilesByType,
  setGrowthPercentiles,
} from './growth-percentiles.ts';
import { collectLabTrendSources } from './lab-trends.ts';
import {
  getPerioExam,
  insertPerioExam,
  listPerioExams,
  perioChart,
  perioExams,
  updateTodayPerioExam,
} from './perio-exams.ts';

const needs = 'patients.profile';
// Not "record": every saved visit would send all samples again.
const readsFiles = { needs, reads: ['files', 'patients'] } as const;

/**
 * Has a name of its own because it is used twice: as an operation of this practice, and as the
 * question that askColleagues puts to others.
 */
const labSourcesByMatricule = operation('GET files/by-matricule/:matricule/lab-trend-sources', {
  ...readsFiles,
  input: byMatricule,
  // One identity can stand for several patient ids; their reports are collected together.
  run: (identity, call) => collectLabTrendSources(call, patientIdsOf(call.db, identity)),
});

/**
 * An absent percentile becomes null, so a row may leave some of its curves empty.
 */
const percentile = number.nullable().default(null);
const percentileRow = z.object({
  month: z.number().int().min(0).max(MAX_MONTH),
  p3: percentile,
  p25: percentile,
  p50: percentile,
  p75: percentile,
  p97: percentile,
});
/**
 * Shared by adding and updating, hence all optional. When adding, insertPerioExam fills the gaps
 * with a full exam of today; when updating, what is absent stays as stored.
 */
const exam = {
  examType: oneOf('full', 'bpe').optional(),
  examDate: day.optional(),
  data: perioChart.optional(),
};

export const chartOperations = {
  'get-lab-trend-sources': operation('GET files/patient/:patientId/lab-trend-sources', {
    ...readsFiles,
    input: byPatient,
    run: ({ patientId }, call) => collectLabTrendSources(call, [patientId]),
  }),
  'get-lab-trend-sources-by-matricule': labSourcesByMatricule,
  'get-colleagues-lab-trend-sources': operation('desktop', {
    ...readsFiles,
    needs: 'delegated',
    input: byPatient,
    // The `needs` of this operation has to stand after the spread of readsFiles, or
    // 'patients.profile' would replace it.
    run: ({ patientId }, call) => askColleagues(call, patientId, labSourcesByMatricule),
  }),
  'get-lab-trends': operation('GET files/patient/:patientId/lab-trends', {
    ...readsFiles,
    input: byPatient,
    async run({ patientId }, call) {
      // The samples are merged into series here and aren't sent themselves. The counts go along,
      // so that the caller can tell how many files are unreadable or still being restored.
      const { sources, ...counts } = await collectLabTrendSources(call, [patientId]);
      return { series: buildLabTrendSeries(sources), ...counts };
    },
  }),

  'get-growth-percentiles': operation('GET settings/growth-percentiles', {
    needs: 'user',
    reads: 'growthPercentiles',
    run: (_, { db }) => getGrowthPercentiles(db),
  }),
  'get-growth-percentiles-by-type': operation('GET settings/growth-percentiles/:type', {
    needs: 'user',
    reads: 'growthPercentiles',
    input: { type: shortText },
    // An unknown type is answered with null here, whereas the operation that writes refuses it as
    // 'not_found'.
    run: ({ type }, { db }) => getGrowthPercentilesByType(db, type),
  }),
  'set-growth-percentiles': operation('PUT settings/growth-percentiles/:type', {
    needs: 'settings.access',
    input: { type: shortText, rows: listOf(percentileRow).default([]) },
    // A call without `rows` passes on an empty list. The stored rows are deleted in that case too.
    run({ type, rows }, call) {
      setGrowthPercentiles(call, type, rows);
      return { success: true };
    },
  }),

  'add-perio-exam': operation('POST perio-exams/patient/:patientId', {
    needs,
    once: true,
    status: 201,
    input: { ...byPatient, ...exam },
    // insertPerioExam doesn't look for an equal exam, so a second run would store a second one.
    // That is why it goes through `call.once`.
    run: ({ patientId, ...given }, call) => call.once(() => insertPerioExam(call, patientId, given)),
  }),
  'get-perio-exams': operation('GET perio-exams/patient/:patientId', {
    needs,
    reads: 'record',
    input: byPatient,
    run: ({ patientId }, { db }) => listPerioExams(db, [patientId]),
  }),
  'get-perio-exams-by-matricule': operation('GET perio-exams/by-matricule/:matricule', {
    needs,
    reads: 'record',
    input: byMatricule,
    // Lists the exams of all patient ids of this identity in one common order.
    run: (identity, { db }) => listPerioExams(db, patientIdsOf(db, identity)),
  }),
  'get-perio-exam': operation('GET perio-exams/:id', {
    needs,
    reads: 'record',
    input: { id: rowId },
    // A deleted exam is refused like one that never existed, as getPerioExam gives null for both.
    run: ({ id }, { db }) => getPerioExam(db, id) ?? refuse('not_found'),
  }),
  'update-perio-exam': operation('PUT perio-exams/:id', {
    needs,
    input: { id: rowId, patientId: rowId.optional(), ...exam },
    stored: ({ id }, { db }) => getPerioExam(db, id),
    // `patientId` may be missing as far as the schema goes, but then updateTodayPerioExam changes
    // nothing and says 'missing-patient'.
    run: ({ id, patientId, ...given }, call) => updateTodayPerioExam(call, id, patientId, given),
  }),
  'delete-perio-exam': operation('DELETE perio-exams/:id', {
    needs,
    input: { id: rowId },
    run: ({ id }, call) => perioExams.remove(call, id),
  }),
};
