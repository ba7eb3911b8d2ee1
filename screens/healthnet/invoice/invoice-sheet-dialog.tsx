/*
 * Shows one invoice's printed sheet beside a panel for printing, mailing, reminding and deleting.
 * The sheet and the invoice's row are two separate answers, so either can be there before the
 * other: the preview needs the sheet, while the title's number and the actions need the row.
 * Printing fetches both afresh instead of using what is on screen. The print panel can lock the
 * dialog, which then can't be closed.
 */
import { Button, Stack, Text } from '@mantine/core';
import { use, useState } from 'react';
import { useTranslation } from 'react-i18next';
import { type InvoiceHistoryRow, isToBeSent } from '#shared/billing/invoices/invoice-history.ts';
import { joined, patientNameOf } from '#shared/documents/people.ts';
import { warningOfClaimed } from '../../billing/history/at-cns.ts';
import { useInvoiceNumber } from '../../billing/history/history-rows.ts';
import { InvoicePayments } from '../../billing/history/invoice-payments.tsx';
import { warningOfPaid } from '../../billing/history/recorded-payments.ts';
import { StatusMark } from '../../billing/history/status-mark.tsx';
import { InvoicePreview } from '../../billing/print/invoice-preview.tsx';
import { InvoicePrintPanel } from '../../billing/print/invoice-print-panel.tsx';
import { fetchAnswer, useAction, useAnswer, WindowDoctor } from '../../data/operations.ts';
import { usePermission } from '../../shell/context.ts';
import { confirm } from '../../ui/pages/confirm.tsx';
import { Dialog } from '../../ui/pages/dialog.tsx';
import { Failed } from '../../ui/pages/states.tsx';
import { SheetsWithPanel } from '../../ui/print/sheet-preview.tsx';
import { openHealthNetModal } from '../modals.ts';
import { dueLevels, reminderTitles } from '../reminder-levels.ts';
import { InvoiceEmailButton } from './invoice-email-button.tsx';

interface Props {
  invoiceId: number;
  onClose(): void;
}

/** A classic invoice as it is printed, with its payment and what can be done about it. */
export function InvoiceSheetDialog({ invoiceId, onClose }: Props) {
  const { t } = useTranslation();
  const doctor = use(WindowDoctor);
  const { numberOf } = useInvoiceNumber();
  const keys = [invoiceId];
  // Undefined until the answer comes, or if it holds no row. The title then has an empty number
  // and the panel shows no actions.
  const [row] = useAnswer('get-invoice-rows', { keys }).data ?? [];
  const sheet = useAnswer('get-printed-invoice', { id: invoiceId });
  // Set by the print panel; while it is true the dialog gets no onClose.
  const [isLocked, setLocked] = useState(false);
  // `sends` asks for the row again at that moment, as the one on screen may be out of date. It
  // gives the invoice's id if that is still to be sent, and an empty list if not, so an invoice
  // already sent isn't reported again.
  return (
    <Dialog
      size="sheet"
      title={t('invoiceHistory.invoiceNumber', 'Facture {{number}}', { number: row ? numberOf(row) : '' })}
      onClose={isLocked ? undefined : onClose}
    >
      <SheetsWithPanel>
        {sheet.error ? (
          <Failed error={sheet.error} retry={sheet.refetch} retrying={sheet.isFetching} />
        ) : (
          <InvoicePreview html={sheet.data?.html} />
        )}
        <InvoicePrintPanel
          paper={() => fetchAnswer('get-printed-invoice', { id: invoiceId }, doctor)}
          sends={async () =>
            (await fetchAnswer('get-invoice-rows', { keys }, doctor)).some(isToBeSent) ? keys : []
          }
          setLocked={setLocked}
          onDone={() => {}}
        >
          {row && <Actions row={row} number={numberOf(row)} onClose={onClose} />}
        </InvoicePrintPanel>
      </SheetsWithPanel>
    </Dialog>
  );
}

/**
 * The part of the panel that depends on the row. A deleted invoice keeps its name, status and
 * payments but loses the e-mail, reminder and delete buttons.
 */
function Actions({ row, number, onClose }: { row: InvoiceHistoryRow; number: string; onClose(): void }) {
  const { t } = useTranslation();
  const mayDelete = usePermission('invoice.delete');
  const ids = [row.invoice_id!];
  // Picks the reminder that the status calls for. A status with no entry in the table gives no
  // level, and the reminder button is left out.
  const level = dueLevels[row.invoice_status];
  // Run after the e-mail has gone, and then just for an invoice still to be sent. Mailing a copy
  // of another invoice leaves its status alone.
  const markSent = useAction('mark-invoices-as-mail-sent');
  // Closes the dialog only once the deletion has succeeded; after a failure the invoice stays
  // open.
  const remove = useAction('mark-invoices-as-deleted', { onSuccess: onClose });
  // Nothing is deleted before the user confirms. The question carries a warning for an invoice
  // that has payments or is claimed, built from this same row.
  const askToRemove = async () => {
    const title = t('healthNet.invoices.deleteTitle', 'Supprimer la facture {{number}} ?', { number });
    // With neither warning the joined text is empty, and `undefined` leaves the question without a
    // message.
    const message = joined(' ', warningOfPaid([row]), warningOfClaimed([row])) || undefined;
    if (await confirm({ title, message, yes: t('commonButtons.delete', 'Supprimer') }))
      remove.mutate({ ids });
  };
  return (
    <Stack gap="md">
      {isToBeSent(row) && (
        <Text size="sm" c="dimmed">
          {t('invoiceClassicStep3.willBeSent', 'La facture sera marquée comme envoyée.')}
        </Text>
      )}
      <div>
        <Text fw={600}>{patientNameOf(row)}</Text>
        <StatusMark status={row.invoice_status} row={row} />
      </div>
      <InvoicePayments row={row} />
      {row.invoice_status !== 'deleted' && (
        <>
          <InvoiceEmailButton
            row={row}
            letter="invoice"
            onSent={() => isToBeSent(row) && markSent.mutate({ ids })}
          />
          {level && (
            <Button
              variant="default"
              onClick={() => openHealthNetModal('rappel', { invoiceId: row.invoice_id!, level })}
            >
              {t(reminderTitles[level].key, reminderTitles[level].french)}
            </Button>
          )}
          {mayDelete && (
            <Button variant="default" c="var(--mantine-color-error)" onClick={askToRemove}>
              {t('commonButtons.delete', 'Supprimer')}
            </Button>
          )}
        </>
      )}
    </Stack>
  );
}
