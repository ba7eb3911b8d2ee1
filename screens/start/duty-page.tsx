/*
 * Asks for the drive and looks for it when the button is clicked. A failed search leaves the page
 * as it is, with the reason below the button, and can be repeated.
 */
import { Alert, Button, Group, Stack, Text, Title } from '@mantine/core';
import { useTranslation } from 'react-i18next';
import { useAction } from '../data/operations.ts';
import { errorText } from '../data/refusals.ts';

/** Holds the start-up in duty mode until the drive with the doctor's data is plugged in. */
export function DutyPage() {
  const { t } = useTranslation();
  // The error is read from find.error and shown in the alert, so the handler has nothing left to
  // do.
  const find = useAction('find-duty-drive', { onError: () => {} });
  return (
    <Stack gap="lg">
      <Title order={1}>{t('duty.title', 'Mode garde')}</Title>
      <Text>{t('duty.hint', 'Branchez la clé USB qui contient vos données.')}</Text>
      <Group>
        <Button autoFocus loading={find.isPending} onClick={() => find.mutate({})}>
          {t('duty.find', 'Chercher la clé')}
        </Button>
      </Group>
      {find.error && <Alert color="red">{errorText(find.error)}</Alert>}
    </Stack>
  );
}
