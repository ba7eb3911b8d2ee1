/*
 * Words the questions that come before a change or deletion of invoices the CNS may already have.
 * For a change it asks by itself and resolves to the answer. For a deletion it only returns the
 * text, joined from two independent parts: invoices on a statement and validated direct payments.
 */
import i18next from 'i18next';
import type { InvoiceHistoryRow } from '#shared/billing/invoices/invoice-history.ts';
import { printedDay } from '#shared/dates.ts';
import { joined, patientNameOf } from '#shared/documents/people.ts';
import { confirm } from '../../ui/pages/confirm.tsx';

/** Asks before a change to an invoice that the CNS may pay as it has it. Others change without a question. */
export async function confirmChangeAtCns(row: InvoiceHistoryRow): Promise<boolean> {
  // Either sign is enough for the question. If both are there, the statement's text wins, as it
  // can name the number.
  const { invoice_statement_id: statement, invoice_econnector_accepted: isDeposited } = row;
  if (!statement && !isDeposited) return true;
  return confirm({
    title: i18next.t('invoiceHistory.changeAtCnsTitle', 'Modifier cette facture ?'),
    message: statement
      ? warningOfStatement(statement)
      : i18next.t(
          'invoiceHistory.changeDeposited',
          'La CNS a déjà son mémoire. Si elle ne l’a pas refusé, elle pourrait payer deux fois.',
        ),
    yes: i18next.t('invoiceHistory.changeAtCns', 'Modifier quand même'),
  });
}

const warningOfStatement = (statement: number) =>
  i18next.t(
    'invoiceHistory.changeOnStatement',
    'Elle figure sur le relevé CNS n° {{statement}}. Si la CNS a déjà ce relevé, elle paiera la facture telle qu’elle y est, sauf si elle l’a refusée.',
    { statement },
  );

/** For the question before invoices are deleted: which of them the CNS may pay all the same. Empty if there are none. */
export const warningOfClaimed = (rows: readonly InvoiceHistoryRow[]): string =>
  joined(' ', warningOfStatements(rows), warningOfDirectPayments(rows));

function warningOfDirectPayments(rows: readonly InvoiceHistoryRow[]): string {
  // A direct payment with a CNS amount of 0 is left out. The length of this filtered list, not of
  // `rows`, chooses between the singular and plural texts.
  const validated = rows.filter((row) => row.invoice_is_pid && row.invoice_cns_amount > 0);
  if (!validated.length) return '';
  return i18next.t('invoiceHistory.removeDirect', {
    defaultValue_one:
      'La CNS a validé ce paiement direct : {{invoices}}. Elle le paie quand même, sauf si elle l’annule à votre demande.',
    defaultValue_other:
      'La CNS a validé ces paiements directs : {{invoices}}. Elle les paie quand même, sauf si elle les annule à votre demande.',
    count: validated.length,
    invoices: validated
      .map((row) =>
        joined(', ', patientNameOf(row), row.patient_matricule, printedDay(row.invoice_created_at)),
      )
      .join(' ; '),
  });
}

function warningOfStatements(rows: readonly InvoiceHistoryRow[]): string {
  // `?? []` drops the rows without a statement: 12, null, 12 gives [12, 12]. Repeats stay, because
  // invoices are counted and not statements.
  const statements = rows.flatMap((row) => row.invoice_statement_id ?? []);
  const count = statements.length;
  if (!count) return '';
  // Tests `rows` and not `count`: if one of three invoices is on a statement, "Elle" wouldn't tell
  // which one is meant.
  if (rows.length === 1) return warningOfStatement(statements[0]!);
  return i18next.t('invoiceHistory.removeClaimed', {
    defaultValue_one:
      '{{count}} facture figure sur un relevé CNS : si la CNS l’a déjà, elle la paiera quand même, sauf si elle l’a refusée.',
    defaultValue_other:
      '{{count}} factures figurent sur un relevé CNS : si la CNS l’a déjà, elle les paiera quand même, sauf si elle les a refusées.',
    count,
  });
}
