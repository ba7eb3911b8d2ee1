/*
 * Connects the shared acts dialog to a stored invoice: it feeds in the stored lines, total and
 * insurance, and sends the edited codes back together with the data that the editing started from.
 */
import { useState } from 'react';
import { useTranslation } from 'react-i18next';
import { readInvoiceData } from '#shared/billing/invoices/invoice-data.ts';
import { type AnswerOf, useAction } from '../../data/operations.ts';
import { errorText } from '../../data/refusals.ts';
import { EditActsDialog } from '../entry/acts/edit-acts-dialog.tsx';
import { useShortcuts } from '../entry/acts/reference-data.ts';

interface Props {
  document: AnswerOf<'get-invoice'>;
  onClose(): void;
}

/** Corrects what was billed. Payments, payer and accident stay as they are. */
export function EditActsModal({ document, onClose }: Props) {
  const { t } = useTranslation();
  // Kept from the first render, so `before` in the save is what the user really started from, even
  // if the invoice is loaded again while the dialog is open.
  const [data] = useState(document.invoice_data);
  const save = useAction('update-invoice-codes', {
    done: t('invoiceHistory.actsSaved', 'Actes enregistrés.'),
    // The dialog shows the failure itself through its `failure` prop.
    onError: () => {},
    onSuccess: onClose,
  });
  return (
    <EditActsDialog
      insurance={document.patient_insurance}
      stored={readInvoiceData(data)?.lines ?? []}
      total={document.invoice_total_amount}
      shortcuts={useShortcuts().all}
      isSaving={save.isPending}
      failure={save.error && errorText(save.error)}
      onSave={(codes) => save.mutate({ invoiceId: document.invoice_id, codes, before: data ?? undefined })}
      onClose={onClose}
    />
  );
}
