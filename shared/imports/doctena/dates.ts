import { importDay } from '../values.ts';

/** "1985-03-07" or "7/3/1985" as the first. A day that its month lacks is no birth date. */
export function toIsoBirthDate(value: string | null | undefined): string | null {
  const text = (value ?? '').trim();
  return /^(\d{4}-\d{2}-\d{2}|\d{1,2}[./]\d{1,2}[./]\d{4})$/.test(text) ? importDay(text) : null;
}

/** Whether somebody may have mistyped one for the other: day and month exchanged, or one part wrong. */
export function birthDatesLikelySame(
  one: string | null | undefined,
  other: string | null | undefined,
): boolean {
  if (!one || !other) return false;
  const [year, month, day] = one.split('-');
  const parts = other.split('-');
  if (year === parts[0] && month === parts[2] && day === parts[1]) return true;
  return [year, month, day].filter((part, index) => part === parts[index]).length >= 2;
}

/** How a birth date may stand in an e-mail address. */
export function birthDateDigitPatterns(date: string): string[] {
  const [year = '', month = '', day = ''] = (toIsoBirthDate(date) ?? '').split('-');
  return year ? [`${day}${month}${year}`, `${year}${month}${day}`, `${day}${month}${year.slice(2)}`] : [];
}
