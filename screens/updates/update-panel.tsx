/*
 * Shows the update in full sentences, with the buttons that go with its state. It reads the same
 * hook and the same failure texts as the rail entry, so both tell the same story. Idle draws
 * nothing, a failure explains itself and offers a retry, a running download shows its progress,
 * and a finished one offers the installation with a link to its notes.
 */
import { Button, Group, Loader, Progress, Stack, Text } from '@mantine/core';
import { useTranslation } from 'react-i18next';
import { useAction } from '../data/operations.ts';
import { failureHints, failureTitles } from './failures.ts';
import { ReleaseNotesLink } from './release-notes.tsx';
import { useUpdate } from './use-update.ts';

/** What the updater does and what the user can do about it. Nothing while there is no update. */
export function UpdatePanel({ isDoctorListOpen }: { isDoctorListOpen?: boolean }) {
  const { t } = useTranslation();
  const { state, isRetrying, install, retry } = useUpdate({ isDoctorListOpen });
  const restart = useAction('restart-application');
  if (state.status === 'idle') return null;
  if (state.status === 'failed') {
    // The message is a detail for support and may be missing; its line is then left out. A failed
    // installation gets a restart button besides the retry, other kinds get the retry alone.
    const { kind, reason, message } = state.failure;
    return (
      <Stack gap="sm" role="alert" align="start">
        <Text fw={600}>{t(failureTitles[kind].key, failureTitles[kind].french)}</Text>
        <Text>{t(failureHints[reason].key, failureHints[reason].french)}</Text>
        {message && (
          <Text c="dimmed">{t('alerts.updateDetail', 'Pour l’assistance : {{message}}', { message })}</Text>
        )}
        <Group gap="sm">
          <Button variant="default" disabled={isRetrying} onClick={retry}>
            {isRetrying
              ? t('alerts.updateDownloadRetrying', 'Nouvel essai…')
              : t('alerts.updateDownloadRetry', 'Réessayer')}
          </Button>
          {kind === 'install' && (
            <Button variant="default" onClick={() => restart.mutate({})}>
              {t('alerts.restartApp', 'Redémarrer Vuzo')}
            </Button>
          )}
        </Group>
      </Stack>
    );
  }
  // Idle and failed have returned by now, and the states that remain all carry the version at
  // their top level.
  const { version } = state;
  // The bar gives way to the spinner at 100, before the state itself says verifying: 99 still
  // draws the bar, 100 the spinner.
  if (state.status === 'downloading' || state.status === 'verifying') {
    return (
      <Stack gap="xs" role="status">
        {state.status === 'verifying' || state.progress >= 100 ? (
          <Group gap="sm">
            <Loader size="xs" />
            {t('alerts.verifyingUpdate', 'Vérification de la mise à jour…')}
          </Group>
        ) : (
          <>
            <Text>{t('alerts.downloadingUpdate', 'Téléchargement de la mise à jour…')}</Text>
            <Group gap="sm" wrap="nowrap">
              <Progress value={state.progress} flex={1} aria-label={version} />
              <Text>{state.progress} %</Text>
            </Group>
          </>
        )}
      </Stack>
    );
  }
  // Ready or installing. The text stays the same for both, while the button changes its label and
  // is disabled during the installation.
  const isInstalling = state.status === 'installing';
  return (
    <Stack gap="sm" role="status" align="start">
      <Text>{t('alerts.updateAvailable', 'Vuzo {{version}} est prêt.', { version })}</Text>
      <Text c="dimmed">
        {t(
          'alerts.updateHow',
          'Ce que vous êtes en train d’écrire est enregistré, puis Vuzo redémarre. Cela prend moins d’une minute.',
        )}
      </Text>
      <Group gap="sm">
        <Button disabled={isInstalling} onClick={install}>
          {isInstalling
            ? t('alerts.updateInProgress', 'Installation…')
            : t('alerts.update', 'Installer et redémarrer')}
        </Button>
        <ReleaseNotesLink offeredVersion={version} />
      </Group>
    </Stack>
  );
}
