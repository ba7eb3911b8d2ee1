/*
 * Searches for backups with a typed phrase or password, then restores the chosen one, or only the
 * documents. The search is an action whose variables record the secret and folder it used; paging
 * and restoring take the secret from there, not from the text field. The doctor's code and name
 * come from the form, and the code also drives the panel that follows a files restore. Once a
 * database restore is staged, its notice replaces the whole page.
 */
import { Button, Group, Text, Textarea, TextInput } from '@mantine/core';
import { useDebouncedValue } from '@mantine/hooks';
import { useState } from 'react';
import { useTranslation } from 'react-i18next';
import { isCompleteSecret, normalizeSecret } from '#shared/backup.ts';
import { Refusal } from '../data/bridge.ts';
import { notifySuccess } from '../data/notifications.ts';
import { useAction } from '../data/operations.ts';
import { useInstallation } from '../shell/context.ts';
import { holdsData, openDoctorOf } from '../shell/page.ts';
import { FormRow } from '../ui/forms/form-row.tsx';
import { confirm } from '../ui/pages/confirm.tsx';
import { SettingsPage } from '../ui/pages/layouts.tsx';
import { Section } from '../ui/pages/section.tsx';
import { Empty, Failed, Loading } from '../ui/pages/states.tsx';
import { PasswordPrompt } from '../users/password-prompt.tsx';
import { BackupTable, pageInput, RestoreStaged } from './backup-table.tsx';
import { FilesRestorePanel } from './files-restore-panel.tsx';

