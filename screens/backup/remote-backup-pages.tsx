/*
 * Holds two settings pages for remote backups: one under the recovery phrase, with its list of
 * backups to restore, and an older one under a generated password. Both put their switches inside
 * RemoteSection, which lets them through only when the service is set up and its agreement
 * accepted. The password page reads its password through a query that creates one when none is
 * stored, and handles a sealed password apart from other errors.
 */
import { Button, Group, Text } from '@mantine/core';
import { useQuery } from '@tanstack/react-query';
import { type ReactNode, useState } from 'react';
import { useTranslation } from 'react-i18next';
import { generateBackupPassword } from '#shared/backup.ts';
import { useAction, useAnswer, useRequest } from '../data/operations.ts';
import { isSealedElsewhere } from '../data/refusals.ts';
import { useInstallation, usePermission } from '../shell/context.ts';
import { SettingsPage } from '../ui/pages/layouts.tsx';
import { Section } from '../ui/pages/section.tsx';
import { Answered, Empty } from '../ui/pages/states.tsx';
import { BackupSwitch } from './backup-switch.tsx';
import { BackupTable, pageInput, RestoreStaged } from './backup-table.tsx';
import { RemoteBackupDpaPanel } from './dpa-panel.tsx';
import { FilesRestorePanel } from './files-restore-panel.tsx';
import { RecoveryPhraseSection, whoSeesSecrets } from './recovery-phrase.tsx';
import { SealedSecretForm } from './sealed-secret-form.tsx';

/** The remote backup under the recovery phrase. */
export function RemoteBackupPage() {
  const { t } = useTranslation();
  const { doctor } = useInstallation();
  const [page, setPage] = useState(1);
  // The previous page's rows stay as a placeholder while the next page loads, so the table doesn't
  // vanish at each page change.
  const backups = useAnswer('list-own-backups', pageInput(page), { placeholderData: (previous) => previous });
  // Once this has an answer, the staged restore takes the place of the list, so no second backup
  // can be chosen from it.
  const restore = useAction('restore-own-backup');
  // The table learns which backup is being restored from the action's variables, passed only while
  // it is pending.
  return (
    <SettingsPage>
      <FilesRestorePanel doctorCode={doctor} />
      <RemoteSection>
        <BackupSwitch
          name="isSendBackupsV2"
          label={t('backupV2.database', 'Sauvegarder la base de données à distance')}
        />
        <BackupSwitch
          name="isSendFilesBackupsV2"
          label={t('backupV2.documents', 'Sauvegarder les documents à distance')}
        />
      </RemoteSection>
      <RecoveryPhraseSection />
      <Section wide title={t('backupV2.list', 'Sauvegardes disponibles')}>
        {restore.data ? (
          <RestoreStaged {...restore.data} />
        ) : (
          <Answered by={backups}>
            {(list) => (
              <BackupTable
                list={list}
                page={page}
                onPage={setPage}
                restoring={restore.isPending ? restore.variables : undefined}
                onRestore={restore.mutate}
              />
            )}
          </Answered>
        )}
      </Section>
    </SettingsPage>
  );
}

/** The older kind of remote backup, under a generated password. */
export function BackupSettingsPage() {
  const { t } = useTranslation();
  const { doctor } = useInstallation();
  const request = useRequest();
  const [isShown, setIsShown] = useState(false);
  const maySee = usePermission('patients.profile');
  // The doctor is part of the key, so one doctor's password is never shown for another. With
  // gcTime 0 it leaves the cache once the page is closed.
  const password = useQuery({
    enabled: maySee,
    queryKey: ['backup-password', null, doctor],
    gcTime: 0,
    // This query may write: if nothing is stored, it makes a password and stores it. The value is
    // returned only after the storing succeeded, so a failure shows as an error and never as a
    // password that wasn't kept.
    async queryFn() {
      const stored = await request('get-backup-password', {});
      if (stored) return stored;
      const value = generateBackupPassword();
      await request('set-backup-password', { value });
      return value;
    },
  });
  const replace = useAction('set-backup-password', {
    gcTime: 0,
    // The chosen password is revealed at once, so the user can note it. The refetch replaces the
    // sealed error with the stored value, and with it the form by the normal view.
    onSuccess() {
      setIsShown(true);
      return password.refetch();
    },
  });
  // Must come before the views that wait for the password: without the right the query is disabled
  // and would stay pending for good.
  if (!maySee)
    return (
      <SettingsPage>
        <RemoteSection>
          <Text>{t(whoSeesSecrets.key, whoSeesSecrets.french)}</Text>
        </RemoteSection>
      </SettingsPage>
    );
  // When the form calls onChoose without a value, the default parameter generates a new password;
  // otherwise the given one is stored.
  if (isSealedElsewhere(password.error))
    return (
      <SettingsPage>
        <RemoteSection>
          <SealedSecretForm
            label={t('backup.passwordLabel', 'Mot de passe de sauvegarde')}
            error={password.error}
            keepLabel={t('backup.keepPassword', 'Reprendre ce mot de passe')}
            newLabel={t('backup.newPassword', 'Créer un nouveau mot de passe')}
            onChoose={(value = generateBackupPassword()) => replace.mutate({ value })}
          />
        </RemoteSection>
      </SettingsPage>
    );
  // The switch waits for the password along with the rest, so sending can't be turned on from here
  // before there is one to note.
  return (
    <SettingsPage>
      <RemoteSection>
        <Answered by={password}>
          {(value) => (
            <>
              <BackupSwitch
                name="isSendBackups"
                label={t('backup.label', 'Envoyer une sauvegarde chiffrée par ce mot de passe')}
                description={t(
                  'backup.passwordWarning',
                  'Notez le mot de passe : sans lui, cette sauvegarde ne peut pas être restaurée.',
                )}
              />
              <Group>
                {isShown ? (
                  <Text>
                    {t('backup.password', 'Mot de passe :')}{' '}
                    <Text span c="red" fw={700} ff="monospace">
                      {value}
                    </Text>
                  </Text>
                ) : (
                  <Button variant="default" onClick={() => setIsShown(true)}>
                    {t('backup.showPassword', 'Afficher le mot de passe')}
                  </Button>
                )}
              </Group>
            </>
          )}
        </Answered>
      </RemoteSection>
    </SettingsPage>
  );
}

/** Shows its switches once the service is set up and its agreement is accepted. */
function RemoteSection({ children }: { children: ReactNode }) {
  const { t } = useTranslation();
  const overview = useAnswer('get-backup-overview', {});
  // Asked alongside the overview, so the agreement may already be there when it is needed. Its
  // presence also widens the section.
  const dpa = useAnswer('get-pending-dpa', {});
  const notSetUp = (
    <Empty>
      {t(
        'backupV2.notSetUp',
        'Le service de sauvegarde à distance n’est pas configuré sur cette installation.',
      )}
    </Empty>
  );
  return (
    <Section title={t('backupV2.title', 'Sauvegarde à distance')} wide={Boolean(dpa.data)}>
      <Answered by={overview}>
        {({ hasRemoteService, isDpaAccepted }) => {
          // Comes first: without a service, neither the agreement nor the switches would mean
          // anything.
          if (!hasRemoteService) return notSetUp;
          if (isDpaAccepted) return children;
          // No pending document here means there is nothing to accept, which is shown as not set
          // up. The key gives each document a fresh panel, so state kept for one agreement isn't
          // carried to another.
          return (
            <Answered by={dpa} empty={notSetUp}>
              {(document) => <RemoteBackupDpaPanel key={document.id} document={document} />}
            </Answered>
          );
        }}
      </Answered>
    </Section>
  );
}
