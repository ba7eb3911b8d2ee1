/*
 * Picks one of three sentences; without an answer it falls back to the one that names nobody.
 */
import type { TFunction } from 'i18next';
import { fullName } from '#shared/documents/people.ts';
import type { AnswerOf } from '../data/operations.ts';

/** Says what became of a card that is gone. */
export function removedText(t: TFunction, removed: AnswerOf<'get-deleted-patient'> | undefined): string {
  const name = removed && fullName(removed.card);
  // Asked before the name, since a merged card has one too and would otherwise pass for deleted.
  if (removed?.survivorId)
    return t('patients.merged', 'La fiche de {{name}} a été réunie avec une autre.', { name });
  return name
    ? t('patients.removedNamed', 'La fiche de {{name}} a été supprimée.', { name })
    : t('patients.missing', 'Ce patient n’a plus de fiche.');
}
