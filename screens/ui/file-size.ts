/*
 * Formats a byte count for the user's locale, in steps of 1024.
 */
import { numberLocale } from '../data/numbers.ts';

/** A size in the user's language: "12 ko", "3,4 Mo". */
export function formatSize(bytes: number): string {
  // Kilobytes round up, so 1 byte shows as 1, not 0.
  const [value, unit] =
    bytes < 1024 ** 2
      ? [Math.ceil(bytes / 1024), 'kilobyte']
      : bytes < 1024 ** 3
        ? [bytes / 1024 ** 2, 'megabyte']
        : [bytes / 1024 ** 3, 'gigabyte'];
  return value.toLocaleString(numberLocale(), { style: 'unit', unit, maximumFractionDigits: 1 });
}
