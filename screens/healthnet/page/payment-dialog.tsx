/*
 * Collects one payment for the chosen rows and sends it as a single action. The rows supply the
 * form's total, its list of numbers and its payable-from value, and on submit they are split by
 * kind into the two id lists that the action takes.
 */
import { useTranslation } from 'react-i18next';
import { useAction } from '../../data/operations.ts';
import { Dialog } from '../../ui/pages/dialog.tsx';
import { PaymentForm } from '../memo/payment-form.tsx';
import type { DueRow } from './invoice-rows.ts';

interface Props {
  /** One patient's. */
  rows: readonly DueRow[];
  onPaid(): void;
  onClose(): void;
}

/** Records one payment for all that a patient has chosen to pay: either all of it is paid, or nothing. */
export function PaymentDialog({ rows, onPaid, onClose }: Props) {
  const { t } = useTranslation();
  const pay = useAction('pay-healthnet-documents', {
    done: t('invoiceHistory.paymentAdded', 'Paiement enregistré.'),
    onSuccess() {
      onPaid();
      onClose();
    },
  });
  // Rows of memo 4, invoice 9 and memo 7 give [4, 7] for 'memo' and [9] for 'invoice'; the empty
  // array makes flatMap drop a row.
  const idsOf = (wanted: DueRow['kind']) => rows.flatMap(({ kind, id }) => (kind === wanted ? id : []));
  // The form gets the last payableFrom in sort order, so that no row is paid before its own.
  // Without rows there is none, so callers must pass at least one.
  return (
    <Dialog
      size="form"
      title={t('healthNet.memo.payTitle', 'Paiement de {{who}}', { who: rows[0]?.patient })}
      isBusy={pay.isPending}
      onClose={onClose}
    >
      <PaymentForm
        due={rows.reduce((sum, { due }) => sum + due, 0)}
        about={rows
          .map(({ name }) => t('invoiceStep1.customNumber', 'N° {{number}}', { number: name }))
          .join(' · ')}
        payableFrom={
          rows
            .map(({ payableFrom }) => payableFrom)
            .sort()
            .at(-1)!
        }
        isBusy={pay.isPending}
        onPay={({ label, choice, paidAt }) =>
          pay.mutate({
            memoIds: idsOf('memo'),
            invoiceIds: idsOf('invoice'),
            paymentMethod: label,
            invoiceMethod: choice.method,
            bankAccountId: choice.bankAccountId,
            paidAt,
          })
        }
      />
    </Dialog>
  );
}
