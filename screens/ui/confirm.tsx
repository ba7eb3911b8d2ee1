import { modals } from '@mantine/modals';
import i18next from 'i18next';
import type { ReactNode } from 'react';

/** Asks before what can't be taken back: `if (await confirm({ title, message, yes: 'Supprimer' })) …` */
export function confirm(question: {
  title: string;
  message?: ReactNode;
  /** The deed itself as a verb, on the button. */
  yes: string;
  /** Nothing is lost by it, so the button isn't red. */
  isHarmless?: boolean;
}): Promise<boolean> {
  return new Promise((answer) => {
    modals.openConfirmModal({
      title: question.title,
      children: question.message,
      labels: { confirm: question.yes, cancel: i18next.t('ui.cancel', 'Annuler') },
      closeButtonProps: { 'aria-label': i18next.t('ui.close', 'Fermer') },
      confirmProps: { color: question.isHarmless ? undefined : 'red', 'data-autofocus': true },
      onConfirm: () => answer(true),
      onClose: () => answer(false),
    });
  });
}
