/*
 * Lets the user change the acts of a stored estimate in the shared dialog, and saves the new codes
 * together with the data that the editing began from.
 */
import { useState } from 'react';
import { useTranslation } from 'react-i18next';
import { readInvoiceData } from '#shared/billing/invoices/invoice-data.ts';
import { useAction } from '../../data/operations.ts';
import { errorText } from '../../data/refusals.ts';
import { EditActsDialog } from '../entry/acts/edit-acts-dialog.tsx';

interface Props {
  id: number;
  insurance: string | null;
  data: string | null;
  onClose(): void;
}

export function EstimateActsModal({ id, insurance, data, onClose }: Props) {
  const { t } = useTranslation();
  // Kept from the first render: `data` may change while the dialog is open, but the lines offered
  // and the `before` sent must stay the same starting point.
  const [before] = useState(data);
  const save = useAction('update-estimation-codes', {
    onError: () => {},
    onSuccess: ({ changes }) => changes && onClose(),
  });
  // An answer with 0 changes isn't an error, so the dialog stays open and shows this as its
  // failure.
  const isDeleted = save.data?.changes === 0;
  return (
    <EditActsDialog
      {...{ insurance, onClose }}
      stored={readInvoiceData(before)?.lines ?? []}
      detail="teeth"
      isSaving={save.isPending}
      failure={
        isDeleted
          ? t('invoiceDevisPage.deleted', 'Ce devis est supprimé.')
          : save.error && errorText(save.error)
      }
      onSave={(codes) => save.mutate({ id, codes, before: before ?? undefined })}
    />
  );
}
