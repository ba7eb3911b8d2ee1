/*
 * Converts days between the dashed form, the compact HL7 form and the printed one.
 */
import { printedDay } from '#shared/dates.ts';

/** "2026-12-27" as "20261227". */
export const compactDay = (day: string): string => day.replaceAll('-', '');

/** "20261227…", or "2026-12-27", as "27/12/2026". What is neither stays. */
export function printedHl7Day(text: string | undefined): string {
  // The closing `.*` drops the time: "20261227143000" becomes "2026-12-27". Undefined becomes an
  // empty string.
  const day = (text ?? '').replace(/^(\d{4})(\d\d)(\d\d).*$/, '$1-$2-$3');
  return printedDay(day) || day;
}
