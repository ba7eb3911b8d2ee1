import { countries, findCountry } from '#shared/countries.ts';
import { importTitle } from '#shared/imports/card.ts';
import { isPlaceholder } from '#shared/patients/matricule.ts';

/** The digits of a national number. Zeros, and other made-up numbers, say nothing. */
export function numberOf(written = ''): string {
  const digits = written.replace(/\D/g, '');
  return isPlaceholder(digits) ? '' : digits;
}

/** "L", "LU", "Luxemburg" and "luxembourg" are one country; what isn't known stays as it is written. */
export const countryOf = (written = ''): string =>
  (
    countries.find(({ postalPrefix }) => postalPrefix === written.trim().toUpperCase()) ??
    findCountry(written)
  )?.nameFr ?? written;

/** A title that cards here have, or none. */
export function titleOf(written = ''): string {
  const title = importTitle(written, '');
  return title === 'Madame' || title === 'Monsieur' ? title : '';
}

/** The texts that aren't empty. */
export const filled = (...texts: (string | undefined)[]): string[] => texts.flatMap((text) => text || []);
