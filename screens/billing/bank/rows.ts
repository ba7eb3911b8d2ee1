import {
  paysExactly,
  type ReconciliationCandidate,
  type ReconciliationMatch,
} from '#shared/billing/bank/matching.ts';
import type { BankPayment } from '#shared/billing/bank/statement.ts';
import { printedDay } from '#shared/dates.ts';
import { fullName, joined } from '#shared/documents/people.ts';
import { shownAmount } from '../history/amounts.ts';

export interface ReconciliationRow extends ReconciliationMatch {
  payment: BankPayment;
  /** The booking day. A row without a readable one can't be recorded. */
  day: string | null;
  /** The user chose the invoice. */
  manual?: boolean;
  selected: boolean;
}

export const amountDiffers = ({
  invoice,
  payment,
}: Pick<ReconciliationRow, 'invoice' | 'payment'>): boolean =>
  !!invoice && !paysExactly(payment.amountCents, invoice);

/** The transfer needs no look before it is recorded: it pays what the invoice asks for, once, on a known day. */
export const isPlain = (row: Omit<ReconciliationRow, 'selected'>): boolean =>
  !!row.invoice && !!row.day && !amountDiffers(row) && !row.isDuplicate;

export const candidateKey = ({ invoiceId, part }: ReconciliationCandidate): string => `${invoiceId}:${part}`;

export const candidateLabel = (invoice: ReconciliationCandidate): string =>
  joined(
    ' · ',
    invoice.number,
    fullName({ ...invoice, name: invoice.firstName }),
    `${[invoice, ...invoice.linked].map(({ amountCents }) => shownAmount(amountCents)).join(' + ')} €`,
    printedDay(invoice.createdAt),
  );
