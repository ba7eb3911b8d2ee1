import { Text } from '@mantine/core';
import { useTranslation } from 'react-i18next';
import { useAnswer } from '../data/operations.ts';
import { useInstallation } from '../shell/context.ts';

/** On a client workstation: the address of a doctor's server, or why it can't be reached. */
export function ServerStatus({ doctor }: { doctor: string }) {
  const { t } = useTranslation();
  const { version, isServiceClient } = useInstallation();
  const { data: server } = useAnswer(
    'check-doctor-server',
    {},
    { doctor, staleTime: 0, refetchInterval: 5000 },
  );
  if (!server) return null;
  // The service of this computer gives its windows its password itself: whoever else has its port isn't it.
  const isOnline = server.isOnline && !(isServiceClient && server.requiresToken);
  const problem = !isOnline
    ? t('multiDb.offline', 'Le serveur ne répond pas')
    : server.isOtherComputer
      ? t('multiDb.otherComputer', 'Un autre ordinateur répond à sa place')
      : server.requiresToken
        ? t('multiDb.requiresToken', 'Le mot de passe du serveur est à saisir')
        : server.version &&
          server.version !== version &&
          t('multiDb.otherVersion', 'Version {{here}} ici, {{there}} sur le serveur : mettez à jour', {
            here: version,
            there: server.version,
          });
  if (!problem && isServiceClient) return null;
  return (
    <>
      {' · '}
      {problem ? (
        <Text span inherit c="var(--mantine-color-error)">
          {problem}
        </Text>
      ) : (
        server.address
      )}
    </>
  );
}
