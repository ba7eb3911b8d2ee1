/*
 * Fills the shared e-mail button with the number, day and amount of one invoice row.
 */
import type { InvoiceHistoryRow } from '#shared/billing/invoices/invoice-history.ts';
import { printedDay } from '#shared/dates.ts';
import { useInvoiceNumber } from '../../billing/history/history-rows.ts';
import { EmailButton } from '../email-button.tsx';

interface Props {
  row: InvoiceHistoryRow;
  letter: 'invoice' | 'rappel1' | 'rappel2';
  onSent?(): unknown;
}

/** Mails a classic invoice to the patient, also as a reminder. */
export function InvoiceEmailButton({ row, letter, onSent }: Props) {
  const { numberOf } = useInvoiceNumber();
  // The amount falls back to the total where the due amount is 0 or missing: 0 due of 80 mails 80.
  // The row must have an invoice id.
  return (
    <EmailButton
      patientId={row.patient_id}
      document={{ kind: 'dietFacture', id: row.invoice_id! }}
      letter={letter}
      number={numberOf(row)}
      date={printedDay(row.invoice_created_at)}
      amount={row.invoice_due_amount || row.invoice_total_amount}
      onSent={onSent}
    />
  );
}
