import { Button, Group, Stack, Text } from '@mantine/core';
import { useMutation } from '@tanstack/react-query';
import { useTranslation } from 'react-i18next';
import { Refusal } from '../../data/bridge.ts';
import { errorText } from '../../data/refusals.ts';
import { SendError } from './transmission-check-modal.tsx';

/** True if the CNS may have withdrawn the document: now, or at an earlier attempt whose answer was lost. */
export const mayBeWithdrawn = (error: unknown): boolean =>
  error instanceof Refusal && ['cns_withdrawal_unconfirmed', 'cns_document_refused'].includes(error.code);

/** Asks what the user found at the CNS. */
export function WithdrawalQuestion({ settle }: { settle(isWithdrawn: boolean): Promise<unknown> }) {
  const { t } = useTranslation();
  const { mutate, isPending, error } = useMutation({ mutationFn: settle });
  return (
    <Stack gap="xs">
      <Text>{t('cnsWithdrawal.question', 'Que montre MyGuichet ?')}</Text>
      <Group gap="sm">
        <Button variant="default" disabled={isPending} onClick={() => mutate(true)}>
          {t('cnsWithdrawal.withdrawn', 'La CNS l’a annulé')}
        </Button>
        <Button variant="default" disabled={isPending} onClick={() => mutate(false)}>
          {t('cnsWithdrawal.notWithdrawn', 'Elle ne l’a pas annulé')}
        </Button>
      </Group>
      {error && <SendError text={errorText(error)} />}
    </Stack>
  );
}
