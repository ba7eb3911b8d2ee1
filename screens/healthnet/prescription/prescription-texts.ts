/*
 * Turns problem codes, title warnings, deadlines and stored send errors into sentences for the
 * user. The functions call i18next directly instead of the React hook, so they also work outside
 * components, and they look up the text on each call. Those that may have nothing to say return
 * undefined or null, which lets a caller pass the result straight on to a field or an alert.
 */
import i18next from 'i18next';
import { printedDay } from '#shared/dates.ts';
import type { CourseState } from '#shared/healthnet/course-state.ts';
import type { TitleWarning } from '#shared/healthnet/title-warnings.ts';
import type { OrdonnanceProblem } from '#shared/healthnet/validation.ts';
import { Refusal } from '../../data/bridge.ts';
import { errorText } from '../../data/refusals.ts';
import { type Text, text } from '../../data/text.ts';

/**
 * Built once on loading, so it holds keys with their French text and leaves translating to
 * problemText. The Record type makes a new problem without a text fail to compile.
 */
const problems: Record<OrdonnanceProblem, Text> = {
  scan: text('healthNet.validation.scan', 'Scannez l’ordonnance : la CNS la demande.'),
  matricule: text('healthNet.validation.matricule', 'Il manque le matricule sur la fiche du patient.'),
  required: text('healthNet.validation.required', 'À compléter'),
  future: text('healthNet.validation.future', 'Cette date est dans le futur.'),
  prescriberCode: text(
    'healthNet.validation.prescriberCode',
    'Commencez par le code du prescripteur, et vérifiez ses 8 chiffres.',
  ),
  accidentRequired: text('healthNet.validation.accidentRequired', 'Indiquez le numéro ou la date.'),
  accidentNumber: text(
    'healthNet.validation.accidentNumber',
    'Ce numéro est formé de la lettre U ou L et de 9 chiffres.',
  ),
  pathologies: text('healthNet.validation.pathologies', 'Indiquez au moins une pathologie.'),
  pathologiesMax: text('healthNet.validation.pathologiesMax', 'La CNS n’en admet pas autant.'),
  actes: text('healthNet.validation.actes', 'Indiquez au moins un acte.'),
  titre: text(
    'healthNet.validation.titre',
    'Ce numéro commence par DIE, suivi de 8 chiffres et de 4 chiffres ou lettres.',
  ),
  titreDates: text('healthNet.validation.titreDates', 'Indiquez la fin de validité, qui suit le début.'),
};

/**
 * Undefined passes through, so a field without a problem can hand in its empty error as it is.
 */
export function problemText(problem: OrdonnanceProblem | undefined): string | undefined {
  const found = problem && problems[problem];
  return found && i18next.t(found.key, found.french);
}

export function warningText(warning: TitleWarning): string {
  const { t } = i18next;
  // There is no default case: with strict null checks, a new kind of warning without a text here
  // fails to compile.
  switch (warning.kind) {
    case 'initialAlready':
      return t(
        'healthNet.warnings.initialAlready',
        '{{code}} : un traitement initial a déjà commencé le {{date}}, il y a moins de 36 mois.',
        { code: warning.pathology, date: printedDay(warning.date) },
      );
    case 'extensionMax':
      // One and two have sentences of their own, since the number is written out in words. Any max
      // other than 1 gets the sentence for two.
      return warning.max === 1
        ? t('healthNet.warnings.extensionMaxOne', '{{code}} : un seul prolongement est possible.', {
            code: warning.pathology,
          })
        : t('healthNet.warnings.extensionMaxTwo', '{{code}} : deux prolongements au plus sont possibles.', {
            code: warning.pathology,
          });
    case 'extensionWithoutInitial':
      return t(
        'healthNet.warnings.extensionWithoutInitial',
        '{{code}} : aucun traitement initial ne précède ce prolongement.',
        { code: warning.pathology },
      );
    case 'extensionLate':
      return t('healthNet.warnings.extensionLate', '{{code}} : le délai du prolongement est dépassé.', {
        code: warning.pathology,
      });
    case 'treatmentRunning':
      return t('healthNet.warnings.treatmentRunning', 'Un autre traitement est en cours : {{titre}}.', {
        titre: warning.titre,
      });
  }
}

/** Until when the title must be asked for, once that is near. */
export function deadlineText({ deadline }: CourseState): string | null {
  // With 15 days left nothing is said; with 14 the text appears. A deadline that has passed is
  // below 14 too and goes on to the cases below.
  if (!deadline || deadline.daysLeft > 14) return null;
  if (deadline.daysLeft === 0)
    return i18next.t('healthNet.ordonnance.deadlineToday', 'Dernier jour pour demander le titre');
  // Zero has been dealt with above, so -1 says that the deadline has passed and 1 that one day is
  // left.
  return deadline.daysLeft < 0
    ? i18next.t('healthNet.ordonnance.deadlinePassed', 'Le délai de demande est dépassé')
    : i18next.t('healthNet.ordonnance.deadlineLeft', 'Encore {{days}} j pour demander le titre', {
        days: deadline.daysLeft,
      });
}

/**
 * Stricter than deadlineText: from 14 to 8 days there is a text but no urgency. The last day and a
 * passed deadline, such as -3, are urgent too.
 */
export const isUrgent = ({ deadline }: CourseState): boolean => !!deadline && deadline.daysLeft <= 7;

/** Why a request hasn't left, or was rejected as a file: then the CNS's reason stands on the lines after the first. */
export function sendErrorText(error: string | null): string | null {
  if (!error) return null;
  // The first line carries the code, the others are plain text to be shown as they are.
  const [first = '', ...told] = error.split('\n');
  // 'healthnet:fileRejected' followed by lines A and B gives the translated sentence with A and B
  // below it. It returns here because the last sentence of this function, 'not yet sent', would be
  // wrong for a rejected file.
  if (first === 'healthnet:fileRejected')
    return [i18next.t('healthNet.ordonnance.fileRejected', 'La CNS a rejeté le fichier.'), ...told].join(
      '\n',
    );
  // 'healthnet:x:y' gives the code x and the detail y; without a third part the detail is ''.
  const [, code, detail = ''] = first.split(':');
  // A code of our own is worded like any other refusal. Another error has no translation, so its
  // first line is added in brackets to a general sentence.
  const reason = first.startsWith('healthnet:')
    ? errorText(new Refusal(`healthnet:${code}`, { detail }))
    : `${i18next.t('healthNet.errors.generic', 'La demande n’a pas pu être préparée.')} (${first})`;
  return i18next.t('healthNet.ordonnance.sendError', 'Pas encore envoyée : {{reason}}', { reason });
}
