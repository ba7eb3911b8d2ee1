import type { ReportInvoice } from '#shared/billing/accounts/report.ts';
import type { ReconciliationCandidate } from '#shared/billing/bank/matching.ts';
import { extensionPoint } from '#shared/extension-point.ts';
import type { Database, DoctorData } from '../../core/database.ts';
import { extensionsOf } from '../../core/feature.ts';

/** A session of a prescribed course, with what bills it. */
export interface CourseSession {
  patientId: number;
  ordonnanceId: number;
  sessionId: number;
  acte: string;
  /** Its place among the sessions that the course allows: 2 of 6. */
  position: number;
  total: number;
  memoId: number | null;
  memoNumber: number | null;
  privateInvoiceId: number | null;
  consultationId: number | null;
}

/**
 * Fee notes that a later feature keeps in tables of its own. In reports and among bank payments they stand beside the
 * invoices, under their negated ids.
 */
export const feeNotes = extensionPoint<{
  sessionsOfDay(db: Database, day: string): CourseSession[];
  /** Those that were written or paid within these days. */
  reported(db: Database, from: string, to: string): ReportInvoice[];
  /** What patients owe on them, and what they paid since the day. */
  debts(db: Database, paidSince: string): ReconciliationCandidate[];
  /** Records a transfer. Returns false if the note is paid or gone. */
  pay(here: DoctorData, id: number, day: string, bankAccountId: number | null): boolean;
}>();

/** Read in the main thread: a worker knows no extensions. */
export const courseSessionsOf = (db: Database, day: string): CourseSession[] =>
  extensionsOf(feeNotes).flatMap((notes) => notes.sessionsOfDay(db, day));

export const reportedNotes = (db: Database, from: string, to: string): ReportInvoice[] =>
  extensionsOf(feeNotes).flatMap((notes) => notes.reported(db, from, to));

export const noteDebts = (db: Database, paidSince: string): ReconciliationCandidate[] =>
  extensionsOf(feeNotes).flatMap((notes) => notes.debts(db, paidSince));

export const payNote = (here: DoctorData, id: number, day: string, bankAccountId: number | null): boolean =>
  extensionsOf(feeNotes).some((notes) => notes.pay(here, id, day, bankAccountId));
