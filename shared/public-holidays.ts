import { addDays, daysBetween } from './dates.ts';

/** The legal holidays of Luxembourg: those of a fixed date, and those that move with Easter. */
const fixedHolidays = ['01-01', '05-01', '05-09', '06-23', '08-15', '11-01', '12-25', '12-26'];
/** Easter Monday, Ascension and Whit Monday, in days after Easter Sunday. */
const movingHolidays = [1, 39, 50];

export function isPublicHoliday(day: string): boolean {
  return (
    fixedHolidays.includes(day.slice(5)) ||
    movingHolidays.includes(daysBetween(easterSunday(Number(day.slice(0, 4))), day))
  );
}

export const isSunday = (day: string): boolean => new Date(`${day}T12:00:00Z`).getUTCDay() === 0;

/** Computes Easter Sunday in the Gregorian calendar. */
function easterSunday(year: number): string {
  const century = Math.floor(year / 100);
  const moonShift = century - Math.floor(century / 4) - Math.floor((8 * century + 13) / 25);
  const age = (19 * (year % 19) + moonShift + 15) % 30;
  const lateMoon = age === 29 || (age === 28 && year % 19 > 10) ? 1 : 0;
  const fullMoon = addDays(`${year}-03-21`, age - lateMoon);
  const weekday = new Date(`${fullMoon}T12:00:00Z`).getUTCDay();
  return addDays(fullMoon, 7 - weekday);
}
