import { countries, findCountry } from '../countries.ts';
import { completeMatricule, isPlaceholder } from '../patients/matricule.ts';
import { type Cell, valueText } from './values.ts';

/* Fields of a person's card that other programs write in their own ways. */

/** The number, if it is one of a real person. Else the card is given one of its own. */
export function importNumber(written: string): { matricule: string | null; noMatricule: boolean } {
  const matricule = completeMatricule(written);
  const isReal = /^\d{13}$/.test(matricule) && !isPlaceholder(matricule);
  return { matricule: isReal ? matricule : null, noMatricule: !isReal };
}

/** Each number once, the best first. */
export const importPhones = (cells: readonly Cell[]): string =>
  [...new Set(cells.map(valueText).filter(Boolean))].join(', ');

/** "Madame", "Monsieur", or another title as it was written. `sex` is "M", "F" or neither. */
export function importTitle(written: Cell, sex: string): string {
  const title = valueText(written);
  if (/^(mme|madame|mademoiselle|mlle)\.?$/i.test(title)) return 'Madame';
  if (/^(m|mr|monsieur)\.?$/i.test(title)) return 'Monsieur';
  return title || (sex === 'F' ? 'Madame' : sex === 'M' ? 'Monsieur' : '');
}

/** Without "L-", which some write before it. */
export const importPostalCode = (value: Cell): string => valueText(value).replace(/^[A-Z]{1,3}-(?=\d)/i, '');

/** The country whose letters stand before the postal code: "D-54290". Empty without any. */
export function countryOfPostalCode(postalCode: Cell): string {
  const [, prefix] = /^([A-Z]{1,3})-(?=\d)/i.exec(valueText(postalCode)) ?? [];
  return countries.find(({ postalPrefix }) => postalPrefix === prefix?.toUpperCase())?.nameFr ?? '';
}

/** The same for a new card. Without letters it is Luxembourg, which has no codes of five digits. */
export const importCountry = (postalCode: Cell): string =>
  countryOfPostalCode(postalCode) || (/^\d{5}(?!\d)/.test(valueText(postalCode)) ? '' : 'Luxembourg');

/** "LUXEMBOURG" as "Luxembourg". */
export const capitalised = (text: string): string =>
  text.toLowerCase().replace(/(^|[\s'’-])(\p{L})/gu, (_, before, letter) => before + letter.toUpperCase());

/** "12a, rue Haute" without a number of its own begins with the house number. */
export function importAddress(address: string, houseNumber = ''): Record<'address' | 'houseNumber', string> {
  const [, number, street] = (!houseNumber && /^(\d+\s?[a-z]?)\s*,\s*(.+)$/is.exec(address)) || [];
  return number ? { address: street!.trim(), houseNumber: number } : { address, houseNumber };
}

/** "L", "LU", "Luxemburg" and "luxembourg" are one country; what isn't known stays as it is written. */
export const countryOf = (written = ''): string =>
  // "CL" is Chile, though Sri Lanka has these letters before its postal codes.
  (
    findCountry(written) ??
    countries.find(({ postalPrefix }) => postalPrefix === written.trim().toUpperCase())
  )?.nameFr ?? written;
