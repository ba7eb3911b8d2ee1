/*
 * Shows an invoice's main facts as pairs of title and value, and turns some of them into fields.
 * `InvoiceFacts` decides from the row's state which facts can still change, and each field saves
 * its own through a separate action. The fields keep no state: their values come from the row, so
 * a change shows once the row has been loaded again. The conditions differ by fact, so an invoice
 * can have its payer locked while its sending date is still open.
 */
import { Select, Title } from '@mantine/core';
import type { ReactNode } from 'react';
import { useTranslation } from 'react-i18next';
import type { InvoiceAccident } from '#shared/billing/invoices/invoice-data.ts';
import type { InvoiceHistoryRow } from '#shared/billing/invoices/invoice-history.ts';
import { AAA_PAYER_ID } from '#shared/billing/payments.ts';
import { localDay, parseMoment, printedDay } from '#shared/dates.ts';
import { joined } from '#shared/documents/people.ts';
import { useAction, useAnswer } from '../../data/operations.ts';
import { usePermission } from '../../shell/context.ts';
import { DateField } from '../../ui/forms/date-field.tsx';
import { confirmChangeAtCns } from './at-cns.ts';
import classes from './history.module.css';
import { usePayerWords } from './payer-words.ts';

/** The invoice's date, payer and sending date: editable where that is allowed, plain text otherwise. */
export function InvoiceFacts({ row, accident }: { row: InvoiceHistoryRow; accident?: InvoiceAccident }) {
  const { t } = useTranslation();
  // The precondition of all three fields. Each adds its own: the date needs an invoice without an
  // eConnector response, the payer an unpaid one, and the sending date one without a first
  // reminder.
  const isOpen = row.invoice_is_pid === 0 && row.invoice_status !== 'deleted';
  // One payment is enough to lock the payer, whether it came from the patient or from the CNS.
  const isPaid = row.invoice_paid_by_patient_at !== null || row.invoice_paid_by_cns_at !== null;
  const { payerName } = usePayerWords();
  // Reminders without a date are skipped below, so an invoice that was never reminded shows none
  // of these titles.
  const reminders = [
    [t('invoiceHistory.rappel1At', '1er rappel le'), row.invoice_rappel1_at],
    [t('invoiceHistory.rappel2At', '2e rappel le'), row.invoice_rappel2_at],
    [t('invoiceHistory.tribunalAt', 'Mise en demeure le'), row.invoice_tribunal_at],
  ] as const;
  return (
    <section>
      <Title order={3} mb="xs">
        {t('invoiceHistory.invoice', 'Facture')}
      </Title>
      <div className={classes.facts}>
        <Fact title={t('columnsConfig.invoiceDate', 'Date')}>
          {isOpen && !row.invoice_has_econnector_response ? (
            <InvoiceDay row={row} />
          ) : (
            printedDay(row.invoice_created_at)
          )}
        </Fact>
        <Fact title={t('columnsConfig.payer', 'Payeur')}>
          {isOpen && !isPaid ? <Payer row={row} /> : payerName(row.invoice_type)}
        </Fact>
        {accident && (
          <Fact title={t('invoiceHistory.accident', 'Accident')}>
            {joined(', ', printedDay(accident.incidentDate), accident.incidentNumber)}
          </Fact>
        )}
        <Fact title={t('invoiceHistory.sentAt', 'Envoyée le')}>
          {isOpen && !row.invoice_rappel1_at ? <SentDay row={row} /> : printedDay(row.invoice_mail_at) || '–'}
        </Fact>
        {reminders.map(
          ([title, at]) =>
            at && (
              <Fact key={title} title={title}>
                {printedDay(at)}
              </Fact>
            ),
        )}
      </div>
    </section>
  );
}

/**
 * Returns two siblings without an element around them, so that title and value are both direct
 * children of the container that lays out the facts.
 */
function Fact({ title, children }: { title: string; children: ReactNode }) {
  return (
    <>
      <span>{title}</span>
      <span>{children}</span>
    </>
  );
}

/** Returns the local day of a stored moment. */
const dayOf = (moment: string | null): string | null => {
  // A missing moment stays null, which the date fields take as empty.
  const date = parseMoment(moment);
  return date && localDay(date);
};

function InvoiceDay({ row }: { row: InvoiceHistoryRow }) {
  const { t } = useTranslation();
  const mayChange = usePermission('invoice.edit_created_at');
  const save = useAction('change-invoice-created-at', {
    done: t('invoiceHistory.dateChanged', 'Date de la facture modifiée.'),
  });
  // The row allows the change, but the user may not: they see the same text as for a locked
  // invoice.
  if (!mayChange) return printedDay(row.invoice_created_at);
  // A cleared field saves nothing, because an invoice can't be without a date. `SentDay` does pass
  // on an empty day.
  return (
    <DateField
      means="last"
      aria-label={t('columnsConfig.invoiceDate', 'Date')}
      value={dayOf(row.invoice_created_at)}
      onChange={(day) => day && save.mutate({ id: row.invoice_id!, newTime: day })}
    />
  );
}

/** The accident insurance can't be chosen afterwards, because the invoice has no accident data. */
function Payer({ row }: { row: InvoiceHistoryRow }) {
  const { t } = useTranslation();
  const { payerName } = usePayerWords();
  // Until the answer arrives, only the standard payer is on offer.
  const payers = useAnswer('get-other-payers', {}).data ?? [];
  const save = useAction('change-invoice-payer', {
    done: t('invoiceHistory.payerChanged', 'Payeur de la facture modifié.'),
  });
  // Asks before saving. If the user declines, the select still shows the old payer, because its
  // value comes from the row.
  const change = async (newPayerId: number) => {
    if (await confirmChangeAtCns(row)) save.mutate({ id: row.invoice_id!, newPayerId });
  };
  // 0 stands for no other payer and matches the option '0', the standard one. An id of 7 selects
  // the option '7'.
  const chosen = row.invoice_other_payer_id ?? 0;
  // The accident insurance stays in the list if it is already the payer; otherwise the select
  // would have no label for its value.
  const offered = payers.filter(({ id }) => id !== AAA_PAYER_ID || id === chosen);
  return (
    <Select
      aria-label={t('columnsConfig.payer', 'Payeur')}
      allowDeselect={false}
      data={[
        { value: '0', label: payerName('Classique') },
        ...offered.map(({ id, short_name }) => ({ value: String(id), label: short_name })),
      ]}
      value={String(chosen)}
      onChange={(id) => change(Number(id))}
    />
  );
}

/** Clearing the day marks the invoice as not sent. */
function SentDay({ row }: { row: InvoiceHistoryRow }) {
  const { t } = useTranslation();
  const save = useAction('change-invoices-mail-at', {
    done: t('invoiceHistory.sentChanged', 'Date d’envoi enregistrée.'),
  });
  // The empty day goes to the action as it is, unlike in `InvoiceDay`. The action takes a list of
  // ids, here with this one invoice.
  return (
    <DateField
      means="last"
      aria-label={t('invoiceHistory.sentAt', 'Envoyée le')}
      value={dayOf(row.invoice_mail_at)}
      onChange={(time) => save.mutate({ ids: [row.invoice_id!], time })}
    />
  );
}
