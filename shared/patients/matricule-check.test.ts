/*
 * Checks prefixes and whole numbers against a fixed day, expecting the first fault found and the
 * digits to mark.
 */
import { expect, test } from 'vitest';
import { checkMatricule } from './matricule-check.ts';

/**
 * The latest possible birth date: 2027, June 2026 and 18 May 2026 already fail.
 */
const today = '2026-05-17';

test.each([
  ['', null, []],
  ['19', 'length', []],
  ['18', 'year', [0, 1]],
  ['2027', 'year', [0, 1, 2, 3]],
  ['19802', 'month', [4]],
  ['202606', 'month', [4, 5]],
  ['20260518', 'day', [6, 7]],
  ['19800230', 'day', [6, 7]],
  ['19840229', 'length', []],
  ['19800031', 'length', []],
  ['1980 00.00', 'length', []],
  ['18931201057321', 'year', [0, 1, 2, 3]],
  ['1893120105742', 'year', [0, 1, 2, 3]],
  ['1985071412345', 'checkDigits', [12]],
  ['19850714123456', 'length', []],
])('%s', (typed, issue, wrongDigits) => {
  expect(checkMatricule(typed, today)).toEqual({ issue, wrongDigits });
});
