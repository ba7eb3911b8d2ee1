import type { Cents } from '#shared/money.ts';

/** A payment in another program. One without a day of its own has that of its invoice. */
export interface ImportPayment {
  cents: Cents;
  day: string;
}

/** When payments made up an amount, or null. Nothing is ever paid on an amount of nothing. */
export function paidAt(payments: readonly ImportPayment[], amount: Cents): string | null {
  if (amount <= 0) return null;
  let open = amount;
  for (const { cents, day } of byDay(payments)) {
    open -= cents;
    if (open <= 0) return `${day} 00:00:00`;
  }
  return null;
}

/** The one by which the method and the account are known. */
export const lastPayment = <Payment extends ImportPayment>(
  payments: readonly Payment[],
): Payment | undefined => byDay(payments).findLast(({ cents }) => cents > 0);

const byDay = <Payment extends ImportPayment>(payments: readonly Payment[]): Payment[] =>
  payments.toSorted((one, other) => one.day.localeCompare(other.day));
