import { Button, Stack, Title } from '@mantine/core';
import { useTranslation } from 'react-i18next';
import { useAction } from '../ui/data.ts';
import { Empty } from '../ui/states.tsx';
import { useInstallation } from './context.ts';

export function DoctorSelectionPage() {
  const { t } = useTranslation();
  const { doctors } = useInstallation();
  const open = useAction('open-doctor');
  return (
    <Stack>
      <Title order={1}>{t('start.doctor', 'Médecins')}</Title>
      {doctors.length === 0 && <Empty>{t('start.noDoctor', 'Aucun médecin pour le moment.')}</Empty>}
      {doctors.map(({ codePrestataire, name }) => (
        <Button
          key={codePrestataire}
          variant="default"
          onClick={() => open.mutate({ doctor: codePrestataire })}
        >
          {name}
        </Button>
      ))}
    </Stack>
  );
}
