import { useTranslation } from 'react-i18next';
import { printedDay } from '#shared/dates.ts';
import { type InputOf, useAnswer } from '../../data/operations.ts';
import { usePaymentName } from '../payment-names.ts';
import { SheetDialog } from '../print/sheet-dialog.tsx';

interface Props {
  title: string;
  report: Omit<InputOf<'get-printed-report'>, 'labels'>;
  onClose(): void;
}

/** One of the accountant's lists. */
export function ReportDialog({ report, ...dialog }: Props) {
  const labels = useMethodLabels();
  const printed = useAnswer(
    'get-printed-report',
    { ...report, labels: labels ?? [] },
    { enabled: !!labels, gcTime: 0 },
  );
  return <SheetDialog {...dialog} by={printed} htmlOf={(html) => html} />;
}

/** What came in on a day by each way of paying, such as the cash that must be in the drawer. */
export function PaymentsOfDay({ day, onClose }: { day: string; onClose(): void }) {
  const { t } = useTranslation();
  return (
    <ReportDialog
      title={`${t('taxesPage.paymentListTotal', 'Totaux des paiements')} ${printedDay(day)}`}
      report={{ from: day, to: day, cut: 'day', list: 'paymentTotals' }}
      onClose={onClose}
    />
  );
}

/** The payment methods by the names that the user knows them under, once they are loaded. */
export function useMethodLabels(): [string, string][] | undefined {
  const nameOf = usePaymentName();
  const { data, isPending } = useAnswer('get-payment-methods-interface-settings', {});
  if (isPending) return undefined;
  return ['bank', ...(data ?? []).flatMap(({ name }) => name ?? [])].map((name) => [name, nameOf(name)]);
}
