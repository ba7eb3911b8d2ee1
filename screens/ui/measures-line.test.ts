/*
 * Checks whether the computed or the stored BMI wins, with measures for which each choice gives a
 * different number.
 */
import type { TFunction } from 'i18next';
import { expect, test } from 'vitest';
import { measuresLine, withReadableMeasures } from './measures-line.ts';

const t = ((_key: string, french: string) => french) as TFunction;
/**
 * 81 / 1.8² is 25 and 81 / 1.8 is 45, so neither passes for 27.50.
 */
const stored = '{"tai":"180","poi":"81","imc":"27.50"}';

test('a visit shows the BMI of the practice’s formula, or the stored one where the formula isn’t known', () => {
  expect(measuresLine(stored, { t, bmiFormula: 'weight / height' })).toContain('45\u00a0kg/m²');
  expect(measuresLine(stored, { t, bmiFormula: null })).toContain('25\u00a0kg/m²');
  // The formula is left undefined here, not null, so the stored BMI wins.
  expect(withReadableMeasures(`Contrôle\n${stored}`, t)).toMatch(
    /^Contrôle\nTaille.*\u00a027,5\u00a0kg\/m²$/,
  );
  // Nothing is stored, so the computed BMI steps in.
  expect(withReadableMeasures('{"tai":"180","poi":"81"}', t)).toContain('25\u00a0kg/m²');
});
