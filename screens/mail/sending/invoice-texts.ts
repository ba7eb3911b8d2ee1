/*
 * Gathers what the sending steps need before a mail leaves, and builds the texts of each mail from
 * it. `prepare` makes the requests and returns one object, which the steps receive as `prepared`.
 * `useTexts` takes its templates, rows and doctor's name from that object, so filling a text needs
 * no further request.
 */
import type { InvoiceHistoryRow } from '#shared/billing/invoices/invoice-history.ts';
import { printedDay } from '#shared/dates.ts';
import { doctorName, patientNameOf } from '#shared/documents/people.ts';
import type { InvoiceEmailEligibility, InvoiceEmailKind } from '#shared/mail/invoice-emails.ts';
import { fillTemplate } from '#shared/mail/templates.ts';
import type { InvoiceEmailProps } from '../../billing/email-points.ts';
import { shownAmount } from '../../billing/history/amounts.ts';
import { useInvoiceNumber } from '../../billing/history/history-rows.ts';
import type { useRequest } from '../../data/operations.ts';

type Request = ReturnType<typeof useRequest>;
/**
 * Derived from `prepare`, so a field added to its result reaches the steps without a second
 * declaration.
 */
export type Prepared = Awaited<ReturnType<typeof prepare>>;

export interface StepProps extends InvoiceEmailProps {
  prepared: Prepared;
  isSending: boolean;
  setSending(isSending: boolean): void;
}

/** Reads who gets what, and what the mails' texts need. */
export async function prepare(request: Request, ids: number[]) {
  // These four requests don't need each other and run together; if one fails, `prepare` fails. The
  // child invoices have to wait, as their ids are in the rows.
  const [{ items, sender }, { templates }, doctor, rows] = await Promise.all([
    request('prepare-invoice-emails', { ids }),
    request('get-invoice-email-settings', {}),
    request('get-doctor', {}),
    request('get-invoice-rows', { keys: ids }),
  ]);
  const children = await request('get-invoice-rows', {
    keys: rows.flatMap((row) => row.invoice_child_id ?? []),
  });
  // Holds the child invoices too, since `useTexts` looks up the amount of a reminder here. For an
  // id in both lists, the row fetched last stays.
  const rowsById = new Map([...rows, ...children].map((row) => [row.invoice_id, row]));
  return {
    ...{ items, sender, templates, rowsById },
    doctorName: doctor ? doctorName(doctor) : '',
    copy: await findCopy(request, items, rows),
  };
}

/** One invoice that has nothing due to be mailed can still be sent again. */
async function findCopy(request: Request, items: InvoiceEmailEligibility[], rows: InvoiceHistoryRow[]) {
  const [item, row] = [items[0], rows[0]];
  // A copy is offered for a single invoice that was skipped for a reason other than 'deleted'. An
  // invoice that is due has no skip reason and goes the normal way, so it gets null here.
  if (items.length !== 1 || !item?.skipReason || !row || item.skipReason === 'deleted') return null;
  const document = { patientId: row.patient_id, kind: 'invoices', documentId: item.invoiceId };
  const { document: names } = await request('prepare-dossier-document-email', document);
  return names && { document, fileName: names.fileName, item, row };
}

/** Returns the function that fills the texts of an invoice's mail. */
export function useTexts({ rowsById, templates, doctorName }: Prepared) {
  const { numberOf } = useInvoiceNumber();
  return (kind: InvoiceEmailKind, row: InvoiceHistoryRow, recipientName: string | null) => {
    // With a total of 100 and a child invoice that has 30 due, a reminder asks for 130 while the
    // invoice mail asks for 100. A row without a child in the map adds 0.
    const amounts = {
      invoice: row.invoice_total_amount,
      pid_patient_due: row.invoice_patient_amount,
      // A reminder also asks for the invoice that belongs to this one.
      reminder: row.invoice_total_amount + (rowsById.get(row.invoice_child_id)?.invoice_due_amount ?? 0),
    };
    // The patient's name stands in only when the recipient's name is null. Both kinds of reminder
    // share the one 'reminder' amount; the other kinds find theirs under their own name.
    return fillTemplate(templates[kind], {
      patientName: recipientName ?? patientOf(row),
      invoiceNumber: numberOf(row),
      invoiceDate: printedDay(row.invoice_created_at),
      amount: `${shownAmount(amounts[kind === 'rappel1' || kind === 'rappel2' ? 'reminder' : kind])}\u00a0€`,
      doctorName,
    });
  };
}

export const patientOf = (row?: InvoiceHistoryRow) => (row ? patientNameOf(row) : '');
