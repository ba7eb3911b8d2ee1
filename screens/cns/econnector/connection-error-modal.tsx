/*
 * Tells the user that nothing was sent and lets him check again without leaving the dialog. The
 * retry button asks for the status: `ok` calls `onReady`, any other status leaves the dialog open
 * with a message that it still doesn't answer.
 */
import { Anchor, Button, Group, Stack, Text } from '@mantine/core';
import { useTranslation } from 'react-i18next';
import { useAction, useAnswer } from '../../data/operations.ts';
import { Dialog } from '../../ui/pages/dialog.tsx';

/** The local eConnector doesn't answer. Once the user has started it, the send goes on. */
export function ConnectionErrorModal({ onReady, onClose }: { onReady(): void; onClose(): void }) {
  const { t } = useTranslation();
  // The link is left out until the address is known; retrying doesn't depend on it.
  const { data: download } = useAnswer('econnector-download-address', {});
  // Success here means that the status could be asked for, not that it is `ok`. That is why the
  // message below hangs on `check.isSuccess`.
  const check = useAction('econnector-status', { onSuccess: ({ status }) => status === 'ok' && onReady() });
  // The retry button ignores clicks during a check instead of being disabled, so it keeps the
  // focus.
  return (
    <Dialog title={t('connectionErrorModal.title', 'L’eConnector ne répond pas')} onClose={onClose}>
      <Stack gap="md">
        <Text>
          {t(
            'connectionErrorModal.main',
            'Rien n’a été envoyé. Démarrez le programme eConnector de la CNS sur l’ordinateur qui garde les données du médecin, puis réessayez.',
          )}
        </Text>
        {download && (
          <Anchor href={download} target="_blank">
            {t('connectionErrorModal.download', 'Télécharger l’eConnector')}
          </Anchor>
        )}
        {check.isSuccess && (
          <Text c="var(--mantine-color-error)" role="alert">
            {t('connectionErrorModal.still', 'Il ne répond toujours pas.')}
          </Text>
        )}
        <Group justify="end" gap="sm">
          <Button variant="default" onClick={onClose}>
            {t('ui.close', 'Fermer')}
          </Button>
          <Button data-autofocus onClick={() => check.isPending || check.mutate({})}>
            {t('ui.retry', 'Réessayer')}
          </Button>
        </Group>
      </Stack>
    </Dialog>
  );
}
