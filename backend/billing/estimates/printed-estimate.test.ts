/*
 * Checks how an estimate's remarks are printed, going through the real calls that add the estimate
 * and set its remarks.
 */
import { expect, test } from 'vitest';
import { blankCodeLine } from '#shared/billing/act-line.ts';
import { billingPractice } from '../testing.ts';
import { printedEstimate } from './printed-estimate.ts';

// The short text keeps its line break at 9pt. The long one, 500 × 19 = 9,500 characters and so
// within the 10,000 allowed, shrinks to 6pt and is cut with an ellipsis.
test.each([
  ['Acompte\nSolde', /font-size:9pt;[^>]*>Acompte\nSolde</],
  ['Un acompte est dû. '.repeat(500), /font-size:6pt;[^>]*>Un acompte[^<]*…</],
])('remarks keep their lines and stay in their box: %j', async (remarks, printed) => {
  const { ask, db } = billingPractice();
  await ask('add-estimation', {
    patientId: 1,
    codesCNS: [{ ...blankCodeLine('1'), code: 'DC1', tarif: '50' }],
  });
  await ask('update-estimation-remarks', { id: 1, remarks });
  expect(printedEstimate(db, 1, false).html).toMatch(printed);
});
