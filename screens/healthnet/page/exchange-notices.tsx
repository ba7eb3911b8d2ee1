/*
 * Shows warnings above the lists when the exchange needs the user. A connection error gives one
 * yellow notice with a link to the settings. Each undecided file gets its own red notice, whose
 * button opens that file's dialog through the shared modal store.
 */
import { Alert, Anchor } from '@mantine/core';
import { useTranslation } from 'react-i18next';
import { Link } from 'react-router';
import { useAnswer } from '../../data/operations.ts';
import { exchangeProblemText } from '../connection/exchange-problems.ts';
import { openHealthNetModal } from '../modals.ts';

/** What keeps the exchange with the CNS from going on by itself. */
export function ExchangeNotices() {
  const { t } = useTranslation();
  const alerts = useAnswer('get-healthnet-alerts', {}).data;
  // Draws nothing while the alerts load. Once they are there, no error and an empty undecided list
  // give an empty fragment too.
  if (!alerts) return null;
  return (
    <>
      {alerts.connectionError && (
        <Alert color="yellow" mb="sm" flex="none">
          {exchangeProblemText(alerts.connectionError)}{' '}
          <Anchor component={Link} to="/settings/healthnet">
            {t('healthNet.connection.title', 'Connexion HealthNet')}
          </Anchor>
        </Alert>
      )}
      {alerts.undecided.map((fileId) => (
        <Alert key={fileId} color="red" mb="sm" flex="none">
          {t('healthNet.files.undecided', 'Un décompte n’est pas parti : il attend votre décision.')}{' '}
          <Anchor component="button" type="button" onClick={() => openHealthNetModal('file', { fileId })}>
            {t('healthNet.files.open', 'Ouvrir le décompte')}
          </Anchor>
        </Alert>
      ))}
    </>
  );
}
