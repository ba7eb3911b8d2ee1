/*
 * Turns the reason that holds up a billing into one translated sentence, with the French text as
 * the fallback.
 */
import i18next from 'i18next';
import { printedDay } from '#shared/dates.ts';
import type { SessionProblem } from '#shared/healthnet/sessions.ts';

/** Why sessions can't be billed to the CNS as they are. */
export function sessionProblemText(problem: SessionProblem): string {
  // The global instance instead of a hook, so plain code can call this; the language is the one
  // set at that moment.
  const { t } = i18next;
  if (problem.kind === 'accidentNumber')
    return t('healthNet.memo.blockAccidentNumber', 'La CNS demande d’abord le numéro de l’accident.');
  // Read after the accident case has returned.
  const date = printedDay(problem.date);
  if (problem.kind === 'sequence')
    return t('healthNet.memo.blockSequence', 'La séance {{acte}} du {{date}} doit être facturée d’abord.', {
      acte: problem.acte,
      date,
    });
  return problem.kind === 'outOfTitle'
    ? t('healthNet.memo.blockOutOfTitle', 'La séance du {{date}} est hors de la validité du titre.', { date })
    : t('healthNet.memo.blockTwoSameDay', 'Le patient a eu deux séances le {{date}}.', { date });
}
