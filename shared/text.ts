/** The text in plain letters, so that "Käthe" is found as "Kathe", and "Kozłowski" as "Kozlowski". The case stays. */
export function removeDiacritics(text: string): string {
  if (isPlain.test(text)) return text;
  return removeAccents(text).replace(wholeLetters, (letter) => plainLetters[letter]!);
}

const removeAccents = (text: string): string => text.normalize('NFD').replace(combiningMarks, '');

// Searches fold every row's text, and most of it has nothing to fold.
const isPlain = /^[\p{ASCII}]*$/u;
const combiningMarks = /[\u0300-\u036f]/g;

/** What Unicode doesn't take apart, the joined letters of a PDF, and the marks that word processors put in. */
// biome-ignore format: small letters and capitals
const plainLetters: Record<string, string> = {
  ł: 'l', ø: 'o', đ: 'd', ð: 'd', þ: 'th', ħ: 'h', ı: 'i', ß: 'ss', œ: 'oe', æ: 'ae',
  ﬀ: 'ff', ﬁ: 'fi', ﬂ: 'fl', ﬃ: 'ffi', ﬄ: 'ffl', '’': "'", '\u00ad': '',
  Ł: 'L', Ø: 'O', Đ: 'D', Ð: 'D', Þ: 'Th', Ħ: 'H', ẞ: 'SS', Œ: 'Oe', Æ: 'Ae',
};
const wholeLetters = new RegExp(`[${Object.keys(plainLetters).join('')}]`, 'g');

/** The text without accents and in lower case, as searches compare it. */
export const fold = (text: string): string => removeDiacritics(text).toLowerCase();

/** For a key that is stored: "Weiß" becomes "weiß", as in the rows of earlier versions. */
export const foldForKey = (text: string): string => removeAccents(text).toLowerCase();

/** The folded words of a search. */
export const searchWords = (query: string): string[] => fold(query).split(/\s+/).filter(Boolean);

/** Sorts times, days and keys. Unlike `localeCompare`, it compares by character, and quickly. */
export const compareText = (one: string, other: string): number => Number(one > other) - Number(one < other);

/**
 * Reads a file's text. Declarations are often wrong, so the bytes decide: UTF-16 by its mark, UTF-8 if it is valid,
 * else Windows-1252.
 */
export function decodeText(bytes: Uint8Array): string {
  if (bytes[0] === 0xff && bytes[1] === 0xfe) return new TextDecoder('utf-16le').decode(bytes);
  if (bytes[0] === 0xfe && bytes[1] === 0xff) return new TextDecoder('utf-16be').decode(bytes);
  try {
    // As a stream, so that the start of a file may end in the middle of a character.
    return new TextDecoder('utf-8', { fatal: true }).decode(bytes, { stream: true });
  } catch {
    return new TextDecoder('windows-1252').decode(bytes);
  }
}