/** Restores a doctor from nothing but a backup and its phrase or password. It opens before any doctor exists. */
export function RestoreFromSeedPage() {
  const { t } = useTranslation();
  const installation = useInstallation();
  const open = openDoctorOf(installation);
  // The raw text is kept as typed; only the normalized form further down is checked and sent.
  const [typed, setTyped] = useState('');
  // The open doctor, if there is one, fills the two fields only at the first render, so later
  // changes don't overwrite what was typed.
  const [doctorCode, setDoctorCode] = useState<string>(open?.codePrestataire ?? '');
  const [doctorName, setDoctorName] = useState(open?.name ?? '');
  // The status panel follows the code only after 400 ms without a change, so typing it doesn't ask
  // about each unfinished code.
  const [followed] = useDebouncedValue(doctorCode, 400);
  const [folder, setFolder] = useState<string>();
  const [page, setPage] = useState(1);
  // The errors of the search and of the restore are drawn in the list section, so their handlers
  // do nothing. The variables hold the secret, hence gcTime 0 on both.
  const list = useAction('list-backups-by-seed', { gcTime: 0, onError() {} });
  const restore = useAction('restore-backup-by-seed', { gcTime: 0, onError() {} });
  const chooseFolder = useAction('choose-backup-folder', {
    // An empty choice leaves the earlier folder in place.
    onSuccess: (chosen) => chosen && setFolder(chosen),
  });
  const restoreFiles = useAction('restore-files-by-seed', {
    onSuccess: () =>
      notifySuccess(t('filesRestore.startedMessage', 'La restauration des documents a commencé.')),
  });
  const seed = normalizeSecret(typed);
  const isComplete = isCompleteSecret(seed);
  // A name of spaces alone doesn't count, though the name is sent as typed.
  const hasDoctor = doctorCode !== '' && doctorName.trim() !== '';
  const filesLabel = t('restoreFromSeed.buttons.restoreFiles', 'Restaurer seulement les documents');

  // A new search uses the current secret and folder by default; paging passes those of the last
  // search. Resetting the restore removes its old error from above the new results.
  function show(number: number, of = { seed, folder }) {
    setPage(number);
    restore.reset();
    list.mutate({ ...of, ...pageInput(number) });
  }
  // The button that calls this is disabled until the secret is complete and the doctor filled in,
  // so neither is checked again here.
  async function askToRestoreFiles() {
    const message = t(
      'restoreFromSeed.restoreFilesConfirmation',
      'Les documents qui manquent sur l’ordinateur qui garde les données seront repris de la sauvegarde. Aucun document présent ne sera modifié.',
    );
    if (await confirm({ title: filesLabel, message, yes: filesLabel, isHarmless: true }))
      restoreFiles.mutate({ seed, doctorCode, folder });
  }

  // Placed after all the hooks, so that this return doesn't change their order.
  if (restore.data)
    return (
      <SettingsPage>
        <RestoreStaged {...restore.data} />
      </SettingsPage>
    );
  // The secret may be edited after a search, so page changes and restores use list.variables;
  // otherwise page 2 could come from another backup than page 1. The restore's own fields are
  // written after the chosen backup's, so they win. The code field drops everything but digits:
  // "12-34 5" becomes "12345". For 'unknown_person' a password prompt replaces the error; opening
  // it successfully searches again from page 1, and closing it resets the search to its idle hint.
  return (
    <SettingsPage
      mainAction={
        <Button disabled={!isComplete} loading={list.isPending} onClick={() => show(1)}>
          {t('restoreFromSeed.fetchBackups', 'Chercher les sauvegardes')}
        </Button>
      }
    >
      <Section title={t('restoreFromSeed.who', 'Médecin')}>
        <Textarea
          name="seed"
          autoFocus
          rows={4}
          spellCheck={false}
          autoComplete="off"
          label={t(
            'restoreFromSeed.fields.seedLabel',
            'Phrase de récupération, ou mot de passe de sauvegarde',
          )}
          placeholder={t('restoreFromSeed.fields.seedPlaceholder', 'Les douze mots, dans l’ordre')}
          value={typed}
          onChange={(event) => setTyped(event.currentTarget.value)}
          onKeyDown={(event) => {
            // With a complete secret Enter starts the search, and the default is prevented so that
            // no line break lands in the field. Before that, Enter works as usual.
            if (event.key !== 'Enter' || !isComplete) return;
            event.preventDefault();
            show(1);
          }}
        />
        <FormRow>
          <TextInput
            name="doctorCode"
            withAsterisk
            inputMode="numeric"
            label={t('restoreFromSeed.fields.doctorCodeLabel', 'Code prestataire')}
            value={doctorCode}
            onChange={(event) => setDoctorCode(event.currentTarget.value.replace(/\D/g, ''))}
          />
          <TextInput
            name="doctorName"
            withAsterisk
            label={t('restoreFromSeed.fields.doctorNameLabel', 'Nom du médecin')}
            value={doctorName}
            onChange={(event) => setDoctorName(event.currentTarget.value)}
          />
        </FormRow>
        <Group gap="sm">
          {holdsData(installation) && (
            <Button variant="default" onClick={() => chooseFolder.mutate({})}>
              {t('restoreFromSeed.chooseFolder', 'Chercher aussi dans un dossier')}
            </Button>
          )}
          <Button
            variant="default"
            data-testid="restore-files-button"
            disabled={!isComplete || !hasDoctor}
            loading={restoreFiles.isPending}
            onClick={askToRestoreFiles}
          >
            {filesLabel}
          </Button>
        </Group>
        {folder && (
          <Text c="dimmed" size="sm">
            {t('backup.folderPath', 'Dossier : {{folder}}', { folder })}
          </Text>
        )}
      </Section>
      <FilesRestorePanel doctorCode={followed || null} />
      <Section wide title={t('backupV2.list', 'Sauvegardes disponibles')}>
        {restore.error && <Failed error={restore.error} />}
        {list.isIdle && (
          <Empty>
            {t(
              'restoreFromSeed.status.empty',
              'Saisissez la phrase, branchez le disque de sauvegarde si vous en avez un, puis cherchez.',
            )}
          </Empty>
        )}
        {list.isPending && <Loading />}
        {list.error instanceof Refusal && list.error.code === 'unknown_person' ? (
          <PasswordPrompt onOpen={() => show(1)} onClose={list.reset} />
        ) : (
          list.error && <Failed error={list.error} />
        )}
        {list.data && (
          <BackupTable
            list={list.data}
            page={page}
            onPage={(number) => show(number, { seed: list.variables.seed, folder: list.variables.folder })}
            disabled={!hasDoctor}
            restoring={restore.isPending ? restore.variables : undefined}
            onRestore={(chosen) =>
              restore.mutate({ ...chosen, seed: list.variables.seed, doctorCode, doctorName })
            }
          />
        )}
      </Section>
    </SettingsPage>
  );
}
