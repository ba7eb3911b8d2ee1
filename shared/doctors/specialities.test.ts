/*
 * Checks how a doctor's profession is told from the chosen speciality and the free text. The first
 * test runs every offered label through the dentist check as text alone; the second sets keys
 * against texts.
 */
import { expect, test } from 'vitest';
import { isDentist, isDietitianDoctor, isParamedical, offeredSpecialities } from './specialities.ts';

test('the dentists among the specialities, without the maxillofacial surgeons', () => {
  const labels = offeredSpecialities.map(({ label }) => label);
  // The key is null, so the label itself is matched. The expected list also fixes the alphabetical
  // order.
  expect(labels.filter((label) => isDentist({ specialty_v2: null, specialty_v2_text: label }))).toEqual([
    'Chirurgie buccale',
    'Médecin-dentiste spécialiste en chirurgie buccale',
    'Médecin-dentiste spécialiste en orthodontie',
    'Médecine dentaire',
    'Orthodontie',
  ]);
});

// Key 47 is "Diététique" and wins over its text, while key 21 ignores the "diététique" in its own.
// Under key 7, a maxillofacial surgeon, the text makes a dentist only if it says "dentiste" or
// "médecine dentaire"; "chirurgie buccale" there is not enough.
test.each([
  [47, 'Nutritionniste', 'dietitian, paramedical'],
  [21, 'Médecine générale, diététique', ''],
  [83, 'Implantologie', 'dentist'],
  [7, 'Médecin-dentiste, chirurgie orale', 'dentist'],
  [7, 'Chirurgie maxillo-faciale et chirurgie buccale', ''],
  [null, 'Diététicienne', 'dietitian, paramedical'],
  [null, 'Infirmière', 'paramedical'],
])('the profession of %s, “%s”: %s', (specialty_v2, specialty_v2_text, expected) => {
  const doctor = { specialty_v2, specialty_v2_text };
  const found = {
    dentist: isDentist(doctor),
    dietitian: isDietitianDoctor(doctor),
    paramedical: isParamedical(doctor),
  };
  expect(
    Object.entries(found)
      .flatMap(([name, is]) => (is ? [name] : []))
      .join(', '),
  ).toBe(expected);
});
