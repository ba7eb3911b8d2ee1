/*
 * Keeps the notes of a patient and offers the operations that read, add, change and delete them.
 * They share one patient store, which leaves out deleted rows and announces each write that
 * reached a row, so no operation here announces anything itself. A colleague's memo is deleted by
 * passing the ordinary delete on to that doctor.
 */
import { z } from 'zod';
import type { PatientMemo } from '#shared/records/aggregate.ts';
import * as field from '../core/calls/fields.ts';
import { sql } from '../core/database.ts';
import { operation } from '../core/operation.ts';
import { refuse } from '../core/refusal.ts';
import { atColleague, badRequest, byMatricule, byPatient, invalidPatient } from './inputs.ts';
import { NOW, patientIdsOf, patientStore } from './patient-store.ts';

/** Short notes about a patient, outside any visit. */
export const memos = patientStore<PatientMemo>('patient_memos', {
  omit: ['deleted_at'],
  order: sql`updated_at DESC, id DESC`,
});

const needs = 'patients.profile';
const invalidMemo = badRequest('Invalid memo ID');

/**
 * Stands apart from the others because delete-memo-for-doctor hands this same operation to
 * call.ask.
 */
const deleteMemo = operation('DELETE memos/:memoId', {
  needs,
  refusals: invalidMemo,
  input: { memoId: field.whole },
  run({ memoId }, call) {
    // The number of changes isn't looked at: deleting a memo that is missing or already deleted
    // succeeds, too.
    memos.remove(call, memoId);
    return { success: true };
  },
});

export const memoOperations = {
  'get-memos-by-patient-id': operation('GET memos/patient/:patientId', {
    needs,
    reads: 'record',
    refusals: invalidPatient,
    input: byPatient,
    run: ({ patientId }, { db }) => memos.list(db, [patientId]),
  }),
  'get-memos-by-matricule': operation('GET memos/by-matricule/:matricule', {
    needs,
    reads: 'record',
    input: byMatricule,
    // An unknown, deleted or generated matricule gives an empty list of ids, and so an empty
    // answer instead of a refusal.
    run: (identity, { db }) => memos.list(db, patientIdsOf(db, identity)),
  }),
  'add-memo': operation('POST memos/patient/:patientId', {
    needs,
    once: true,
    refusals: invalidPatient,
    input: { ...byPatient, text: z.string() },
    run: ({ patientId, text }, call) =>
      call.once(() => ({
        id: memos.insert(call, patientId, { text, created_at: NOW, updated_at: NOW }),
        success: true,
      })),
  }),
  /** Refuses with "not_found" if the memo was deleted meanwhile. */
  'update-memo': operation('PUT memos/:memoId', {
    needs,
    refusals: invalidMemo,
    input: { memoId: field.whole, text: z.string() },
    stored: ({ memoId }, { db }) => memos.get(db, memoId),
    run: ({ memoId, text }, call) =>
      memos.update(call, memoId, { text, updated_at: NOW }).changes ? { success: true } : refuse('not_found'),
  }),
  'delete-memo': deleteMemo,
  'delete-memo-for-doctor': operation('desktop', {
    needs: 'delegated',
    input: { ...atColleague, memoId: field.rowId },
    run: ({ doctorCode, memoId }, call) => call.ask(deleteMemo, { memoId }, doctorCode),
  }),
};
