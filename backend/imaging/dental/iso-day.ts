/*
 * Turns a written day into ISO form, reading slashes and dots as day first; text after the day is
 * dropped.
 */
import { isDay } from '#shared/dates.ts';

/** "15/03/1985", "15.03.1985", "1985-03-15" and "19850315" as "1985-03-15". */
export function isoDay(text: string): string | null {
  const [, day, month, year] = /^(\d\d)[/.](\d\d)[/.](\d{4})/.exec(text) ?? [];
  // Text of neither shape passes through unchanged, so isDay has the last word.
  const iso = year ? `${year}-${month}-${day}` : text.replace(/^(\d{4})-?(\d\d)-?(\d\d).*/, '$1-$2-$3');
  return isDay(iso) ? iso : null;
}
