import type { ReactNode } from 'react';
import type { PrescriptionContent } from '#shared/prescriptions/pages.ts';
import type { Text } from '../data/text.ts';
import { extensionPoint, type Slot } from '../shell/extensions.tsx';
import type { ComposerState, StorePrescription } from './composer/store.ts';

/** The tabs of the composer. Each also needs a row in `historyActions`, which has its label and icon. */
export const composerTabs = extensionPoint<ComposerTab>();

/** Prints the composer's text or medicines as a letter, which it stores. */
export const letterDialogs = extensionPoint<Slot<LetterDialogProps>>();

export interface ComposerTab {
  key: ComposerState['tab'];
  /** The label of the print button. */
  printLabel: Text;
  isFilled(state: ComposerState): boolean;
  /** Something typed would be missing on paper. Leaving the tab's field may still take it. */
  isUnfinished?(state: ComposerState): boolean;
  /** Finishes what was chosen in the tab's field, so that F8 leads to an empty one. */
  finish?(state: ComposerState): Partial<ComposerState>;
  /** Edits the state of `useComposer(patientId)`. The field with `data-composer-focus` takes the focus. */
  editor: Slot<{ patientId: number }>;
  /** Stores and prints the tab's content, then empties it. */
  printDialog: Slot<ComposerDialogProps>;
}

export interface ComposerDialogProps {
  patientId: number;
  onClose(): void;
}

export interface LetterDialogProps extends ComposerDialogProps {
  content: PrescriptionContent;
  /** Stores the letter, and takes what it was made of out of the composer. */
  store: StorePrescription;
  /** What to know before it is printed. */
  notice: ReactNode;
}

/** Lets the doctor add the certificates that the prescription check needs. */
export const certificateDialogs = extensionPoint<Slot<{ onClose(): void }>>();

/** The kinds of prescription for which the doctor can set a default expiry; see `defaultExpiry`. */
export const documentExpirationTypes = extensionPoint<{ key: string; label: Text }>();
