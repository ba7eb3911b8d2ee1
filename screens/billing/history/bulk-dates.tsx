/*
 * Sets or clears one date on several invoices at once, in one of two modes chosen by the status
 * filter. When the filter is exactly `invoice_sent`, the menu handles the sending date; otherwise,
 * if it includes `pid_not_checked`, it handles the CNS payment date. Choosing a day opens a dialog
 * whose form runs the action that `asked` names, while the second menu item runs its action at
 * once. All three actions share one outcome handler, which first reports the change and then tells
 * the parent that it is done.
 */
import { Button, Menu } from '@mantine/core';
import { IconChevronDown } from '@tabler/icons-react';
import { useState } from 'react';
import { useTranslation } from 'react-i18next';
import type { InvoiceListStatus } from '#shared/billing/invoices/invoice-status.ts';
import { localDay } from '#shared/dates.ts';
import { useAction } from '../../data/operations.ts';
import { DateField } from '../../ui/forms/date-field.tsx';
import { Form } from '../../ui/forms/form.tsx';
import { Dialog } from '../../ui/pages/dialog.tsx';
import { notifyChanged } from './invoice-actions.ts';

interface Props {
  ids: number[];
  /** The list's status filter, which decides what is offered. */
  statuses: readonly InvoiceListStatus[];
  onDone(): void;
}

/** Sets the day on which the marked invoices were sent, or paid by the CNS. */
export function BulkDates({ ids, statuses, onDone }: Props) {
  const { t } = useTranslation();
  const [asked, setAsked] = useState<'sent' | 'cns' | null>(null);
  // `localDay` is handed over as a function, so React calls it only for the first render. The
  // state lives outside the dialog, so a day picked and then cancelled is still there when the
  // dialog is opened again. If the field is emptied, `day` is null and submitting sends nothing.
  const [day, setDay] = useState<string | null>(localDay);
  const outcome = {
    onSuccess(answer: { changes: number }) {
      notifyChanged(answer);
      onDone();
    },
  };
  const sent = useAction('change-invoices-mail-at', outcome);
  const cns = useAction('bulk-mark-invoices-as-paid-by-cns-by-ids', outcome);
  const asPatient = useAction('bulk-mark-invoices-as-paid-by-cns-at-as-paid-by-patient-at', outcome);
  // Among several statuses, a new sending date would also hit invoices that were reminded since.
  const areSent = statuses.join() === 'invoice_sent';
  // The filter `invoice_sent,pid_not_checked` fails the exact comparison above but passes this
  // test, so it gets the CNS mode.
  const awaitCns = statuses.includes('pid_not_checked');
  // This exit must stay below the hooks, because React needs the same hooks in the same order on
  // each render, also when nothing is marked.
  if (!ids.length || !(areSent || awaitCns)) return null;
  const title = areSent
    ? t('invoiceHistory.sentDate', 'Date d’envoi')
    : t('invoiceHistory.paidByCns', 'Payé par la CNS');
  return (
    <>
      <Menu position="bottom-start">
        <Menu.Target>
          <Button variant="default" rightSection={<IconChevronDown size={14} />}>
            {title}
          </Button>
        </Menu.Target>
        <Menu.Dropdown>
          <Menu.Item onClick={() => setAsked(areSent ? 'sent' : 'cns')}>
            {t('invoiceHistory.chooseDay', 'Choisir la date…')}
          </Menu.Item>
          {areSent ? (
            <Menu.Item onClick={() => sent.mutate({ ids, time: null })}>
              {t('invoiceHistory.clearSentDate', 'Marquer comme non envoyées')}
            </Menu.Item>
          ) : (
            <Menu.Item onClick={() => asPatient.mutate({ ids })}>
              {t('invoiceHistory.asPatientPaid', 'À la date du paiement du patient')}
            </Menu.Item>
          )}
        </Menu.Dropdown>
      </Menu>
      {asked && (
        <Dialog title={title} onClose={() => setAsked(null)}>
          <Form
            submit={t('ui.save', 'Enregistrer')}
            onCancel={() => setAsked(null)}
            onSubmit={() => day && { sent, cns }[asked].mutateAsync({ ids, time: day })}
          >
            <DateField
              required
              data-autofocus
              means="last"
              label={t('columnsConfig.invoiceDate', 'Date')}
              value={day}
              onChange={setDay}
            />
          </Form>
        </Dialog>
      )}
    </>
  );
}
