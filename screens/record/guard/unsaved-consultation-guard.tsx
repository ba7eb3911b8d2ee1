import { Alert, Button, Group, Stack, Text } from '@mantine/core';
import { modals } from '@mantine/modals';
import i18next from 'i18next';
import { useState } from 'react';
import { useTranslation } from 'react-i18next';
import { dialogSizes } from '../../ui/dialog.tsx';
import { useLeaveGuard } from '../../ui/unsaved.ts';

export interface UnsavedConsultation {
  /** Whether anything was typed that isn't saved yet. Otherwise another page opens at once. */
  isEdited(): boolean;
  /** Whether the user has written text that isn't saved as a consultation. */
  hasUnsaved(isTabClosing: boolean): boolean;
  /** Calls the listener after each change of the visit. Returns an unsubscribe function. */
  subscribe(listener: () => void): () => void;
  /** Saves the visit. Rejects on failure. */
  save(): Promise<unknown>;
  /** "Later": stores the text as a draft. Rejects on failure. */
  skip(): Promise<unknown>;
  saveWithoutAsking: boolean;
  /** Saves the edited fixed data, with its own dialog on failure. Resolves to false if the user stays. */
  saveFixedData(): Promise<boolean>;
}

/** Saves the record, or asks about it, before any way off the page: a link, another patient, closing the window. */
export function useUnsavedConsultationGuard(record: UnsavedConsultation): void {
  useLeaveGuard(async ({ isClosing, isTabClosing, showWindow }) => {
    if (!(await record.saveFixedData())) return false;
    if (!record.hasUnsaved(isTabClosing)) return true;
    if (record.saveWithoutAsking && (await succeeds(record.save))) return true;
    showWindow();
    return new Promise((resolve) => {
      const answer = (mayLeave: boolean) => {
        resolve(mayLeave);
        modals.close(id);
      };
      // A save whose answer was lost may have gone through: once the connection is back, nothing is left to save.
      const unsubscribe = record.subscribe(() => record.hasUnsaved(isTabClosing) || answer(true));
      const id = modals.open({
        title: i18next.t('unsavedConsultationGuard.title', 'Données de consultation non sauvegardées'),
        closeOnClickOutside: false,
        size: dialogSizes.form,
        closeButtonProps: { 'aria-label': i18next.t('ui.close', 'Fermer') },
        onClose() {
          unsubscribe();
          resolve(false);
        },
        children: <Question record={record} canDiscard={isClosing} onLeave={() => answer(true)} />,
      });
    });
  }, record.isEdited);
}

const succeeds = (step: () => Promise<unknown>): Promise<boolean> =>
  step().then(
    () => true,
    () => false,
  );

function Question(props: { record: UnsavedConsultation; canDiscard: boolean; onLeave(): void }) {
  const { record, canDiscard, onLeave } = props;
  const { t } = useTranslation();
  // When saving without asking, the question comes only after that save has failed.
  const [hasFailed, setFailed] = useState(record.saveWithoutAsking);
  const [running, setRunning] = useState<'save' | 'skip' | null>(null);
  const run = async (step: 'save' | 'skip') => {
    if (running) return;
    setRunning(step);
    const isDone = await succeeds(record[step]);
    setRunning(null);
    setFailed(!isDone);
    if (isDone) onLeave();
  };
  return (
    <Stack>
      <Text>
        {t(
          'unsavedConsultationGuard.message',
          'Vous avez des données de consultation non sauvegardées. Voulez-vous les sauvegarder ?',
        )}
      </Text>
      {hasFailed && (
        <Alert color="red">
          {t(
            'unsavedConsultationGuard.error',
            'Erreur : les données n’ont pas pu être enregistrées. Vérifiez la connexion au serveur et réessayez.',
          )}
        </Alert>
      )}
      {hasFailed && canDiscard && (
        <Text c="dimmed">
          {t(
            'unsavedConsultationGuard.discardHint',
            'Pour fermer quand même, cliquez sur « Fermer sans enregistrer » : la consultation et les autres modifications non enregistrées ne seront pas sauvegardées.',
          )}
        </Text>
      )}
      <Group justify="end" gap="sm">
        {hasFailed && canDiscard && (
          <Button variant="default" onClick={onLeave}>
            {t('unsavedConsultationGuard.discard', 'Fermer sans enregistrer')}
          </Button>
        )}
        {/* Half a note must not become a visit by a stray Enter. */}
        <Button
          data-autofocus={!record.saveWithoutAsking || undefined}
          variant="default"
          loading={running === 'skip'}
          onClick={() => run('skip')}
        >
          {t('unsavedConsultationGuard.skip', 'Je sauvegarderai plus tard')}
        </Button>
        <Button
          data-autofocus={record.saveWithoutAsking || undefined}
          variant={hasFailed ? 'filled' : 'default'}
          loading={running === 'save'}
          onClick={() => run('save')}
        >
          {hasFailed
            ? t('unsavedConsultationGuard.tryAgain', 'Réessayer')
            : t('unsavedConsultationGuard.save', 'Oui')}
        </Button>
      </Group>
    </Stack>
  );
}
