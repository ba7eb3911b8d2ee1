/*
 * Checks how a single address line is split when no other field is given.
 */
import { expect, test } from 'vitest';
import { addressFields } from './address.ts';

// A house number has at most three digits, so 1900 stays in the street.
test.each([
  ['12b, rue de la Gare, L-4000 Esch-sur-Alzette', ['12b', 'rue de la Gare', '4000', 'Esch-sur-Alzette']],
  ['12 rue de la Gare', ['12', 'rue de la Gare']],
  ['Hauptstrasse 14 a', ['14 a', 'Hauptstrasse']],
  ['rue 1900', [undefined, 'rue 1900']],
  ['place du 1er Mai', [undefined, 'place du 1er Mai']],
])('the address "%s" has its fields', (line, [houseNumber, address, postalCode, city]) => {
  expect(addressFields({ address: line })).toEqual({ houseNumber, address, postalCode, city });
});
