import { Text } from '@mantine/core';
import { useTranslation } from 'react-i18next';

/** Says how many of the selected rows are left out, because they aren't invoices. */
export function IgnoredRows({ count }: { count: number }) {
  const { t } = useTranslation();
  return count > 0 ? (
    <Text size="xs" c="dimmed">
      {t('invoiceEmails.send.ignored', 'Lignes ignorées, qui ne sont pas des factures : {{n}}', { n: count })}
    </Text>
  ) : null;
}
