import { useTranslation } from 'react-i18next';
import { notifySuccess } from '../data/notifications.ts';
import { useAction } from '../data/operations.ts';
import { useRestartOffer } from './restart-offer.ts';

/** Takes a run back. After "replace everything", the data from before return with the next start. */
export function useUndo(onUndone?: () => void) {
  const { t } = useTranslation();
  const offerRestart = useRestartOffer();
  return useAction('undo-import', {
    async onSuccess({ needsRestart }, { period }) {
      if (needsRestart) return offerRestart();
      notifySuccess(
        period
          ? t('imports.periodUndone', 'Les éléments de cette période sont retirés.')
          : t('imports.undone', 'L’import est annulé.'),
      );
      onUndone?.();
    },
  });
}
