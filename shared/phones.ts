/**
 * Normalises the phone numbers in a free text as `phone_clean` stores them: "352621123456,261234". Returns null if
 * there are none.
 */
export function normalizePhoneList(text: string | null | undefined): string | null {
  const numbers = (text ?? '').split(/[,;/]/).map((piece) => piece.replace(/\D/g, ''));
  return numbers.filter(Boolean).join(',') || null;
}

/** The numbers of a free text, each as its digits. */
export const splitPhoneDigits = (text: string | null | undefined): string[] =>
  normalizePhoneList(text)?.split(',') ?? [];

/** The digits of one number, without the prefix of Luxembourg. "+33" and "0033" are the same. */
export const stripLuxPhonePrefix = (phone: string | null | undefined): string =>
  (phone ?? '').replace(/\D/g, '').replace(/^00/, '').replace(/^352/, '');

/** The numbers of these texts, each once, as two of them are compared. */
export const phoneKeysOf = (...texts: (string | null | undefined)[]): string[] => [
  ...new Set(texts.flatMap(splitPhoneDigits).map(stripLuxPhonePrefix).filter(Boolean)),
];
