/*
 * Turns a failed attempt to open a patient in a dental program into a translated sentence. The
 * error code picks the sentence, and the program's label and the detail fill its gaps. Several
 * codes share a text where only the detail tells them apart.
 */
import i18next from 'i18next';
import {
  type ImagingLinkError,
  type ImagingLinkFailure,
  type ImagingProgram,
  imagingPrograms,
} from '#shared/imaging/programs.ts';

/** Says why a patient wasn't opened in a dental program. */
export function explainFailure(key: ImagingProgram, { errorCode, detail = '' }: ImagingLinkFailure): string {
  // Taken from the global instance, since a plain function can't call the translation hook. The
  // texts are built on each call, so they follow the language set at that moment.
  const { t } = i18next;
  const program = imagingPrograms[key].label;
  const notStarted = t('imagingLink.errors.notStarted', '{{program}} ne démarre pas ({{detail}}).', {
    program,
    detail,
  });
  const missing = t('imagingLink.errors.missing', '{{program}} : « {{detail}} » est introuvable.', {
    program,
    detail,
  });
  // The Record type demands an entry for each error code, so a new code without a text fails to
  // compile.
  const texts: Record<ImagingLinkError, string> = {
    'not-configured': t('imagingLink.errors.notConfigured', '{{program}} n’est pas réglé sur ce poste.', {
      program,
    }),
    'sifiledb-not-found': missing,
    'mailbox-not-found': missing,
    'vdds-ini-not-found': missing,
    'import-exe-not-found': missing,
    'dswin-not-found': missing,
    'bvs-not-found': t(
      'imagingLink.errors.notRegistered',
      '{{program}} n’est pas inscrit dans VDDS_MMI.INI.',
      {
        program,
      },
    ),
    'no-birthdate': t('imagingLink.errors.noBirthDate', '{{program}} demande une date de naissance.', {
      program,
    }),
    'no-name': t('imagingLink.errors.noName', 'Ce patient n’a pas de nom.'),
    'mailbox-write-failed': t(
      'imagingLink.errors.mailbox',
      'La demande n’a pas pu être écrite ({{detail}}).',
      {
        detail,
      },
    ),
    'sidexis-start-failed': notStarted,
    'import-start-failed': notStarted,
    'dswin-start-failed': notStarted,
    'import-failed': t('imagingLink.errors.refused', '{{program}} n’a pas ouvert ce patient : {{detail}}', {
      program,
      detail,
    }),
  };
  return texts[errorCode];
}
