/*
 * Asks before taking an import back, and tells the caller once it is done. The returned ask opens
 * the question; only a yes sends the request, and only its success shows the message and runs
 * onUndone. After a no, the caller's page stays as it was.
 */
import { useTranslation } from 'react-i18next';
import { notifySuccess } from '../../data/notifications.ts';
import { useAction } from '../../data/operations.ts';
import { confirm } from '../../ui/pages/confirm.tsx';

/** Takes the import of a list back, once the user has agreed. */
export function useUndoList(onUndone?: () => void) {
  const { t } = useTranslation();
  const { mutate, isPending } = useAction('undo-person-list', {
    onSuccess() {
      notifySuccess(t('imports.undone', 'L’import est annulé.'));
      onUndone?.();
    },
  });
  const ask = async (id: string) => {
    const question = {
      title: t('personLists.undoTitle', 'Annuler cet import ?'),
      message: t('personLists.undoHint', 'Ce que quelqu’un a modifié depuis reste tel quel.'),
      yes: t('imports.undo', 'Annuler l’import'),
      no: t('personLists.keep', 'Le garder'),
    };
    if (await confirm(question)) mutate({ id });
  };
  return { ask, isPending };
}
