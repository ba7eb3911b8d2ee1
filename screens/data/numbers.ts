import i18next from 'i18next';
import { writeNumber } from '#shared/numbers.ts';

/** Not every browser knows Luxembourgish numbers, which are written like German ones. */
export const numberLocale = (): string => (i18next.language === 'lb' ? 'de' : i18next.language);

export const formatNumber = (value: number, most: number, least = 0): string =>
  writeNumber(value, numberLocale(), most, least);
