import { dateInWords } from '../data/date-words.ts';

/** "novembre 2026" for "2026-11". */
export const monthName = (period: string): string =>
  dateInWords(new Date(`${period.slice(0, 7)}-01T12:00`), { month: 'long', year: 'numeric' });
