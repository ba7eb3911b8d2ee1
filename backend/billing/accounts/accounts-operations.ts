/*
 * Maps request names to billing reads, each with the right it needs, its input fields and the call
 * that answers it. Most reads go to one of two workers, which are given the path db.file instead
 * of the open database, while a patient's invoice list is read right here. What a worker call
 * needs besides the file, such as fee notes, course sessions, bank accounts or the doctor's row,
 * is first read from db and passed along as arguments.
 */
import { z } from 'zod';
import { reportCuts } from '#shared/billing/accounts/report.ts';
import { reportLists } from '#shared/billing/accounts/report-sheets.ts';
import { addDays, localDay } from '#shared/dates.ts';
import { day, listOf, oneOf, rowId, shortText } from '../../core/calls/fields.ts';
import type { Database } from '../../core/database.ts';
import { operation } from '../../core/operation.ts';
import { askWorker } from '../../core/processes/worker.ts';
import { refuse } from '../../core/refusal.ts';
import { getDoctorRow } from '../../doctors/doctors.ts';
import { bankAccountsOf } from '../payers/bank-accounts.ts';
import type { accountsTasks } from './accounts.worker.ts';
import type { dashboardTasks } from './dashboard.worker.ts';
import { courseSessionsOf, reportedNotes } from './fee-notes.ts';
import { listInvoicesOfDayOrPatient } from './tracking.ts';

/**
 * Only the type of the task list is imported, so naming the tasks here doesn't load the worker's
 * module into this process.
 */
export const accounts = askWorker<typeof accountsTasks>('billing-accounts');
const dashboard = askWorker<typeof dashboardTasks>('billing-dashboard');

/**
 * Days are compared as text: '1990-01-01' sorts after its prefix '1990' and '2199-12-31' before
 * '2200', so the years 1990 to 2199 pass.
 */
const reportDay = day.refine((day) => day >= '1990' && day < '2200');
const period = { from: reportDay, to: reportDay, cut: oneOf(...reportCuts).default('free') };
/** The payment methods by the names that the user knows them under. */
const labels = listOf(z.tuple([shortText, shortText]), 1000).default([]);

/** A report cut into weeks reaches beyond its period. */
const notesOf = (db: Database, { from, to }: { from: string; to: string }) =>
  reportedNotes(db, addDays(from, -6), addDays(to, 6));

export const accountsOperations = {
  'get-billing-dashboard': operation('GET invoice-stats/dashboard', {
    needs: 'user',
    reads: ['invoices', 'patients'],
    input: { today: day.optional() },
    run: ({ today = localDay() }, { db }) => dashboard.read(db.file, today),
  }),
  'get-invoice-codes-stats': operation('GET invoice-stats/codes', {
    needs: 'user',
    reads: 'invoices',
    input: { startDate: day.optional(), endDate: day.optional(), kind: shortText.optional() },
    seconds: 120,
    run: (query, { db }) => accounts.codes(db.file, query),
  }),
  'get-day-consultations-invoices': operation('GET consultations-invoices/day', {
    needs: 'patients.profile',
    reads: ['invoices', 'patients', 'record'],
    input: { day },
    run: ({ day }, { db }) => accounts.day(db.file, day, courseSessionsOf(db, day)),
  }),
  'get-patient-invoices-overview': operation('GET consultations-invoices/patient-invoices', {
    needs: 'user',
    reads: 'invoices',
    input: { patientId: rowId },
    run: (selector, { db }) => ({ invoices: listInvoicesOfDayOrPatient(db, selector) }),
  }),
  'get-report-totals': operation('GET invoice-stats/report', {
    needs: 'user',
    reads: ['invoices', 'patients'],
    input: period,
    seconds: 120,
    // Six more days on both sides are the most that a week can stick out: if a period starts on a
    // Sunday, a week counted from Monday began six days earlier.
    run: (period, { db }) => accounts.totals(db.file, period, notesOf(db, period)),
  }),
  'get-printed-report': operation('GET invoice-stats/report/printed', {
    needs: 'user',
    reads: ['invoices', 'patients', 'doctors'],
    input: { ...period, list: oneOf(...reportLists), labels },
    seconds: 120,
    // Labels are split off because they travel with the bank accounts, not with the report's own
    // fields. Arguments are evaluated first, so without a doctor's row the request is refused
    // before the worker is asked.
    run: ({ labels, ...report }, { db }) =>
      accounts.printed(
        db.file,
        report,
        getDoctorRow(db) ?? refuse('no_doctor'),
        { accounts: bankAccountsOf(db), labels },
        notesOf(db, report),
      ),
  }),
  /** Returns null for a period without invoices. */
  'get-report-csv': operation('GET invoice-stats/report/csv', {
    needs: 'user',
    input: { ...period, labels },
    seconds: 120,
    run: ({ labels, ...period }, { db }) =>
      accounts.exported(db.file, period, { accounts: bankAccountsOf(db), labels }, notesOf(db, period)),
  }),
};
