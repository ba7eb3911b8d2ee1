import { asArray, parseJson } from '../json.ts';

/** The laboratory's own headings of a stored result, from its column `regibox_titles`. */
export const labTitles = (stored: string | null): string[] =>
  asArray(parseJson(stored)).filter((title) => typeof title === 'string');

/** The title that a stored document was given, else its laboratory's headings. */
export const documentTitle = (document: { title: string | null; regibox_titles: string | null }): string =>
  document.title || labTitles(document.regibox_titles).join(', ');
