import { importTitle } from '#shared/imports/card.ts';
import { isPlaceholder } from '#shared/patients/matricule.ts';

/** The digits of a national number. Zeros, and other made-up numbers, say nothing. */
export function numberOf(written = ''): string {
  const digits = written.replace(/\D/g, '');
  return isPlaceholder(digits) ? '' : digits;
}

/** A title that cards here have, or none. */
export function titleOf(written: string | null = ''): string {
  const title = importTitle(written, '');
  return title === 'Madame' || title === 'Monsieur' ? title : '';
}

/** The texts that aren't empty. */
export const filled = (...texts: (string | null | undefined)[]): string[] =>
  texts.flatMap((text) => text || []);
