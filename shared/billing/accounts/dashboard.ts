import { addDays, daysBetween } from '../../dates.ts';
import type { Cents } from '../../money.ts';
import type { InvoiceListStatus } from '../invoices/invoice-status.ts';

/** What came in on a day, and what was invoiced. */
export interface DayFigures {
  day: string;
  payments: Cents;
  invoices: Cents;
}

export type ChartPeriod = 'year' | 'month' | 'week';

/** The statuses of unpaid invoices by the last letter sent. One whose next reminder is due is still at that stage. */
export const unpaidStages = {
  invoice: ['invoice_sent', 'ready_for_rappel1'],
  rappel1: ['rappel1_sent', 'ready_for_rappel2'],
  rappel2: ['rappel2_sent', 'ready_for_final'],
  tribunal: ['tribunal_sent'],
} satisfies Record<string, InvoiceListStatus[]>;

/** The bars of a chart up to today: days as "2026-03-05", or thirteen months as "2026-03". */
export function chartBuckets(
  days: readonly DayFigures[],
  kind: 'payments' | 'invoices',
  period: ChartPeriod,
  today: string,
): { label: string; amount: Cents }[] {
  const past = days.filter(({ day }) => day <= today);
  return labelsOf(period, today).map((label) => ({
    label,
    amount: past.reduce((sum, figures) => sum + (figures.day.startsWith(label) ? figures[kind] : 0), 0),
  }));
}

function labelsOf(period: ChartPeriod, today: string): string[] {
  const [year = 0, month = 0] = today.split('-').map(Number);
  const monthsAgo = (count: number) => new Date(Date.UTC(year, month - 1 - count)).toISOString().slice(0, 7);
  if (period === 'year') return Array.from({ length: 13 }, (_, index) => monthsAgo(12 - index));
  // The month before 31 March ends on 28 February.
  const monthAgo = [monthsAgo(1) + today.slice(7), addDays(`${monthsAgo(0)}-01`, -1)].sort()[0]!;
  const first = period === 'week' ? addDays(today, -6) : monthAgo;
  return Array.from({ length: daysBetween(first, today) + 1 }, (_, index) => addDays(first, index));
}
