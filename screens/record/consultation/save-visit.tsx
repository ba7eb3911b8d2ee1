/*
 * Provides the button that saves the open visit and the status line of its drafts. A click or
 * Ctrl+S enters `saveOpenVisit`, which asks for a day if the visit was begun earlier; the dialog
 * then calls the same function with the chosen moment. The fixed data is saved alongside without
 * being waited for, and only the visit's outcome is announced here.
 */
import { Button, Text } from '@mantine/core';
import { useHotkeys } from '@mantine/hooks';
import { notifications } from '@mantine/notifications';
import { useState } from 'react';
import { useTranslation } from 'react-i18next';
import { ConnectionLostError, Refusal } from '../../data/bridge.ts';
import { connectionProblemOf } from '../../data/connection-problem.ts';
import { notifySuccess } from '../../data/notifications.ts';
import { useSlice } from '../../data/observable.ts';
import { errorText } from '../../data/refusals.ts';
import { isPatientComing } from '../../ui/pages/awaited-page.ts';
import { useRecordStore } from '../store/record.ts';
import { hasText } from '../store/visit.ts';
import { VisitDayDialog } from './visit-day.tsx';

/** Saves today's consultation into the history, and the fixed data with it. */
export function SaveVisitButton({ patientId }: { patientId: number }) {
  const { t } = useTranslation();
  const { visit, fixed } = useRecordStore(patientId);
  // Only changes the look of the button; an empty visit can still be sent to `save`.
  const isWritten = useSlice(visit, ({ texts }) => hasText(texts));
  const isSaving = useSlice(visit, (state) => state.isSaving);

  const [isAskingDay, setAskingDay] = useState(false);

  // `createdAt` comes from the day dialog alone, and its presence is what skips the question the
  // second time. The button therefore wraps this call, or its click event would be taken for a
  // moment.
  async function saveOpenVisit(createdAt?: string) {
    // It would save what is still being written about the patient before.
    if (visit.state.isSaving || isPatientComing()) return;
    if (visit.begunEarlier && !createdAt) return setAskingDay(true);
    setAskingDay(false);
    // A field that fails says so itself.
    fixed.save().catch(() => {});
    try {
      // A falsy result means no success message, and no error either.
      if (await visit.save(createdAt)) notifySuccess(t('record.visitSaved', 'Consultation enregistrée'));
    } catch (error) {
      console.error('Error saving dossier:', error);
      const notice = { role: 'alert', autoClose: 8000 };
      // Tested before the other errors: a plain "failed" would invite saving a second time a visit
      // that may already be in the history.
      if (isAnswerLost(error)) {
        const title = t('dossierSaveError.unconfirmed', 'Enregistrement non confirmé');
        const message = t(
          'dossierSaveError.whereToLook',
          'La connexion a été coupée. Si le texte reste dans les champs, enregistrez-le à nouveau. Sinon, il est dans l’historique.',
        );
        notifications.show({ ...notice, color: 'yellow', title, message });
        return;
      }
      // Only a connection problem gets the advice to check the server; other errors bring their
      // own text.
      const message = connectionProblemOf(error)
        ? t(
            'dossierSaveError.message',
            'Les données n’ont pas pu être enregistrées. Vérifiez la connexion au serveur et réessayez.',
          )
        : errorText(error);
      const title = t('dossierSaveError.title', 'Enregistrement échoué');
      notifications.show({ ...notice, color: 'red', title, message });
    }
  }
  // The empty list lifts the hook's default of ignoring inputs and text areas, where the shortcut
  // is needed most. Inside a dialog it does nothing, so the day question can't be bypassed or
  // asked again from there.
  useHotkeys(
    [['mod+S', (event) => !(event.target as Element).closest('[role=dialog]') && saveOpenVisit()]],
    [],
  );

  return (
    <>
      <Button
        variant={isWritten ? 'filled' : 'default'}
        title={t('record.saveKey', 'Ctrl+S')}
        aria-keyshortcuts="Control+S"
        loading={isSaving}
        onClick={() => saveOpenVisit()}
      >
        {t('record.saveVisit', 'Enregistrer la consultation')}
      </Button>
      {isAskingDay && (
        <VisitDayDialog visit={visit} save={saveOpenVisit} onClose={() => setAskingDay(false)} />
      )}
    </>
  );
}

/** The visit may be stored. Its fields then empty themselves, as if it had been saved elsewhere. */
const isAnswerLost = (error: unknown): boolean =>
  error instanceof ConnectionLostError || (error instanceof Refusal && 'timedOut' in error.detail);

/** Tells whether what is typed is safe. */
export function DraftStatus({ patientId }: { patientId: number }) {
  const { t } = useTranslation();
  const { visit } = useRecordStore(patientId);
  // A failure outranks a stored draft. With neither, the status element stays in place without
  // text, so that a later message is announced.
  const hasFailed = useSlice(visit.drafts, ({ error }) => error !== null);
  const isStored = useSlice(visit.drafts, ({ stored }) => hasText(stored));
  return (
    <Text role="status" size="xs" c={hasFailed ? 'var(--mantine-color-error)' : 'dimmed'}>
      {hasFailed
        ? t('record.draftFailed', 'Brouillon non enregistré')
        : isStored && t('record.draftStored', 'Brouillon conservé')}
    </Text>
  );
}
