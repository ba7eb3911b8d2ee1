import { recordKinds } from './kinds.ts';

/** One document of a patient's record, as lists offer it. */
export interface ListedDocument {
  id: number;
  /**
   * Tells the copies of one document apart: the recipient's id for a letter to several colleagues, 2 for the employer's
   * copy of a sick leave. The copy without it is the patient's.
   */
  addressee?: number;
  /** As it is stored. */
  date: string | null;
  title: string;
  /** The ending of its file, without the dot. */
  extension: string;
  /** A later lab result says all that this one does. */
  isReplaced?: boolean;
}

export interface PatientDocumentGroup {
  /** "files", "invoices", "devis" or a kind of `recordKinds`. */
  kind: string;
  labelKey: string;
  count: number;
  documents: ListedDocument[];
}

const LONGEST_TITLE = 80;

/**
 * Names a document after the first of its texts that says something, without tags and on one short line. `copyFor` stands
 * at the end, which a file name must not lose.
 */
export function documentTitleOf(
  kind: keyof typeof recordKinds,
  texts: readonly (string | null | undefined)[],
  copyFor = '',
): string {
  const ending = copyFor && ` – ${copyFor}`;
  const room = Math.max(LONGEST_TITLE - ending.length, 20);
  const plain = texts.map((text) =>
    (text ?? '')
      .replace(/<[^>]*>/g, ' ')
      .replace(/\s+/g, ' ')
      .trim(),
  );
  const letters = [...(plain.find(Boolean) ?? recordKinds[kind].title)];
  const text = letters.length > room ? `${letters.slice(0, room - 1).join('')}…` : letters.join('');
  return text + ending;
}
