/*
 * Turns the invoices of a period into totals, a printable document or a CSV text. Totals and print
 * share filledBuckets, which reads the rows once and spreads them over the parts of the period;
 * the CSV takes the flat list. Fee notes come in as an argument, because extensions are known only
 * in the main thread.
 */
import {
  fillBuckets,
  methodNamer,
  type ReportBucket,
  type ReportInvoice,
  type ReportPeriod,
  reportBuckets,
  type SummedInvoice,
  totalsOf,
} from '#shared/billing/accounts/report.ts';
import { reportCsv } from '#shared/billing/accounts/report-csv.ts';
import { type ReportList, reportDocument } from '#shared/billing/accounts/report-sheets.ts';
import type { PrintedDoctor } from '#shared/documents/people.ts';
import { printable } from '#shared/documents/print.ts';
import type { Database } from '../../core/database.ts';
import { refuse } from '../../core/refusal.ts';
import type { BankAccount } from '../payers/bank-accounts.ts';
import { listReportInvoices, listSummedInvoices } from './period.ts';

/** What a report needs to name the ways of paying. */
export interface MethodNames {
  accounts: BankAccount[];
  labels: [method: string, label: string][];
}

/** The counts and sums of each part of a period. */
export const reportTotals = (db: Database, period: ReportPeriod, notes: readonly ReportInvoice[] = []) =>
  filledBuckets<SummedInvoice>(db, period, listSummedInvoices, notes).map(({ from, to, printed, paid }) => ({
    from,
    to,
    printed: totalsOf(printed),
    paid: totalsOf(paid),
  }));

export const printedReport = (
  db: Database,
  period: ReportPeriod & { list: ReportList },
  doctor: PrintedDoctor,
  names: MethodNames,
  notes: readonly ReportInvoice[] = [],
): string =>
  printable(
    reportDocument(period.list, filledBuckets(db, period, listReportInvoices, notes), doctor, namerOf(names)),
  );

/**
 * Needs no buckets: the invoices come latest first, with the notes after them in the order given.
 * A null can only come from reportCsv.
 */
export const exportedReport = (
  db: Database,
  period: ReportPeriod,
  names: MethodNames,
  notes: readonly ReportInvoice[] = [],
): string | null =>
  reportCsv([...listReportInvoices(db, period.from, period.to), ...notes], period, namerOf(names));

const namerOf = ({ accounts, labels }: MethodNames) => methodNamer(accounts, new Map(labels));

function filledBuckets<Row extends SummedInvoice>(
  db: Database,
  period: ReportPeriod,
  list: (db: Database, from: string, to: string) => Row[],
  notes: readonly Row[],
): ReportBucket<Row>[] {
  // Days compare correctly as text. This must come before the buckets are built, since the code
  // below relies on there being at least one.
  if (period.to < period.from) refuse('period_invalid');
  const buckets = reportBuckets<Row>(period);
  // One query spans from the first bucket's start to the last one's end, instead of one query for
  // each bucket.
  return fillBuckets(buckets, [...list(db, buckets[0]!.from, buckets.at(-1)!.to), ...notes]);
}
