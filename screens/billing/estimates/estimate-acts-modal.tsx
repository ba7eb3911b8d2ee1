import { useTranslation } from 'react-i18next';
import type { CnsCodeLine } from '#shared/billing/act-line.ts';
import { useAction } from '../../data/operations.ts';
import { errorText } from '../../data/refusals.ts';
import { EditActsDialog } from '../entry/acts/edit-acts-dialog.tsx';

interface Props {
  id: number;
  insurance: string | null;
  stored: readonly CnsCodeLine[];
  onClose(): void;
}

export function EstimateActsModal({ id, insurance, stored, onClose }: Props) {
  const { t } = useTranslation();
  const save = useAction('update-estimation-codes', {
    onError: () => {},
    onSuccess: ({ changes }) => changes && onClose(),
  });
  const isDeleted = save.data?.changes === 0;
  return (
    <EditActsDialog
      {...{ insurance, stored, onClose }}
      detail="teeth"
      isSaving={save.isPending}
      failure={
        isDeleted
          ? t('invoiceDevisPage.deleted', 'Ce devis est supprimé.')
          : save.error && errorText(save.error)
      }
      onSave={(codes) => save.mutate({ id, codes })}
    />
  );
}
