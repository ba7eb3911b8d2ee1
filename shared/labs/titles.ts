import { asArray, parseJson } from '../json.ts';

/** The laboratory's own headings of a stored result, from its column `regibox_titles`. */
export const labTitles = (stored: string | null): string[] =>
  asArray(parseJson(stored)).filter((title) => typeof title === 'string');
