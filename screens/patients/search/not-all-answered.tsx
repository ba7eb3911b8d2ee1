import { Alert } from '@mantine/core';
import { useTranslation } from 'react-i18next';
import { useDoctorName } from '../../shell/context.ts';

/** Names the doctors of the practice whose data are missing from what is shown. */
export function NotAllAnswered({ failed }: { failed: readonly { doctor: string }[] }) {
  const { t } = useTranslation();
  const nameOf = useDoctorName();
  if (failed.length === 0) return null;
  return (
    <Alert color="red" role="alert" mb="sm">
      {t('patients.notAllSearched', 'Pas de réponse pour les patients de {{doctors}}', {
        doctors: failed.map(({ doctor }) => nameOf(doctor)).join(', '),
      })}
    </Alert>
  );
}
