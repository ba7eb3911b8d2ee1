import type { ListProblem } from '#shared/reference/entries.ts';

/** The entries of a list's file. They are only of use if there are no problems. */
export interface Parsed<Entry> {
  entries: Entry[];
  problems: ListProblem[];
}

export const fileProblem = (rule: ListProblem['rule']): Parsed<never> => ({
  entries: [],
  problems: [{ row: 0, column: '', value: '', rule }],
});

/** Returns null if the bytes are not UTF-8. */
export function decodeUtf8(bytes: Uint8Array): string | null {
  try {
    return new TextDecoder('utf-8', { fatal: true }).decode(bytes);
  } catch {
    return null;
  }
}

/** The official downloads are in Latin script, unless an editor has saved them as UTF-8 since. */
export const decodeLatin = (bytes: Uint8Array, encoding: 'latin1' | 'iso-8859-15'): string =>
  decodeUtf8(bytes) ?? new TextDecoder(encoding).decode(bytes);

/** The lines that aren't blank, with their numbers. */
export const numberedLines = (text: string) =>
  text.split(/\r?\n/).flatMap((line, index) => (line.trim() ? { line, row: index + 1 } : []));
