/*
 * Lists the current backup problems as sentences and offers ways to the settings. One query
 * supplies all the flags, and the permission decides whether the buttons and the recovery-phrase
 * warning appear.
 */
import { Button, Group, Text } from '@mantine/core';
import { useTranslation } from 'react-i18next';
import { useNavigate } from 'react-router';
import { useAnswer } from '../data/operations.ts';
import { usePermission } from '../shell/context.ts';
import { Section } from '../ui/pages/section.tsx';
import { Failed } from '../ui/pages/states.tsx';

export function BackupAlert() {
  const { t } = useTranslation();
  const navigate = useNavigate();
  const mayOpenSettings = usePermission('settings.access');
  const { data, error, refetch } = useAnswer('get-backup-alerts', {});
  // Until an answer arrives all flags are undefined, so no warning is shown on a guess.
  const { lacksDrive, isFailing, isDiskSilent, isPhraseUnseen, hasRemoteService } = data ?? {};
  // The error appears only while there is no data, so a failed refresh leaves the earlier warnings
  // in place. The phrase warning is kept from users without the settings right, matching the count
  // of 0 that the test expects for them. The remote-backup button needs both a missing drive and
  // an available remote service.
  return (
    <Section title={t('miscPage.backups', 'Sauvegardes')}>
      {error && !data && <Failed error={error} retry={refetch} />}
      {lacksDrive && (
        <Text>
          {t(
            'backup.alert.noDrive',
            'Aucun disque de sauvegarde n’est branché, et la sauvegarde à distance est désactivée. Une panne de l’ordinateur qui garde les données les ferait perdre.',
          )}
        </Text>
      )}
      {isFailing && <Text>{t('backup.alert.failing', 'La dernière sauvegarde a échoué.')}</Text>}
      {isDiskSilent && (
        <Text>
          {t(
            'backup.alert.silentDisk',
            'Un disque ne répond pas. La dernière sauvegarde est donc incomplète.',
          )}
        </Text>
      )}
      {isPhraseUnseen && mayOpenSettings && (
        <Text>
          {t(
            'backup.alert.phrase',
            'Personne n’a encore noté la phrase de récupération. Sans elle, aucune sauvegarde ne peut être restaurée.',
          )}
        </Text>
      )}
      {mayOpenSettings && (
        <Group gap="sm">
          <Button variant="default" onClick={() => navigate('/settings/backups')}>
            {t('backup.alert.open', 'Voir les sauvegardes')}
          </Button>
          {lacksDrive && hasRemoteService && (
            <Button variant="default" onClick={() => navigate('/settings/backup-v2')}>
              {t('alerts.enableRemoteBackup', 'Activer la sauvegarde à distance')}
            </Button>
          )}
        </Group>
      )}
    </Section>
  );
}
