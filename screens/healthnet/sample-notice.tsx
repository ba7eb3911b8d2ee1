import { Alert } from '@mantine/core';
import { useTranslation } from 'react-i18next';
import { useAnswer } from '../data/operations.ts';

/** Says that the rules of the profession are only examples, by which nobody may bill. */
export function SampleNotice() {
  const { t } = useTranslation();
  const { data } = useAnswer('get-healthnet-config', {});
  if (!data?.config.sample) return null;
  return (
    <Alert color="yellow">
      {t(
        'healthNet.sample',
        'Les pathologies, les taux et les délais de cette page sont des exemples. Chargez ceux de la CNS avant de lui envoyer quoi que ce soit.',
      )}
    </Alert>
  );
}
