import { modals } from '@mantine/modals';
import i18next from 'i18next';
import type { KeyboardEvent, ReactNode } from 'react';
import { expectAnswer } from './awaited-page.ts';
import { UNSEEN_MS } from './impatient-enter.ts';

/**
 * Asks before what can't be undone: `if (await confirm({ title, message, yes: 'Supprimer' })) …`
 * The focus starts on the safe answer, so that a stray Enter loses nothing.
 */
export function confirm(question: {
  title: string;
  message?: ReactNode;
  /** What the confirming button does: a verb. */
  yes: string;
  /** What the other button does, where "Annuler" could be misread. */
  no?: string;
  /** Nothing can be lost: the confirming button has the focus and isn't red. */
  isHarmless?: boolean;
  /** It follows another action, whose button may be pressed twice: in its first second, no key confirms it. */
  comesByItself?: boolean;
  /** Takes the question back. The answer is no. */
  signal?: AbortSignal;
}): Promise<boolean> {
  const focused = { 'data-autofocus': true };
  let shownAt: number | undefined;
  const seenFirst = {
    onFocus() {
      shownAt ??= performance.now();
    },
    onKeyDown(event: KeyboardEvent) {
      const isUnseen = event.repeat || performance.now() < shownAt! + UNSEEN_MS;
      if (['Enter', ' '].includes(event.key) && isUnseen) event.preventDefault();
    },
  };
  expectAnswer();
  return new Promise((answer) => {
    const id = modals.openConfirmModal({
      title: question.title,
      children: question.message,
      labels: { confirm: question.yes, cancel: question.no ?? i18next.t('ui.cancel', 'Annuler') },
      closeButtonProps: { 'aria-label': i18next.t('ui.close', 'Fermer') },
      groupProps: { gap: 'sm' },
      confirmProps: {
        ...(question.isHarmless ? focused : { color: 'red' }),
        ...(question.comesByItself && seenFirst),
      },
      cancelProps: question.isHarmless ? {} : focused,
      onConfirm: () => answer(true),
      onClose: () => answer(false),
    });
    question.signal?.addEventListener('abort', () => {
      // A question that isn't drawn yet closes without telling.
      answer(false);
      modals.close(id);
    });
  });
}
