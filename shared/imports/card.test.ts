/*
 * Pins how written countries resolve: by letters, by name, or unchanged if unknown.
 */
import { expect, test } from 'vitest';
import { countryOf } from './card.ts';

test.each([
  ['L', 'Luxembourg'],
  ['lu', 'Luxembourg'],
  ['Luxemburg', 'Luxembourg'],
  ['CL', 'Chili'],
  ['Atlantis', 'Atlantis'],
])('the country "%s" is %s', (written, country) => {
  expect(countryOf(written)).toBe(country);
});
