import { recordKinds } from './kinds.ts';

/** One document of a patient's record, as lists offer it. */
export interface ListedDocument {
  id: number;
  /** For a letter to several colleagues, whose copies differ only in the address: the id of this one's recipient. */
  addressee?: number;
  /** As it is stored. */
  date: string | null;
  title: string;
  /** The ending of its file, without the dot. */
  extension: string;
}

export interface PatientDocumentGroup {
  /** "files", "invoices", "devis" or a kind of `recordKinds`. */
  kind: string;
  labelKey: string;
  count: number;
  documents: ListedDocument[];
}

const LONGEST_TITLE = 80;

/** Names a document after the first of its texts that says something, without tags and on one short line. */
export function documentTitleOf(
  kind: keyof typeof recordKinds,
  texts: readonly (string | null | undefined)[],
): string {
  const plain = texts.map((text) =>
    (text ?? '')
      .replace(/<[^>]*>/g, ' ')
      .replace(/\s+/g, ' ')
      .trim(),
  );
  const letters = [...(plain.find(Boolean) ?? recordKinds[kind].title)];
  return letters.length > LONGEST_TITLE
    ? `${letters.slice(0, LONGEST_TITLE - 1).join('')}…`
    : letters.join('');
}
