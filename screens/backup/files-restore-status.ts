/*
 * Reads the state of a doctor's files restore and puts its end into words, for both the header
 * indicator and the panel. The query's answer goes through unwrap, which gives its two possible
 * shapes one form; isActive then decides how long to keep polling, and filesRestoreOutcome is
 * meant for a job that is done.
 */
import type { TFunction } from 'i18next';
import { type AnswerOf, useAnswer } from '../data/operations.ts';

export type FilesRestoreStatus = AnswerOf<'restore-files-by-seed'>;

/** Changes are announced. A window without that doctor open doesn't hear them, so it also asks while a job is active. */
export function useFilesRestoreStatus(doctorCode: string | null) {
  // The empty code only satisfies the input's type: with a null doctor the query is disabled.
  const { data } = useAnswer(
    'get-files-restore-status',
    { doctorCode: doctorCode ?? '', includeRestoreNotice: true },
    {
      enabled: doctorCode !== null,
      // state.data is the raw answer, so it is unwrapped here too. Returning false ends the
      // polling.
      refetchInterval: ({ state }) => (isActive(unwrap(state.data).status) ? 3000 : false),
    },
  );
  return unwrap(data);
}

/**
 * The answer is either an object with the cancelledRestore notice or the bare status. The first
 * test matters because "in" throws on null or undefined.
 */
const unwrap = (answer: AnswerOf<'get-files-restore-status'> | undefined) =>
  answer && 'cancelledRestore' in answer ? answer : { status: answer ?? null, cancelledRestore: false };

/**
 * A failed job counts as active, so it is still polled and stays visible while it may be retried.
 */
export const isActive = (status: FilesRestoreStatus | null): boolean =>
  status !== null && status.state !== 'done';

/**
 * The checks go from nothing to restore, to an empty backup, to the counts; the first that matches
 * gives the message.
 */
export function filesRestoreOutcome(
  { total, restored, failed, missing, lastError }: FilesRestoreStatus,
  t: TFunction,
) {
  const warning = (message: string) => ({ isGood: false, message });
  if (total === 0)
    return warning(t('filesRestore.noFilesMessage', 'Ce médecin n’a aucun document à restaurer.'));
  if (lastError === 'empty_listing')
    return warning(
      t(
        'filesRestore.emptyListingMessage',
        'Cette sauvegarde ne contient aucun document : seule la base de données y était sauvegardée.',
      ),
    );
  if (lastError === 'empty_seed')
    return warning(
      t('filesRestore.emptySeedMessage', 'Rien n’a été sauvegardé sous cette phrase de récupération.'),
    );
  const done = t('filesRestore.doneMessage', 'Documents restaurés : {{restored}}.', { restored });
  // With 95 restored, 2 failed and 3 missing, this is 5, and the message becomes a warning that
  // names both 95 and 5.
  const problems = failed + missing;
  if (!problems) return { isGood: true, message: done };
  return warning(
    `${done} ${t('filesRestore.doneProblemsMessage', 'Absents de la sauvegarde ou endommagés : {{problems}}.', { problems })}`,
  );
}

export const cancelledRestoreText = (t: TFunction): string =>
  t(
    'filesRestore.cancelledRestore',
    'La restauration n’a pas abouti. Les données d’avant sont toujours en place ; vous pouvez la recommencer.',
  );
