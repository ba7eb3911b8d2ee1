import { Button, Stack, Title } from '@mantine/core';
import { useTranslation } from 'react-i18next';
import { useAction } from '../ui/data.ts';

export function IsClientPage() {
  const { t } = useTranslation();
  const choose = useAction('choose-role');
  return (
    <Stack>
      <Title order={1}>{t('start.role', 'Où se trouvent les données du cabinet ?')}</Title>
      <Button variant="default" onClick={() => choose.mutate({ isClient: false })}>
        {t('start.here', 'Sur cet ordinateur')}
      </Button>
      <Button variant="default" onClick={() => choose.mutate({ isClient: true })}>
        {t('start.elsewhere', 'Sur un autre ordinateur du cabinet')}
      </Button>
    </Stack>
  );
}
