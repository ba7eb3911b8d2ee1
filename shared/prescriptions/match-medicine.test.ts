/*
 * Checks which product is picked for a spoken medicine, and how many choices the doctor gets,
 * against a small list with near twins. Each case runs the matcher with the same list and the same
 * fuzzy index.
 */
import { expect, test } from 'vitest';
import { fuzzySearch } from '../fuzzy-search.ts';
import type { DrugEntry } from '../reference/entries.ts';
import { matchAiMedicine } from './match-medicine.ts';

const drugs = [
  'Amoxicilline 500 mg, gélules',
  'Amoxicilline 1 g, comprimés dispersibles',
  'Amoxicilline 875 mg + acide clavulanique 125 mg, comprimés',
  'Lévothyroxine 50 µg, comprimés',
  'Lévothyroxine 100 µg, comprimés',
  'Paracétamol 500 mg, comprimés',
  'Paracétamol 500 mg, suppositoires',
  'Paracétamol 1 g, comprimés',
  'Solu-Exemple 40 mg',
  'Exemple Laboratoire 40 mg',
  'Prednisolone 5 mg, boîte de 20',
  'Prednisolone 20 mg, comprimés, boîte de 30',
  'Vitamine B12 1000 µg, ampoules',
  'Testostérone 40 mg, gel',
  'Testostérone 40 mg, gél.',
].map((full_name, index) => ({ full_name, medication_id: index + 1 }) as DrugEntry);
const index = fuzzySearch(drugs, ({ full_name }) => full_name);

// Each case gives name, strength, form, the expected pick and the number of choices. Strengths are
// compared in milligrams: "0,05 mg" fits 50 µg because 50 × 0.001 is 0.05. For 125 mg no
// amoxicilline has that as its first strength, so nothing is picked and all three are offered.
test.each([
  ['amoxicilline', '1000 mg', '', 'Amoxicilline 1 g, comprimés dispersibles', 1],
  ['Paracetamol', '500 mg', 'suppository', 'Paracétamol 500 mg, suppositoires', 2],
  ['Paracétamol', '500', 'comprimé', 'Paracétamol 500 mg, comprimés', 2],
  ['Lévothyroxine', '0,05 mg', '', 'Lévothyroxine 50 µg, comprimés', 1],
  ['amoxicilline/acide clavulanique', '875 mg/125 mg', '', drugs[2]!.full_name, 1],
  ['Exemple', '40 mg', '', 'Exemple Laboratoire 40 mg', 1],
  ['solu exemple', '40 mg', '', 'Solu-Exemple 40 mg', 1],
  // The number of tablets is no strength, and neither is that of another substance.
  ['Prednisolone', '20', '', 'Prednisolone 20 mg, comprimés, boîte de 30', 1],
  ['Amoxicilline', '125 mg', '', null, 3],
  ['Vitamine B12', '1 mg', '', 'Vitamine B12 1000 µg, ampoules', 1],
  ['Testostérone', '40 mg', 'gélule', 'Testostérone 40 mg, gél.', 2],
  // Without a strength, or with one that isn't on the list, the doctor chooses.
  ['Paracétamol', '', 'comprimé', null, 3],
  ['Lévothyroxine', '75 µg', '', null, 2],
  ['Amoxiciline', '500 mg', '', null, 0],
  ['', '500 mg', '', null, 0],
])('%s %s %s is %s', (name, strength, form, picked, choices) => {
  // The search is a fallback for names that no product carries. "Amoxiciline" still ends with no
  // choice, because its hits must contain the first word as it was said.
  const found = matchAiMedicine(drugs, { name, strength, form }, (query) => index(query, 0.4));
  expect([found.picked?.full_name ?? null, found.choices.length]).toEqual([picked, choices]);
});
