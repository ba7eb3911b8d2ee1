import type { PageContext } from '#shared/documents/pages/context.ts';
import type { LetterDoctorRecipient } from '#shared/records/letter-recipients.ts';
import { extensionPoint } from '../shell/extensions.tsx';

/** A way other than paper by which a letter reaches colleagues of the directory. */
export const letterDeliveries = extensionPoint<LetterDelivery>();

export interface LetterDelivery {
  name: string;
  /** A hook: the doctor can use it. */
  useIsReady(): boolean;
  /**
   * A hook: sends letters, and returns pages that must reach a colleague on paper. Rejects with the names of those who
   * didn't get theirs; the next attempt sends only these.
   */
  useSend(): (letter: SentLetter) => Promise<EnclosedPage[]>;
}

export interface SentLetter {
  /** The stored letter. It notes who has it. */
  id: number;
  /** The same however often the letter is sent, printed or saved. */
  key: string;
  context: PageContext;
  text: string;
  /** Each with the page that is addressed to him. */
  letters: { colleague: LetterDoctorRecipient; html: string }[];
}

export interface EnclosedPage {
  html: string;
  /** Tells what the page would have said. */
  onPrintFailed(error: Error): void;
}
