import { Alert, Button, Group, Stack, Text } from '@mantine/core';
import { modals } from '@mantine/modals';
import i18next from 'i18next';
import { useState } from 'react';
import { useTranslation } from 'react-i18next';
import { Refusal } from '../../data/bridge.ts';
import { errorText } from '../../data/refusals.ts';
import { expectAnswer } from '../../ui/pages/awaited-page.ts';
import { dialogSizes } from '../../ui/pages/dialog.tsx';
import { askOnLeaving, type Leaving, useLeaveGuard } from '../../ui/pages/leave-page.ts';
import { VisitDayButtons } from '../consultation/visit-day.tsx';
import type { Visit } from '../store/visit.ts';

interface UnsavedRecord {
  patientId: number;
  visit: Visit;
  /** Whether the patient's tab says that his visit isn't saved. */
  isLeftForLater(): boolean;
  /** Whether a colleague is writing on it right now. */
  isWrittenElsewhere(): Promise<boolean>;
  hasUnsavedFixedData(): boolean;
  saveWithoutAsking: boolean;
  /** Saves the edited fixed data, with its own dialog on failure. Resolves to false if the user stays. */
  saveFixedData(): Promise<boolean>;
}

/** Saves the record, or asks about it, before any way off the page: a link, another patient, closing the window. */
export function useUnsavedConsultationGuard(record: UnsavedRecord): void {
  const { patientId, visit, saveWithoutAsking } = record;
  const isBilled = ({ invoice }: Pick<Leaving, 'invoice'>) =>
    invoice !== null && (invoice.patientId ?? patientId) === patientId;
  const guard = async (leaving: Leaving) => {
    const { isClosing, isTabClosing, showWindow, signal } = leaving;
    if (!(await record.saveFixedData())) return false;
    // Right after Ctrl+S, a question would close by itself, and a click on its buttons land on the page below.
    await visit.saving?.catch(() => {});
    // Later, nothing would remind the user of what he has left unsaved.
    const isLast = isTabClosing || isBilled(leaving);
    const hasUnsaved = () => visit.isEdited || (isLast && record.isLeftForLater());
    if (!hasUnsaved()) return true;
    const isOthers = !visit.isEdited && (await record.isWrittenElsewhere());
    if (!hasUnsaved()) return true;
    const savesAtOnce = saveWithoutAsking && !isOthers;
    if (savesAtOnce && (await succeeds(() => visit.save(visit.usualMoment)))) return true;
    const ask = async (signal: AbortSignal) => {
      if (!hasUnsaved()) return true;
      showWindow();
      expectAnswer();
      return new Promise<boolean>((resolve) => {
        const answer = (mayLeave: boolean) => {
          unsubscribe();
          resolve(mayLeave);
          modals.close(id);
        };
        // A save whose answer was lost may have gone through: once the connection is back, nothing is left to save.
        const unsubscribe = visit.subscribe(() => hasUnsaved() || answer(true));
        const id = modals.open({
          title: i18next.t('unsavedConsultationGuard.title', 'Données de consultation non sauvegardées'),
          closeOnClickOutside: false,
          // The focus goes on to the next page or the search, which may have it already.
          returnFocus: false,
          size: dialogSizes.form,
          closeButtonProps: { 'aria-label': i18next.t('ui.close', 'Fermer') },
          onClose() {
            unsubscribe();
            resolve(false);
          },
          children: (
            <Question
              visit={visit}
              // When saving without asking, the question comes only after that save has failed.
              hasFailedBefore={savesAtOnce}
              // Half a note must not become a visit by a stray Enter, but one that is billed is complete.
              isSaveUsual={!isOthers && (saveWithoutAsking || isBilled(leaving))}
              canDiscard={isClosing}
              onLeave={() => answer(true)}
            />
          ),
        });
        signal.addEventListener('abort', () => answer(false));
      });
    };
    return isClosing ? ask(signal) : askOnLeaving(leaving, ask);
  };
  useLeaveGuard(
    guard,
    (leaving) =>
      visit.isEdited || record.hasUnsavedFixedData() || (isBilled(leaving) && record.isLeftForLater()),
  );
}

const succeeds = (step: () => Promise<unknown>): Promise<boolean> =>
  step().then(
    () => true,
    () => false,
  );

interface QuestionProps {
  visit: Visit;
  hasFailedBefore: boolean;
  isSaveUsual: boolean;
  canDiscard: boolean;
  onLeave(): void;
}

function Question({ visit, hasFailedBefore, isSaveUsual, canDiscard, onLeave }: QuestionProps) {
  const { t } = useTranslation();
  const [failure, setFailure] = useState<unknown>(hasFailedBefore || null);
  const hasFailed = failure !== null;
  // After a change of server, this page can store nothing any more.
  const isOtherDatabase = failure instanceof Refusal && failure.code === 'other_database';
  const mayDiscard = hasFailed && (canDiscard || isOtherDatabase);
  const [running, setRunning] = useState<'save' | 'skip' | null>(null);
  const [isOfEarlierDay] = useState(visit.begunEarlier !== null);
  const run = async (step: 'save' | 'skip', createdAt?: string) => {
    if (running) return;
    setRunning(step);
    // "Later" stores the text as a draft.
    try {
      await (step === 'save' ? visit.save(createdAt) : visit.drafts.flush());
      setFailure(null);
      onLeave();
    } catch (error) {
      setFailure(error);
    }
    setRunning(null);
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
          {isOtherDatabase
            ? errorText(failure)
            : t(
                'unsavedConsultationGuard.error',
                'Erreur : les données n’ont pas pu être enregistrées. Vérifiez la connexion au serveur et réessayez.',
              )}
        </Alert>
      )}
      {mayDiscard && (
        <Text c="dimmed">
          {t(
            'unsavedConsultationGuard.discardHint',
            'Pour fermer quand même, cliquez sur « Fermer sans enregistrer » : la consultation et les autres modifications non enregistrées ne seront pas sauvegardées.',
          )}
        </Text>
      )}
      <Group justify="end" gap="sm">
        {mayDiscard && (
          <Button variant="default" onClick={onLeave}>
            {t('unsavedConsultationGuard.discard', 'Fermer sans enregistrer')}
          </Button>
        )}
        <Button
          data-autofocus={!isSaveUsual || undefined}
          variant="default"
          loading={running === 'skip'}
          onClick={() => run('skip')}
        >
          {t('unsavedConsultationGuard.skip', 'Je sauvegarderai plus tard')}
        </Button>
        {isOfEarlierDay ? (
          <VisitDayButtons
            visit={visit}
            save={(createdAt) => run('save', createdAt)}
            hasFocus={isSaveUsual}
          />
        ) : (
          <Button
            data-autofocus={isSaveUsual || undefined}
            variant={hasFailed || isSaveUsual ? 'filled' : 'default'}
            loading={running === 'save'}
            onClick={() => run('save')}
          >
            {hasFailed
              ? t('unsavedConsultationGuard.tryAgain', 'Réessayer')
              : t('unsavedConsultationGuard.save', 'Oui')}
          </Button>
        )}
      </Group>
    </Stack>
  );
}
