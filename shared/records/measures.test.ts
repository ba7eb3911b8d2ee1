/*
 * Checks how typed measures become a BMI and the text to store, including the fallback for
 * unusable formulas.
 */
import { expect, test } from 'vitest';
import { computeBmi, measurementsText, parseMeasurements } from './measures.ts';

// At 1.80 m and 81 kg the standard formula gives 81 / 3.24 = 25.00, so that result marks a
// rejected formula. The 86.00 proves precedence and the unary minus: 81 - 1 + 6.
test.each([
  [null, '25.00'],
  ['1.3 * weight / height ^ 2.5', '24.22'],
  ['weight / (heightCm / 100) ** 3', '13.89'],
  ['weight - 1 - 2 * -3', '86.00'],
  ['weight / (height', '25.00'],
  ['weight / 0', '25.00'],
  ['weight height', '25.00'],
  ['constructor ^ 0', '25.00'],
  ['process.exit(1)', '25.00'],
])('the BMI by the formula %j is %s', (formula, bmi) => {
  expect(computeBmi({ tai: '180', poi: '81' }, formula)).toBe(bmi);
});

test('a height may be typed in metres with a comma, and the BMI needs both values', () => {
  expect(computeBmi({ tai: '1,80', poi: '81' })).toBe('25.00');
  expect(computeBmi({ tai: '180', poi: '0' })).toBeNull();
});

test('emptied measures leave no text and no stale BMI', () => {
  expect(measurementsText({ tai: '180', poi: '', imc: '25.00' })).toBe('{"tai":"180"}');
  expect(measurementsText({ sys: ' ' })).toBe('');
  for (const text of ['120/80', 'null', '[1]', '']) expect(parseMeasurements(text)).toEqual({});
});
