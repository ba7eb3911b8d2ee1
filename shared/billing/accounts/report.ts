import { addDays, printedDay, startOfDay } from '../../dates.ts';
import type { Cents } from '../../money.ts';
import type { Invoice } from '../invoices/invoice.ts';
import { invoiceBalance, type PaidInvoice, type Payment, paymentsOf } from '../payments.ts';

/** What the report's sums need of an invoice. */
export type SummedInvoice = PaidInvoice &
  Pick<Invoice, 'id' | 'created_at' | 'mail_at' | 'is_pid' | 'total_amount'>;

export interface ReportInvoice extends SummedInvoice, Pick<Invoice, 'custom_invoice_number' | 'patient_id'> {
  surname: string | null;
  maiden_name: string | null;
  name: string | null;
  matricule: number | null;
  insurance: string | null;
}

/** How a report's days are cut; "free" leaves them in one piece. */
export const reportCuts = ['day', 'week', 'month', 'year', 'free'] as const;

export interface ReportPeriod {
  from: string;
  to: string;
  cut: (typeof reportCuts)[number];
}

const FIRST_YEAR = 2024;

/**
 * The years that a report can be of, the latest first. Those with invoices aren't all: a therapist's memos are none, and
 * a payment may come in a year without any.
 */
export function reportYears(today: string, invoiced: readonly number[]): string[] {
  const thisYear = Number(today.slice(0, 4));
  const recent = Array.from({ length: thisYear - FIRST_YEAR + 1 }, (_, back) => thisYear - back);
  return [...new Set([...recent, ...invoiced])].sort((a, b) => b - a).map(String);
}

export interface ReportBucket<Row = ReportInvoice> {
  from: string;
  to: string;
  label: string;
  /** Issued in the period and still owed, so that the two lists add up without counting anything twice. */
  printed: { invoice: Row; amount: Cents }[];
  paid: (Payment & { invoice: Row })[];
}

/** The empty buckets of a period. Weeks are whole, so the first and the last may reach beyond it. */
export function reportBuckets<Row = ReportInvoice>({ from, to, cut }: ReportPeriod): ReportBucket<Row>[] {
  const lastDayOf = {
    day: (day: string) => day,
    week: (day: string) => addDays(day, 6),
    month: (day: string) => addDays(`${addDays(`${day.slice(0, 8)}28`, 4).slice(0, 8)}01`, -1),
    year: () => to,
    free: () => to,
  }[cut];
  const buckets: ReportBucket<Row>[] = [];
  let first = cut === 'week' ? addDays(from, -((new Date(from).getUTCDay() + 6) % 7)) : from;
  while (first <= to) {
    const last = lastDayOf(first);
    buckets.push({ from: first, to: last, label: labelOf(cut, first, last), printed: [], paid: [] });
    if (last >= to) break;
    first = addDays(last, 1);
  }
  return buckets;
}

function labelOf(cut: ReportPeriod['cut'], first: string, last: string): string {
  if (cut === 'day') return `${printedDay(first)} 00:00`;
  if (cut === 'year') return `${first} 00:00 au ${last} 23:59`;
  if (cut === 'free') return `${printedDay(first)} au ${printedDay(last)}`;
  return `${printedDay(first)} 00:00 au ${printedDay(last)} 23:59`;
}

/** Adds each payment, and each invoice that is still owed, to the bucket of its day. */
export function fillBuckets<Row extends SummedInvoice>(
  buckets: ReportBucket<Row>[],
  invoices: readonly Row[],
): ReportBucket<Row>[] {
  // Stored moments are compared as texts, which spares parsing each of them.
  const starts = buckets.map(({ from }) => startOfDay(from));
  const end = startOfDay(addDays(buckets.at(-1)!.to, 1));
  const bucketOf = (moment: string | null) =>
    moment && moment < end ? buckets[starts.findLastIndex((start) => start <= moment)] : undefined;
  for (const invoice of invoices) {
    for (const payment of paymentsOf(invoice))
      bucketOf(payment.paidAt)?.paid.push(Object.assign(payment, { invoice }));
    const { dueByCns, dueByPatient } = invoiceBalance(invoice);
    const amount = dueByCns + dueByPatient;
    if (amount > 0)
      bucketOf(invoice.is_pid ? invoice.created_at : invoice.mail_at)?.printed.push({ invoice, amount });
  }
  return buckets;
}

export const sumOf = (entries: readonly { amount: Cents }[]): Cents =>
  entries.reduce((sum, { amount }) => sum + amount, 0);

/** An invoice that was paid in two parts counts once. */
export const totalsOf = (entries: ReportBucket<SummedInvoice>['printed']) => ({
  count: new Set(entries.map(({ invoice }) => invoice.id)).size,
  sum: sumOf(entries),
});

export const reportNumber = (invoice: ReportInvoice): string =>
  invoice.custom_invoice_number || String(invoice.id);

/** Names how a payment came in: the account that received it, or its method. */
export type MethodName = (payment: Payment) => string;

export function methodNamer(
  accounts: readonly { id: number; details?: string | null }[],
  labels: ReadonlyMap<string, string>,
): MethodName {
  return ({ part, method, bankAccountId }) => {
    const account = accounts.find(({ id }) => id === bankAccountId)?.details?.trim();
    if (part === 'cns') return account ? `(CNS) ${account}` : 'CNS';
    return (method === 'bank' && account) || (method && (labels.get(method) ?? method)) || '';
  };
}
