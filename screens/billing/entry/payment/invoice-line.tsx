import { Text } from '@mantine/core';
import { useTranslation } from 'react-i18next';
import { printedDay } from '#shared/dates.ts';
import { useAnswer } from '../../../data/operations.ts';
import { shownAmount } from '../../history/amounts.ts';
import { useInvoiceNumber } from '../../history/history-rows.ts';

/** Names a stored invoice by its number, day and amount. Its place is there while it loads. */
export function InvoiceLine({ invoiceId }: { invoiceId: number }) {
  const { t } = useTranslation();
  const { numberOf } = useInvoiceNumber();
  const row = useAnswer('get-invoice-rows', { keys: [invoiceId] }).data?.[0];
  return (
    <Text mih="1lh">
      {row &&
        t('invoiceClassicStep2.written', 'N° {{number}} du {{day}}, {{amount}} €', {
          number: numberOf(row),
          day: printedDay(row.invoice_created_at),
          amount: shownAmount(row.invoice_total_amount),
        })}
    </Text>
  );
}
