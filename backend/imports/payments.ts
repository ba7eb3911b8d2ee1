import { type Cents, euros } from '#shared/money.ts';
import type { ImportInvoice } from './source.ts';

/** A payment in another program, or a refund. One without a day of its own has that of its invoice. */
export interface ImportPayment {
  cents: Cents;
  day: string;
}

/** How far a payment may be from what it pays: roundings, and the centimes of an old bank transfer. */
export const TOLERANCE = 5;

export interface PaidShare {
  amount: Cents;
  paidAt: string | null;
  notes: NonNullable<ImportInvoice['notes']>;
}

/**
 * What has become of a share of an invoice after all payments and refunds. If only a part is paid, a patient who owes the whole
 * invoice has paid that on account, and the rest is due. Anybody else still owes his share; a note says what came in.
 */
export function paidShare(
  payments: readonly ImportPayment[],
  share: Cents,
  { invoice, isOnAccount }: { invoice: string; isOnAccount: boolean },
): PaidShare {
  let paid = 0;
  let paidAt: string | null = null;
  for (const { cents, day } of byDay(payments)) {
    paid += cents;
    if (paid <= 0 || paid < share - TOLERANCE) paidAt = null;
    else paidAt ??= `${day} 00:00:00`;
  }
  // Nothing is ever paid on a share of nothing.
  if (share <= 0) return { amount: share, paidAt: null, notes: [] };
  if (paidAt || paid <= 0) return { amount: share, paidAt, notes: [] };
  const what = `${invoice} : ${euros(paid)} € / ${euros(share)} €`;
  return isOnAccount
    ? {
        amount: paid,
        paidAt: `${lastPayment(payments)!.day} 00:00:00`,
        notes: [{ because: 'partly-paid', what }],
      }
    : { amount: share, paidAt: null, notes: [{ because: 'payer-paid-partly', what }] };
}

/** The one by which the method and the account are known. */
export const lastPayment = <Payment extends ImportPayment>(
  payments: readonly Payment[],
): Payment | undefined => byDay(payments).findLast(({ cents }) => cents > 0);

const byDay = <Payment extends ImportPayment>(payments: readonly Payment[]): Payment[] =>
  payments.toSorted((one, other) => one.day.localeCompare(other.day));
