/*
 * Maps the names of the prescription calls to their input schemas and to the course functions that
 * do the work. The schema checks and fills in the input, then run splits off the id and hands the
 * rest on. Rules about a course's status are left to the functions called here. Operations marked
 * once also wrap their work in call.once, and the two belong together.
 */
import { z } from 'zod';
import { finishModes } from '#shared/healthnet/records.ts';
import { editInput } from '../../core/calls/edit.ts';
import { day, listOf, number, oneOf, rowId, shortText } from '../../core/calls/fields.ts';
import { healthNetOperation } from '../healthnet-operation.ts';
import {
  addAccidentNumber,
  changeCourse,
  createFollowUpOrdonnance,
  createOrdonnance,
  deleteOrdonnance,
  enterTitre,
  finishCourse,
  rejectDemaut,
  reopenCourse,
  requireCourse,
  saveOrdonnance,
  saveReport,
} from './courses.ts';
import { ordonnanceFields } from './ordonnance-fields.ts';

/**
 * An empty or absent day is valid input and arrives as '', so a title can be entered before its
 * period is known.
 */
const typedDay = z.union([day, z.literal('')]).default('');

/** The prescriptions, from the draft to the end of their course. */
export const courseOperations = {
  'create-healthnet-ordonnance': healthNetOperation('ordonnance-create', {
    once: true,
    input: { patientId: rowId },
    run: ({ patientId }, call) => call.once(() => createOrdonnance(call, patientId)),
  }),
  'save-healthnet-ordonnance': healthNetOperation('ordonnance-save', {
    input: { id: rowId, ...ordonnanceFields, source: oneOf('cns', 'titre').optional() },
    run: ({ id, ...typed }, call) => saveOrdonnance(call, id, typed),
  }),
  'delete-healthnet-ordonnance': healthNetOperation('ordonnance-delete', {
    input: { id: rowId },
    run({ id }, call) {
      // The answer is fixed, so it is reached only if deleteOrdonnance hasn't thrown.
      deleteOrdonnance(call, id);
      return { deleted: true };
    },
  }),
  'save-healthnet-titre': healthNetOperation('ordonnance-titre', {
    input: {
      id: rowId,
      ...ordonnanceFields,
      titre: shortText,
      titreBy: oneOf('patient', 'other'),
      validFrom: typedDay,
      validTo: typedDay,
      taux: number,
    },
    // The title's fields travel together with the whole prescription, so enterTitre gets both in
    // one object.
    run: ({ id, ...typed }, call) => enterTitre(call, id, typed),
  }),
  'add-healthnet-accident-number': healthNetOperation('ordonnance-accident', {
    input: { id: rowId, number: shortText },
    run: ({ id, number }, call) => addAccidentNumber(call, id, number),
  }),
  'save-healthnet-report': healthNetOperation('ordonnance-report', {
    input: {
      id: rowId,
      kind: oneOf('rap1', 'rap2'),
      values: z.record(z.string().max(50), z.string().max(20_000)),
      /** The texts that the report proposes and that were taken out. Other programs send them as empty values. */
      emptied: listOf(z.string().max(50), 50).optional(),
      ...editInput,
    },
    // What remains in edit is values, emptied and the fields of editInput. A report takes texts of
    // up to 20,000 characters under keys of up to 50.
    run: ({ id, kind, ...edit }, call) => saveReport(call, id, kind, edit),
  }),
  /** Answers the draft of the prescription that replaces a refused one. */
  'replace-healthnet-ordonnance': healthNetOperation('ordonnance-replace', {
    once: true,
    input: { id: rowId },
    // The course is looked up with 'ko' before anything is created, so a draft can't follow a
    // course that requireCourse turns down.
    run: ({ id }, call) =>
      call.once(() => createFollowUpOrdonnance(call, requireCourse(call.db, id, 'ko'), null)),
  }),
  'finish-healthnet-course': healthNetOperation('ordonnance-finish', {
    once: true,
    input: { id: rowId, mode: oneOf(...finishModes), date: day.nullish() },
    // The date may be absent or null. The default covers the absent case, so finishCourse receives
    // a day or null, not undefined.
    run: ({ id, mode, date = null }, call) => call.once(() => finishCourse(call, id, mode, date)),
  }),
  'class-healthnet-course': healthNetOperation('ordonnance-class', {
    input: { id: rowId },
    // Reading the id from the result of requireCourse makes the check run before the change. The
    // status goes from 'ko' to 'closed'.
    run: ({ id }, call) => changeCourse(call, requireCourse(call.db, id, 'ko').id, { status: 'closed' }),
  }),
  'reopen-healthnet-course': healthNetOperation('ordonnance-reopen', {
    input: { id: rowId },
    run: ({ id }, call) => reopenCourse(call, id),
  }),
  'reject-healthnet-demaut': healthNetOperation('demaut-reject', {
    input: { id: rowId, reason: z.string().max(2000).default('') },
    // Without a reason, rejectDemaut gets an empty string.
    run: ({ id, reason }, call) => rejectDemaut(call, id, reason),
  }),
};
