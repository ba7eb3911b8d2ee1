/*
 * Shows a row of buttons, one for each entry of `banks`, and nothing at all unless the open doctor
 * is a demo one. A click requests the statement text for that bank, wraps it in a `File` named
 * after the bank and hands it to the caller through `onChoose`.
 */
import { Button, Group, Text } from '@mantine/core';
import { useTranslation } from 'react-i18next';
import { type Bank, banks } from '#shared/billing/bank/banks.ts';
import { notifyError } from '../../data/notifications.ts';
import { useRequest } from '../../data/operations.ts';
import { useInstallation } from '../../shell/context.ts';
import { openDoctorOf } from '../../shell/page.ts';

/** In the demo, offers a statement of each bank that pays some of its invoices. */
export function SampleStatements({ onChoose }: { onChoose(file: File): void }) {
  const { t } = useTranslation();
  const request = useRequest();
  if (!openDoctorOf(useInstallation())?.isDemo) return null;
  // `notifyError` is the second argument of `then`, so it hears of a failed request but not of an
  // error thrown by `onChoose`.
  const choose = (bank: Bank) =>
    request('get-sample-bank-statement', { bank }).then(
      (text) => onChoose(new File([text], `${bank}.csv`)),
      notifyError,
    );
  return (
    <Group gap="xs">
      <Text c="dimmed">{t('bankReconciliation.samples', 'Essayer avec un extrait inventé :')}</Text>
      {banks.map((bank) => (
        <Button key={bank} variant="default" onClick={() => choose(bank)}>
          {bank}
        </Button>
      ))}
    </Group>
  );
}
