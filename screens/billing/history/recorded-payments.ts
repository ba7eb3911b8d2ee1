/*
 * Turns the payment columns of an invoice row into a list of payments, and that list into the
 * warning shown before deletion. It also words the outcome of a change by the number of rows it
 * touched.
 */
import i18next from 'i18next';
import { useTranslation } from 'react-i18next';
import type { InvoiceHistoryRow } from '#shared/billing/invoices/invoice-history.ts';
import { printedDay } from '#shared/dates.ts';
import type { Cents } from '#shared/money.ts';
import { notifySuccess, notifyWarning } from '../../data/notifications.ts';
import { shownAmount } from './amounts.ts';

export interface RecordedPayment {
  place: 'first' | 'second' | 'cns';
  at: string;
  amount: Cents;
  method: string | null;
  bankAccountId: number | null;
}

/** In the order in which they came in. */
export function paymentsOf(row: InvoiceHistoryRow): RecordedPayment[] {
  // Here a date may still be null, which means that the payment hasn't come in.
  const payments: (Omit<RecordedPayment, 'at'> & { at: string | null })[] = [
    {
      place: 'first',
      at: row.invoice_paid_by_patient_at,
      amount: row.invoice_patient_amount,
      method: row.invoice_payment_method,
      bankAccountId: row.invoice_bank_account_id,
    },
    {
      place: 'second',
      at: row.invoice_paid_by_patient_at_2,
      amount: row.invoice_patient_amount_2 ?? 0,
      method: row.invoice_payment_method_2,
      bankAccountId: row.invoice_bank_account_id_2,
    },
    {
      place: 'cns',
      at: row.invoice_paid_by_cns_at,
      amount: row.invoice_cns_amount,
      method: row.invoice_is_pid ? 'CNS' : row.invoice_other_payer,
      bankAccountId: null,
    },
  ];
  // The date alone decides: a dated payment of 0 stays in the list, an undated amount doesn't.
  // Copying `at` also narrows its type to string.
  return payments.flatMap((payment) => (payment.at ? { ...payment, at: payment.at } : []));
}

/** For the question before invoices are deleted: the money that they have received. Empty if there is none. */
export function warningOfPaid(rows: readonly InvoiceHistoryRow[]): string {
  // Payments of 0 are dropped, since deleting them takes no money from the accounts; count and sum
  // cover the same payments.
  const payments = rows.flatMap(paymentsOf).filter(({ amount }) => amount > 0);
  if (!payments.length) return '';
  const sum = payments.reduce((sum, { amount }) => sum + amount, 0);
  // Calls i18next directly because this is no hook. The day appears only in the singular, where
  // the first payment is the only one.
  return i18next.t('invoiceHistory.removePaid', {
    defaultValue_one: 'Déjà payé, le {{day}} : {{amount}} €. Ce paiement disparaîtra des comptes.',
    defaultValue_other: 'Déjà payé : {{amount}} €. Ces {{count}} paiements disparaîtront des comptes.',
    count: payments.length,
    day: printedDay(payments[0]!.at),
    amount: shownAmount(sum),
  });
}

/** Somebody else may have changed the invoice since it was loaded. */
export function useOutcome(done: string) {
  const { t } = useTranslation();
  const unchanged = t(
    'invoiceHistory.changedMeanwhile',
    'Rien n’a été enregistré : un collègue vient de modifier cette facture.',
  );
  return {
    // Zero changes isn't an error but means that nothing was written, so the user gets a warning
    // instead of the success message.
    onSuccess: ({ changes }: { changes: number }) =>
      changes ? notifySuccess(done) : notifyWarning(unchanged),
  };
}
