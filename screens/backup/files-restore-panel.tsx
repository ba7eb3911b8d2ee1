/*
 * Shows one doctor's files restore as a section: a progress view while the job is active, an
 * outcome once it is done, or a notice if a restore was cancelled. The status hook feeds the
 * panel, and the retry and stop actions invalidate that same query, so the view follows what the
 * server answers and keeps no copy of its own.
 */
import { Alert, Button, Group, Progress, Stack, Text } from '@mantine/core';
import { useTranslation } from 'react-i18next';
import { queryClient, useAction } from '../data/operations.ts';
import { refusalText } from '../data/refusals.ts';
import { confirm } from '../ui/pages/confirm.tsx';
import { Section } from '../ui/pages/section.tsx';
import {
  cancelledRestoreText,
  type FilesRestoreStatus,
  filesRestoreOutcome,
  useFilesRestoreStatus,
} from './files-restore-status.ts';

/** The progress or the outcome of a doctor's files restore, if there is one. */
export function FilesRestorePanel({ doctorCode }: { doctorCode: string | null }) {
  const { t } = useTranslation();
  const { status, cancelledRestore } = useFilesRestoreStatus(doctorCode);
  // A cancelled restore is told only when there is no job to show. Otherwise this returns false,
  // which React renders as nothing.
  if (!status) return cancelledRestore && <Alert color="yellow">{cancelledRestoreText(t)}</Alert>;
  // False for every state but 'done', so a failed job goes to the progress view, where it can be
  // retried.
  const outcome = status.state === 'done' && filesRestoreOutcome(status, t);
  return (
    <Section title={t('filesRestore.title', 'Restauration des documents')}>
      {outcome ? (
        <Alert color={outcome.isGood ? 'green' : 'yellow'} data-testid="restore-files-done">
          {outcome.message}
        </Alert>
      ) : (
        <FilesRestoreProgress status={status} />
      )}
    </Section>
  );
}

function FilesRestoreProgress({ status }: { status: FilesRestoreStatus }) {
  const { t } = useTranslation();
  const { doctorCode, state, total, restored, failed, missing, lastError, nextRetryAt } = status;
  // The key is matched by its beginning, so status queries are refreshed whatever follows the name
  // in their key.
  const onSuccess = () => queryClient.invalidateQueries({ queryKey: ['get-files-restore-status'] });
  const retry = useAction('retry-files-restore', { onSuccess });
  const cancel = useAction('cancel-files-restore', { onSuccess });
  const title = t('filesRestore.title', 'Restauration des documents');
  const stopLabel = t('filesRestore.stop', 'Arrêter');

  // Turns the job's lastError into a sentence. Codes without a case of their own are looked up
  // among the refusal texts, and the general service error is the last resort.
  function reason(): string {
    // Must stay before the prefix test: 'local_error:ENOSPC' also starts with 'local_error' and
    // would be told as an unwritable disk instead of a full one.
    if (lastError === 'local_error:ENOSPC') return refusalText('disk_full')!;
    if (lastError?.startsWith('local_error')) return refusalText('backup_not_writable')!;
    if (lastError?.startsWith('files_failed'))
      return t('filesRestore.someFailed', 'Certains documents n’ont pas pu être repris.');
    if (lastError === 'server_unreachable')
      return t(
        'filesRestore.unreachable',
        'La sauvegarde est hors de portée : vérifiez la connexion ou le disque.',
      );
    return (
      refusalText(lastError ?? '') ??
      t('filesRestore.serverError', 'Le service de sauvegarde a répondu par une erreur.')
    );
  }
  // Nothing is sent unless the user confirms, because documents not yet restored stay unreadable
  // until another restore.
  async function stop() {
    const message = t(
      'filesRestore.stopConfirm',
      'Les documents qui ne sont pas encore revenus resteront illisibles jusqu’à une nouvelle restauration.',
    );
    if (await confirm({ title, message, yes: stopLabel })) cancel.mutate({ doctorCode });
  }

  // A total of 0 gives a bar at 0 instead of dividing by zero; 30 of 120 gives 25. The same 0 is
  // read as "the list is still being fetched", unless the job failed. The retry time is cut from
  // the local time string, so "14:05:09 GMT+0200" shows as "14:05". Retry is offered only after a
  // failure, stop in each state that reaches this view, and stop is disabled while either action
  // is pending.
  return (
    <Stack gap="xs" data-testid="files-restore-progress">
      <Progress
        aria-label={title}
        value={total ? (restored / total) * 100 : 0}
        animated={state === 'running'}
        color={state === 'failed' ? 'yellow' : undefined}
      />
      <Text data-testid="files-restore-progress-text">
        {total === 0 && state !== 'failed'
          ? t('filesRestore.fetchingList', 'Lecture de la liste des documents…')
          : t('filesRestore.progress', '{{restored}} documents sur {{total}}', { restored, total })}
      </Text>
      {state === 'failed' && (
        <Alert color="yellow" p="xs" data-testid="files-restore-detail">
          {reason()}{' '}
          {nextRetryAt &&
            t('filesRestore.retryAt', 'Nouvel essai à {{time}}.', {
              time: new Date(nextRetryAt).toTimeString().slice(0, 5),
            })}
        </Alert>
      )}
      {failed > 0 && (
        <Text data-testid="files-restore-failed">
          {t('filesRestore.failedCount', 'En échec : {{failed}}', { failed })}
        </Text>
      )}
      {missing > 0 && (
        <Text c="dimmed" data-testid="files-restore-missing">
          {t('filesRestore.doneProblemsMessage', 'Absents de la sauvegarde ou endommagés : {{problems}}.', {
            problems: missing,
          })}
        </Text>
      )}
      <Text c="dimmed" size="sm">
        {t(
          'filesRestore.hint',
          'Vous pouvez travailler : un document que vous ouvrez est repris en premier.',
        )}
      </Text>
      <Group gap="sm">
        {state === 'failed' && (
          <Button
            variant="default"
            data-testid="files-restore-retry"
            loading={retry.isPending}
            onClick={() => retry.mutate({ doctorCode })}
          >
            {t('ui.retry', 'Réessayer')}
          </Button>
        )}
        <Button
          variant="default"
          data-testid="files-restore-stop"
          disabled={retry.isPending || cancel.isPending}
          onClick={stop}
        >
          {stopLabel}
        </Button>
      </Group>
    </Stack>
  );
}
