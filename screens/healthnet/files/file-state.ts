/*
 * Turns a billing file and its memos into a badge colour and label. The file's own state decides
 * first, then the reply date together with the state worked out for each memo.
 */
import { useTranslation } from 'react-i18next';
import { memoState } from '#shared/healthnet/memo-state.ts';
import type { HealthNetFile, HealthNetMemo } from '#shared/healthnet/records.ts';

/** Where a billing file stands at the CNS. */
export function useFileState(
  file: HealthNetFile,
  memos: readonly HealthNetMemo[],
): { color: string; label: string } {
  const { t } = useTranslation();
  const states = memos.map((memo) => memoState(memo, file));
  const contested = states.filter(({ state }) => state === 'contested').length;
  if (file.state === 'rejected') return { color: 'red', label: t('healthNet.fileState.rejected', 'Rejeté') };
  if (file.state === 'queued')
    return { color: 'gray', label: t('healthNet.fileState.queued', 'En attente d’envoi') };
  // The reply may say nothing of some memos yet.
  if (!file.replyAt || (!contested && states.some(({ isPassedOver }) => isPassedOver))) {
    // A passed-over memo keeps the file blue even after a reply, unless another is contested: one
    // contested and one passed over skip this branch and show yellow with a count of 1.
    return {
      color: 'blue',
      label: file.ackAt
        ? t('healthNet.fileState.received', 'Reçu par la CNS')
        : t('healthNet.fileState.sent', 'Envoyé'),
    };
  }
  return contested
    ? {
        color: 'yellow',
        label: t('healthNet.fileState.contested', 'Contestés : {{count}}', { count: contested }),
      }
    : { color: 'green', label: t('healthNet.fileState.accepted', 'Accepté') };
}
