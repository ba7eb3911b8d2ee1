import { addMonths, daysBetween, localDay, parseMoment } from '../dates.ts';
import { monthsOn } from './card.ts';

export type AgeUnit = 'hour' | 'day' | 'week' | 'month' | 'year';

export interface Age {
  /** What one says of somebody so old: weeks and days of a newborn, months of a small child, years of an adult. */
  parts: { unit: AgeUnit; count: number }[];
  years: number;
  months: number;
  days: number;
}

const HOUR = 3_600_000;

/** Returns null without a birth date, or for one that is still to come. */
export function ageOf(birthDate: string | null | undefined, now = new Date()): Age | null {
  const born = parseMoment(birthDate);
  if (!birthDate || !born || born > now) return null;
  const birthday = localDay(born);
  const today = localDay(now);
  const total = monthsOn(birthday, today);
  const [years, months] = [Math.floor(total / 12), total % 12];
  const days = daysBetween(addMonths(birthday, total), today);
  const totalDays = daysBetween(birthday, today);
  const parts: [AgeUnit, number][] =
    totalDays < 1
      ? [['hour', Math.floor((now.getTime() - born.getTime()) / HOUR)]]
      : totalDays < 7
        ? [['day', totalDays]]
        : total < 1
          ? [
              ['week', Math.floor(totalDays / 7)],
              ['day', totalDays % 7],
            ]
          : total < 12
            ? [
                ['month', total],
                ['day', total < 6 ? days : 0],
              ]
            : years < 4
              ? [['month', total]]
              : [
                  ['year', years],
                  ['month', years < 18 ? months : 0],
                ];
  // A newborn is 0 hours old, but nobody is "5 years 0 months".
  const said = parts.filter(([, count], index) => index === 0 || count > 0);
  return { parts: said.map(([unit, count]) => ({ unit, count })), years, months, days };
}
