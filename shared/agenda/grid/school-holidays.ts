/*
 * Looks up the school holiday that a day falls in, from a fixed table of date ranges.
 */
import type { DayRange } from './periods.ts';

export interface SchoolHoliday extends DayRange {
  name: 'allSaints' | 'christmas' | 'carnival' | 'easter' | 'pentecost' | 'summer';
}

/** Luxembourg's school holidays, checked against the OpenHolidays list. Add the rows of each new school year. */
const periods: readonly SchoolHoliday[] = [
  { name: 'allSaints', first: '2025-11-01', last: '2025-11-09' },
  { name: 'christmas', first: '2025-12-20', last: '2026-01-04' },
  { name: 'carnival', first: '2026-02-14', last: '2026-02-22' },
  { name: 'easter', first: '2026-03-28', last: '2026-04-12' },
  { name: 'pentecost', first: '2026-05-23', last: '2026-05-31' },
  { name: 'summer', first: '2026-07-16', last: '2026-09-14' },
  { name: 'allSaints', first: '2026-10-31', last: '2026-11-08' },
  { name: 'christmas', first: '2026-12-19', last: '2027-01-03' },
  { name: 'carnival', first: '2027-02-06', last: '2027-02-14' },
  { name: 'easter', first: '2027-03-27', last: '2027-04-11' },
  { name: 'pentecost', first: '2027-05-29', last: '2027-06-06' },
  { name: 'summer', first: '2027-07-16', last: '2027-09-14' },
];

/**
 * Plain string comparison is enough, because zero-padded "YYYY-MM-DD" texts sort in date order.
 * Both ends count: "2025-11-09" still gives allSaints, "2025-11-10" gives undefined. So does a day
 * beyond the table's last row, which can't be told from a school day.
 */
export const schoolHolidayOn = (day: string): SchoolHoliday | undefined =>
  periods.find(({ first, last }) => first <= day && day <= last);
