/*
 * Picks one of three dialogs from the closing state: a question when others would be cut off, a
 * notice while data is being saved, or an error with a retry. The buttons call the functions of
 * save-before-close.ts, and the step it reports decides what is shown next. The only state kept
 * here is whether a retry is running, because a save that is a retry stays in the error dialog
 * instead of showing the wait notice.
 */
import { Alert, Button, Group, Loader, Text } from '@mantine/core';
import { IconAlertTriangle } from '@tabler/icons-react';
import { useEffect, useState } from 'react';
import { useTranslation } from 'react-i18next';
import { makeRequest } from '../data/operations.ts';
import { useDelayElapsed } from '../ui/pages/delay-elapsed.ts';
import { Dialog } from '../ui/pages/dialog.tsx';
import {
  closeWindow,
  minimiseInstead,
  saveAndClose,
  stayOpen,
  useClosingState,
} from '../ui/pages/save-before-close.ts';

/** What a closing window shows while it saves, and when it can't. */
export function SaveBeforeCloseDialogs() {
  const { step, cutOff } = useClosingState();
  const [retrying, setRetrying] = useState(false);
  if (step === 'open') return null;
  if (step === 'asking') return <CutOffDialog count={cutOff} />;
  // During a retry the error dialog stays in place with its button loading, even though the step
  // is 'saving'. A step that none of these lines handles ends up there too.
  if (step === 'saving' && !retrying) return <SaveWaitDialog />;
  const retry = () => {
    setRetrying(true);
    // Cleared whether the save succeeds or fails, or the error dialog would stay locked with its
    // buttons blocked.
    void saveAndClose().finally(() => setRetrying(false));
  };
  return <SaveBeforeCloseErrorDialog retrying={retrying} onRetry={retry} />;
}

/** The end of the server would end everybody's work. */
function CutOffDialog({ count }: { count: number }) {
  // The count picks the title: 1 gives “Un autre poste travaille…”, 3 gives “3 autres postes
  // travaillent…”.
  const { t } = useTranslation();
  return (
    <Dialog
      id="close-server-dialog"
      onClose={stayOpen}
      title={t('closeServer.title', {
        defaultValue_one: 'Un autre poste travaille avec cet ordinateur',
        defaultValue_other: '{{count}} autres postes travaillent avec cet ordinateur',
        count,
      })}
    >
      <Text>{t('closeServer.message', 'Si vous fermez Vuzo ici, il s’arrête aussi pour les autres.')}</Text>
      <Group justify="end" mt="lg">
        <Button id="close-server-btn" variant="default" onClick={() => saveAndClose()}>
          {t('closeServer.close', 'Fermer quand même')}
        </Button>
        <Button id="minimise-btn" data-autofocus onClick={minimiseInstead}>
          {t('closeServer.minimise', 'Réduire la fenêtre')}
        </Button>
      </Group>
    </Dialog>
  );
}

/** Appears only if saving takes long enough to be noticed. */
function SaveWaitDialog() {
  const { t } = useTranslation();
  const hasElapsed = useDelayElapsed(500);
  useEffect(() => {
    // Asked for only once the delay is over, so a quick save doesn't bring the window up. A
    // failure is ignored because the saving doesn't depend on it.
    if (hasElapsed) void makeRequest('show-window', {}).catch(() => {});
  }, [hasElapsed]);
  return (
    <Dialog
      id="save-before-close-wait-dialog"
      opened={hasElapsed}
      title={t('saveWait.title', 'Enregistrement avant la fermeture')}
    >
      <Group>
        <Loader size="sm" />
        <Text>{t('saveWait.message', 'La fenêtre se ferme dès que tout est enregistré.')}</Text>
      </Group>
    </Dialog>
  );
}

/**
 * While a retry runs, dismissing the dialog does nothing and discarding is disabled, so nobody can
 * leave halfway through a save.
 */
function SaveBeforeCloseErrorDialog({ retrying, onRetry }: { retrying: boolean; onRetry(): void }) {
  const { t } = useTranslation();
  return (
    <Dialog
      id="save-before-close-dialog"
      onClose={() => !retrying && stayOpen()}
      title={t('saveBeforeCloseError.title', 'Données non enregistrées')}
    >
      <Alert id="save-before-close-error" color="red" icon={<IconAlertTriangle />}>
        {t(
          'saveBeforeCloseError.message',
          'Les données n’ont pas pu être enregistrées avant la fermeture. Vérifiez la connexion au serveur et réessayez.',
        )}
      </Alert>
      <Group justify="end" mt="lg">
        <Button
          id="save-before-close-discard-btn"
          variant="default"
          disabled={retrying}
          onClick={closeWindow}
        >
          {t('saveBeforeCloseError.closeWithoutSaving', 'Fermer sans enregistrer')}
        </Button>
        <Button id="save-before-close-retry-btn" color="red" loading={retrying} onClick={onRetry}>
          {t('unsavedConsultationGuard.retry', 'Réessayer')}
        </Button>
      </Group>
    </Dialog>
  );
}
