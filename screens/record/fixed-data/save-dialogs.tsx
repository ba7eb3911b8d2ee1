/*
 * Asks the user what to do with fixed-data texts that could not simply be saved. One dialog
 * settles conflicts with another workstation and gives back the texts to keep; the other shows
 * texts whose saving failed and gives back what was decided. Both are opened by plain functions
 * that return a promise, so a caller can await the answer. These functions are not components,
 * which is why they translate through `i18next` directly instead of the hook.
 */
import { Alert, Button, Group, Stack, Text, Title } from '@mantine/core';
import i18next from 'i18next';
import { useState } from 'react';
import { useTranslation } from 'react-i18next';
import { Refusal } from '../../data/bridge.ts';
import { connectionProblemOf } from '../../data/connection-problem.ts';
import { errorText } from '../../data/refusals.ts';
import { openUntilAnswered, requireConflictChoice, VersionText } from '../../ui/edit/conflict-dialog.tsx';
import type { Texts } from '../store/drafts.ts';
import type { Conflict } from '../store/fixed-texts.ts';

/**
 * For the general conflict dialog the type's number becomes the text `field`. The answer is cast
 * to `Texts`, so the compiler does not check that the two match.
 */
type NamedConflict = Conflict & { name: string };

/** Returns the text to keep for each type. */
export const openFixedDataConflictsDialog = (
  patientName: string,
  conflicts: NamedConflict[],
): Promise<Texts> =>
  requireConflictChoice({
    title: i18next.t('fixedDataConflicts.title', 'Données fixes modifiées sur un autre poste'),
    intro: i18next.t(
      'fixedDataConflicts.intro',
      'Quelqu’un a modifié ce texte pendant que vous écriviez. Choisissez ce qui doit rester.',
    ),
    subject: patientName,
    conflicts: conflicts.map((conflict) => ({ ...conflict, field: String(conflict.typeId) })),
  }) as Promise<Texts>;

/**
 * `retry` must reject when saving fails again, because a promise that resolves closes the dialog
 * as saved.
 */
interface NotSaved {
  patientName: string;
  fields: { typeId: number; name: string; text: string }[];
  error: unknown;
  retry(): Promise<unknown>;
  /** The record is still open, so the user may stay in it. */
  canStay: boolean;
}
/**
 * "stayed" is offered only with `canStay`, and "saved" comes only from a successful retry.
 */
type Outcome = 'saved' | 'discarded' | 'stayed';

export const openFixedDataNotSavedDialog = (notSaved: NotSaved): Promise<Outcome> =>
  openUntilAnswered(i18next.t('fixedDataLeaveError.title', 'Données fixes non enregistrées'), (answer) => (
    <FixedDataNotSavedDialog {...notSaved} onDone={answer} />
  ));

/**
 * The connection is checked first, so such a problem gets its own advice whatever the error's
 * class. A `Refusal` then brings its own text, and anything else the general one.
 */
export function saveErrorText(error: unknown): string {
  if (connectionProblemOf(error))
    return i18next.t('fixedDataSave.error', 'Non enregistré (connexion au serveur). Réessayez.');
  return error instanceof Refusal
    ? errorText(error)
    : i18next.t('fixedDataSave.errorGeneric', 'Non enregistré. Réessayez.');
}

function FixedDataNotSavedDialog(props: NotSaved & { onDone(outcome: Outcome): void }) {
  const { t } = useTranslation();
  // Starts with the caller's error and is replaced by that of the latest failed retry, so the
  // warning and the alert both follow the newest cause.
  const [error, setError] = useState(props.error);
  const [isRetrying, setRetrying] = useState(false);
  async function retry() {
    setRetrying(true);
    // Passing `setError` as the second handler turns a rejection into state. The await therefore
    // does not throw on a failed save, and the buttons are enabled again below.
    await props.retry().then(() => props.onDone('saved'), setError);
    setRetrying(false);
  }
  // Shown only while the record is open, since it warns about leaving it.
  const loss = connectionProblemOf(error)
    ? t(
        'fixedDataLeaveError.message',
        'Ce qui a été écrit dans les données fixes n’a pas pu être enregistré. Si vous quittez le dossier maintenant, ce texte sera perdu. Vérifiez la connexion au serveur et réessayez.',
      )
    : t(
        'fixedDataLeaveError.refused',
        'Ce qui a été écrit dans les données fixes n’a pas pu être enregistré. Si vous quittez le dossier maintenant, ce texte sera perdu.',
      );
  return (
    <Stack>
      <div>
        <Text fw={600}>{props.patientName}</Text>
        <Text>
          {props.canStay
            ? loss
            : t('fixedDataNotSaved.message', 'Ces textes n’ont pas pu être enregistrés dans son dossier.')}
        </Text>
      </div>
      {props.fields.map(({ typeId, name, text }) => (
        <div key={typeId}>
          <Title order={3}>{name}</Title>
          <VersionText text={text} />
        </div>
      ))}
      <Alert color="red">{saveErrorText(error)}</Alert>
      <Group justify="end" gap="sm">
        <Button variant="default" disabled={isRetrying} onClick={() => props.onDone('discarded')}>
          {props.canStay
            ? t('fixedDataLeaveError.leave', 'Quitter sans enregistrer')
            : t('fixedDataNotSaved.discard', 'Abandonner ces textes')}
        </Button>
        {props.canStay && (
          <Button variant="default" disabled={isRetrying} onClick={() => props.onDone('stayed')}>
            {t('fixedDataLeaveError.stay', 'Rester dans le dossier')}
          </Button>
        )}
        <Button data-autofocus loading={isRetrying} onClick={retry}>
          {t('ui.retry', 'Réessayer')}
        </Button>
      </Group>
    </Stack>
  );
}
