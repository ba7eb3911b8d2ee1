/*
 * Pins down how `relativeTime` and `ageOf` word dates in French, seen from Monday 4 January 2027
 * at ten, just after a change of year.
 */
import i18next from 'i18next';
import { expect, test } from 'vitest';
import { ageOf, relativeTime } from './times.ts';

/**
 * No translations are loaded, so texts come from the default values written in the code.
 */
const t = await i18next.init({ lng: 'fr' });
/**
 * Without a zone this is local time, like the dates tested, so the distances between them hold in
 * other time zones.
 */
const now = Date.parse('2027-01-04T10:00:00');

// A different year alone doesn't add the year: 30 December 2026, five days back, goes without it,
// while 8 January 2026, 361 days back, shows it.
test.each([
  ['2026-12-30', 'mer. 30 déc.'],
  ['2026-01-08', 'jeu. 8 janv. 2026'],
  ['2027-01-07', 'jeudi'],
  ['2027-03-01', 'lun. 1 mars'],
  ['2028-01-04', 'mar. 4 janv. 2028'],
])('on 4 January 2027, a task for %s is for "%s"', (day, written) => {
  expect(relativeTime(`${day}T09:00:00`, now, t, { withTime: false })).toBe(written);
});

// Five days are still counted in days, whereas 20 November, 45 days back, is written as a date.
test.each([
  ['2026-12-30', '5 j'],
  ['2026-11-20', '20 nov.'],
  ['2026-01-08', '8 janv. 2026'],
])('on 4 January 2027, a task of %s has the age "%s"', (day, written) => {
  expect(ageOf(`${day}T09:00:00`, now, t)).toBe(written);
});
