import i18next from 'i18next';
import { writeNumber } from '#shared/numbers.ts';

/** Not every browser knows Luxembourgish numbers, which are written like German ones. */
export const numberLocale = (): string => (i18next.language === 'lb' ? 'de' : i18next.language);

/** Writes a number in the user's language, with so many decimals at most and at least. */
export const formatNumber = (value: number, most = 0, least = 0): string =>
  writeNumber(value, numberLocale(), most, least);

/** A count beside amounts, which are written the French way in every language: "12 345", with non-breaking spaces. */
export const shownCount = (count: number): string => String(count).replace(/\B(?=(\d{3})+$)/g, '\u202f');
