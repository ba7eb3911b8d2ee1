/** The text without its accents, so that "Käthe" is found as "Kathe". The case stays. */
export function removeDiacritics(text: string): string {
  return isPlain.test(text) ? text : text.normalize('NFD').replace(combiningMarks, '');
}

// Searches fold every row's text, and most of it has nothing to fold.
const isPlain = /^[\p{ASCII}]*$/u;
const combiningMarks = /[\u0300-\u036f]/g;

/** The text without accents and in lower case, as searches compare it. */
export const fold = (text: string): string => removeDiacritics(text).toLowerCase();
