/*
 * Asks whether to restart now and sends the restart only after a yes. The hook returns the
 * function that asks, so the caller decides when; after a no, the old data wait for the next
 * start.
 */
import { useTranslation } from 'react-i18next';
import { useAction } from '../data/operations.ts';
import { confirm } from '../ui/pages/confirm.tsx';

/** Offers the restart that brings back the data from before an import. */
export function useRestartOffer(): () => Promise<void> {
  const { t } = useTranslation();
  const restart = useAction('restart-application');
  return async () => {
    const question = {
      title: t('imports.restartTitle', 'Redémarrer Vuzo maintenant ?'),
      message: t('imports.restartHint', 'Les données d’avant l’import reviennent au prochain démarrage.'),
      yes: t('imports.restart', 'Redémarrer'),
      isHarmless: true,
    };
    if (await confirm(question)) restart.mutate({});
  };
}
