/*
 * Checks in French how an entry's start and end are worded when it ends on its first day, on a
 * later one, or at midnight.
 */
import i18next from 'i18next';
import { expect, test } from 'vitest';
import { instantAt } from '#shared/agenda/grid/wall-clock.ts';
import '../data/text.ts';
import { timesText } from './day-texts.ts';

// Midnight belongs to the day before, so the 31st at minute 0 becomes the 30th, 24:00.
test.each([
  ['2026-12-29', 965, 'Mardi 29 décembre 2026, 15:00 – 16:05'],
  ['2027-01-03', 965, 'Mardi 29 décembre 2026, 15:00 – dimanche 3 janvier 2027, 16:05'],
  ['2026-12-30', 0, 'Mardi 29 décembre 2026, 15:00 – 00:00'],
  ['2026-12-31', 0, 'Mardi 29 décembre 2026, 15:00 – mercredi 30 décembre 2026, 24:00'],
])('an entry that ends on %s at minute %i', async (lastDay, minute, text) => {
  await i18next.changeLanguage('fr');
  expect(timesText({ startAt: instantAt('2026-12-29', 900), endAt: instantAt(lastDay, minute) })).toBe(text);
});
