/*
 * Settings page for the copies made on USB drives and in a local folder, with the recovery phrase
 * below. The backup overview supplies the folder path, and the switches appear together with it.
 * Each switch is given only the name of its setting, and no value or handler from this page.
 */
import { Text } from '@mantine/core';
import { useTranslation } from 'react-i18next';
import { useAnswer } from '../data/operations.ts';
import { SettingsPage } from '../ui/pages/layouts.tsx';
import { Section } from '../ui/pages/section.tsx';
import { Answered } from '../ui/pages/states.tsx';
import { BackupSwitch } from './backup-switch.tsx';
import { RecoveryPhraseSection } from './recovery-phrase.tsx';

export function LocalBackupsSettingsPage() {
  const { t } = useTranslation();
  // Only the folder is used from this answer.
  const overview = useAnswer('get-backup-overview', {});
  // The recovery phrase section stands outside Answered, so it shows even while the overview is
  // loading or has failed. The names given to the switches are setting keys and not labels, so
  // rewording a label must leave them alone. A folder path can be long and without spaces, hence
  // the wrapping at any character.
  return (
    <SettingsPage>
      <Section title={t('miscPage.localBackups', 'Sauvegardes locales')}>
        <Answered by={overview}>
          {({ folder }) => (
            <>
              <BackupSwitch
                name="isFlashDriveBackupsEnabled"
                label={t('systemPage.flashDriveBackups', 'Sauvegarder sur les clés et disques USB')}
                description={t(
                  'systemPage.flashDriveBackupsDesc',
                  'Chaque disque branché sur l’ordinateur qui garde les données reçoit la base et les documents, chiffrés.',
                )}
              />
              <BackupSwitch
                name="isLocalBackupsEnabled"
                label={t('systemPage.localDbBackups', 'Sauvegarder la base de données dans le dossier')}
                description={t(
                  'systemPage.localDbBackupsDesc',
                  'Permet de revenir en arrière, mais ne protège pas d’une panne de disque.',
                )}
              />
              <BackupSwitch
                name="isLocalFilesBackupsEnabled"
                label={t('systemPage.localFilesBackups', 'Sauvegarder les documents dans le dossier')}
                description={t(
                  'systemPage.localFilesBackupsDesc',
                  'Les documents occupent alors deux fois leur place.',
                )}
              />
              <Text c="dimmed" size="sm" style={{ overflowWrap: 'anywhere' }}>
                {t('backup.folderPath', 'Dossier : {{folder}}', { folder })}
              </Text>
            </>
          )}
        </Answered>
      </Section>
      <RecoveryPhraseSection />
    </SettingsPage>
  );
}
