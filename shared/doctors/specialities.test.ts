import { expect, test } from 'vitest';
import { isDentist, offeredSpecialities } from './specialities.ts';

test('the dentists among the specialities, without the maxillofacial surgeons', () => {
  const labels = offeredSpecialities.map(({ label }) => label);
  expect(labels.filter((label) => isDentist({ specialty_v2: null, specialty_v2_text: label }))).toEqual([
    'Médecin-dentiste spécialiste en chirurgie buccale',
    'Médecin-dentiste spécialiste en orthodontie',
    'Médecine dentaire',
  ]);
});
