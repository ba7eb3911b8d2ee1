/*
 * Checks how the BMI of a dietetic report is filled in when some visits lack a height or a stored
 * BMI. Each case builds a course from its measures and reads `imc` from the defaults of both
 * reports.
 */
import { expect, test } from 'vitest';
import sample from '../../resources/healthnet/DIE.json' with { type: 'json' };
import type { HealthNetConfig } from './config.ts';
import type { OrdonnanceRecord, ReportKind, SessionMeasures } from './records.ts';
import { dieteticReportDefaults } from './reports.ts';

const measures = (poids: string, taille = '', imc = ''): SessionMeasures => ({
  poids,
  taille,
  tour: '',
  imc,
});

// The last columns are the BMI expected in "rap1", the one in "rap2" and an optional formula. With
// 168 cm carried over, 86 kg gives 86 / 1.68² = 30.47.
test.each<[string, SessionMeasures[], string, string, (string | null)?]>([
  [
    'takes the height that was measured last',
    [measures('92', '168', '32.60'), measures('86')],
    '32.60',
    '32.60 → 30.47',
  ],
  [
    'is as stored where both were measured',
    [measures('92', '168', '32.60'), measures('86', '170', '29.76')],
    '32.60',
    '32.60 → 29.76',
  ],
  ['is empty as long as no height was measured', [measures('92'), measures('86')], '', ''],
  [
    'follows the doctor’s own formula',
    [measures('80', '200', '40.00'), measures('60')],
    '40.00',
    '40.00 → 30.00',
    'weight / height',
  ],
])('the BMI of a report %s', (_, sessions, initial, final, bmiFormula = null) => {
  const course = { actes: [], pathologies: [], sessions: sessions.map((measures) => ({ measures })) };
  const bmiOf = (kind: ReportKind, reports = {}) => {
    const record = { ...course, reports } as unknown as OrdonnanceRecord;
    return dieteticReportDefaults(kind, record, '', sample as HealthNetConfig, bmiFormula).imc;
  };
  expect([bmiOf('rap1'), bmiOf('rap2')]).toEqual([initial, final]);
  // A BMI saved with the report replaces the computed range.
  expect(bmiOf('rap2', { rap2: { imc: '32.60' } })).toBe('32.60');
});
