import { localDay } from '../dates.ts';
import { isCheckedRealMatricule, wrongCheckDigits } from './matricule.ts';

export interface MatriculeCheck {
  /** What is wrong so far; null for an empty field and for a whole, valid number. */
  issue: 'year' | 'month' | 'day' | 'length' | 'checkDigits' | 'checkCard' | null;
  /** The positions of the digits that can't stay as they are. */
  wrongDigits: number[];
}

/** Validates a matricule while it is typed: a prefix passes as long as it can still become valid. */
export function checkMatricule(typed: string, today = localDay()): MatriculeCheck {
  const digits = typed.replace(/\D/g, '');
  if (!digits) return { issue: null, wrongDigits: [] };
  const part = checkMatriculeDate(digits, today);
  if (part)
    return { issue: part, wrongDigits: positions[part].filter((position) => position < digits.length) };
  if (digits.length !== 13) return { issue: 'length', wrongDigits: [] };
  if (isCheckedRealMatricule(digits)) return { issue: null, wrongDigits: [] };
  const wrongDigits = wrongCheckDigits(digits);
  return { issue: wrongDigits.length ? 'checkDigits' : 'checkCard', wrongDigits };
}

const positions = { year: [0, 1, 2, 3], month: [4, 5], day: [6, 7] };

/** The part of the birth date that no person living today can have. Old numbers have months and days of 00. */
export function checkMatriculeDate(digits: string, today: string): 'year' | 'month' | 'day' | null {
  const [year, month, day] = [digits.slice(0, 4), digits.slice(4, 6), digits.slice(6, 8)];
  const [thisYear, thisMonth, thisDay] = today.split('-') as [string, string, string];
  if (!canBecome(year, 1900, Number(thisYear))) return 'year';
  if (!canBecome(month, 0, year === thisYear ? Number(thisMonth) : 12)) return 'month';
  const isThisMonth = year === thisYear && month === thisMonth;
  const daysOfMonth = month === '00' ? 31 : new Date(Number(year), Number(month), 0).getDate();
  return canBecome(day, 0, isThisMonth ? Number(thisDay) : daysOfMonth) ? null : 'day';
}

/** True when a number of the range, written in full, begins with what is typed. */
function canBecome(typed: string, first: number, last: number): boolean {
  const length = first === 0 ? 2 : 4;
  for (let number = first; number <= last; number++) {
    if (String(number).padStart(length, '0').startsWith(typed)) return true;
  }
  return false;
}
