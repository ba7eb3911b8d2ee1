import { flushSync } from 'react-dom';
import { composerOf } from '../../prescriptions/composer/store.ts';
import type { ActionHost } from '../../record/extension-points.ts';

/** Makes the composer's text a letter, and puts the caret in it. Printing then leads to the recipients. */
export function startLetter({ doctor, patientId }: ActionHost): void {
  flushSync(() => composerOf(doctor, patientId).set({ tab: 'text', isLetter: true }));
  // The menu that ran the action gives the focus back to its button first.
  setTimeout(() => document.querySelector<HTMLElement>('[data-current] [data-composer-focus]')?.focus(), 50);
}
