import type { DayRange } from './periods.ts';

export interface SchoolHoliday extends DayRange {
  name: 'allSaints' | 'christmas' | 'carnival' | 'easter' | 'pentecost' | 'summer';
}

/**
 * Sample data: these dates haven't been checked against the calendar of the Ministry of Education, and the screen calls
 * them indicative. To load the real list, replace the rows and add those of each new school year.
 */
const periods: readonly SchoolHoliday[] = [
  { name: 'allSaints', first: '2026-10-31', last: '2026-11-08' },
  { name: 'christmas', first: '2026-12-19', last: '2027-01-03' },
  { name: 'carnival', first: '2027-02-06', last: '2027-02-14' },
  { name: 'easter', first: '2027-03-27', last: '2027-04-11' },
  { name: 'pentecost', first: '2027-05-29', last: '2027-06-06' },
  { name: 'summer', first: '2027-07-16', last: '2027-09-14' },
];

export const schoolHolidayOn = (day: string): SchoolHoliday | undefined =>
  periods.find(({ first, last }) => first <= day && day <= last);
