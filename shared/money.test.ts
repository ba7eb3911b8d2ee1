/*
 * Pins how amounts are read, written and calculated as whole cents.
 */
import { expect, test } from 'vitest';
import { cents, dividedBy, euros, times } from './money.ts';

// A text is cut after two decimals, so "12,999" gives 1299, while the number 1.005 is 100.5 cents
// and rounds to 101.
test.each([
  ['12,50', 1250],
  ['7,5', 750],
  ['12', 1200],
  ['53.68', 5368],
  [' 1 234,50 € ', 123450],
  ['1.234,50', 123450],
  [',5', 50],
  ['12,999', 1299],
  ['-0,05', -5],
  ['', 0],
  [null, 0],
  ['douze', 0],
  ['1,2,3', 0],
  [12.5, 1250],
  [0.1 + 0.2, 30],
  [1.005, 101],
  [-1.005, -101],
  [Number.NaN, 0],
])('%j in euros is %i cents', (amount, expected) => {
  expect(cents(amount)).toBe(expected);
});

test.each([
  [123450, '1234,50'],
  [5, '0,05'],
  [-5, '-0,05'],
  [0, '0,00'],
])('%i cents are written %s', (amount, text) => {
  expect(euros(amount)).toBe(text);
  expect(euros(amount, '.')).toBe(text.replace(',', '.'));
});

test('products and quotients are exact and round at half a cent', () => {
  expect(times(1010, 1.15)).toBe(1162); // 11,615, which binary fractions hold as 11,61499…
  // Rounding comes once, at the end: 1161.5 doubled is 2323, whereas rounding after the first
  // factor would give 2324.
  expect(times(1010, 1.15, 2)).toBe(2323);
  expect(times(-1010, 1.15)).toBe(-1162);
  expect(dividedBy(1000, 3)).toBe(333);
  expect(dividedBy(2323, 1.15, 2)).toBe(1010);
  expect(dividedBy(-5, 2)).toBe(-3);
});
