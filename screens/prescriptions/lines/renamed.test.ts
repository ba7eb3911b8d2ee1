/*
 * Checks when a dose survives a change of the medicine's name. A name is typed one letter at a
 * time through `renamed`, each result being the line for the next step, so the remembered former
 * medicine is carried along as in real typing. The tables cover doses that were typed and doses
 * that were only proposed, and `undecided` must report just the typed ones that were lost.
 */
import { expect, test } from 'vitest';
import type { MedicationBlock } from '#shared/records/chronic-lists.ts';
import type { EditedBlock } from '../composer/store.ts';
import { renamed, undecided } from './renamed.ts';

const typed = (line1: string): MedicationBlock => ({ line1, medicationId: null });
const products: string[] = [];
/** A product of the official list. */
function product(line1: string): MedicationBlock {
  // Ids start at 1. An unknown name gives -1 + 1 = 0, so it is pushed, and `push` returns the new
  // length, which is its id. The same name thus gets the same id in every row.
  const id = products.indexOf(line1) + 1 || products.push(line1);
  return { line1, medicationId: id, esanteId: id, cnsId: null };
}
/** Types over a name, key by key, and then chooses a product. */
function retype(line: EditedBlock, name: string | MedicationBlock): EditedBlock {
  const text = typeof name === 'string' ? name : (name.line1 ?? '');
  // "am" gives the steps "a" and "am". For a product, its full name is typed first and the product
  // itself comes last.
  const steps = [...text].map((_, index) => typed(text.slice(0, index + 1)));
  return [...steps, ...(typeof name === 'string' ? [] : [name])].reduce(renamed, line);
}

const dose = '3 le midi';

// Whole words count: "Fer" is not found in "Fervex". A combination is cut at its first slash, so
// "Olmésartan/amlodipine" doesn't take over the dose of Amlodipine.
test.each<[string | MedicationBlock, string | MedicationBlock, stays: boolean]>([
  [product('Amlodipine 5 mg'), 'amoxicilline 500', false],
  [product('Amlodipine 5 mg'), product('Amoxicilline 500 mg'), false],
  [product('Amlodipine 5 mg'), 'am', false],
  [product('Amlodipine 5 mg'), product('Amlodipine 10 mg'), true],
  [product('Amlodipine 5 mg'), 'NS Amlodipine 5 mg', true],
  ['NS Amlodipine 5 mg', 'Amlodipine 10 mg', true],
  ['NS Amlodipine 5 mg', 'NS Amoxicilline 1 g', false],
  ['Voltaren', 'Gel Voltaren', true],
  ['Gel Voltaren', 'Gel Ibuprofène', false],
  ['Tisnae maison', 'Tisane maison', true],
  ['bisopro', product('Bisoprolol 5 mg'), true],
  ['bsio', product('Bisoprolol 5 mg'), true],
  ['amoxicilline', product('Co-amoxicilline 875 mg/125 mg'), false],
  [product('Fer 80 mg'), 'Fervex', false],
  [product('Acide folique 5 mg'), product('Acide alendronique 70 mg'), false],
  ['acide folique', 'acide folique 5 mg', true],
  ['Vitamine D 800 UI', 'Vitamine C 500 mg', false],
  ['Vitamine B1', 'Vitamine B12', false],
  ['Insuline glargine', product('Insuline lispro 100 U/ml'), false],
  ['Chlorure de sodium', 'Chlorure de potassium', false],
  ['Nitrate d’argent', 'Nitrate de miconazole', false],
  ['Carbonate de calcium', 'Carbonate de lithium', false],
  [product('Amlodipine 5 mg'), product('Olmésartan/amlodipine 20 mg/5 mg'), false],
  [product('Olmésartan/amlodipine 20 mg/5 mg'), product('Olmésartan/amlodipine 40 mg/5 mg'), true],
])('the dose of %j under the name %j: %s', (former, name, stays) => {
  const line = { ...(typeof former === 'string' ? typed(former) : former), line2: dose };
  expect(retype(line, name).line2).toBe(stays ? dose : '');
  // A dose that stayed leaves nothing to decide; one that was lost must still be found in the
  // former medicine.
  expect(undecided(retype(line, name))?.line2).toBe(stays ? undefined : dose);
  // It comes back with its medicine.
  if (!stays) expect(retype(retype(line, name), former).line2).toBe(dose);
});

// A proposed dose needs more than the same medicine: a typed name must have the same numbers, here
// 5 and not 10, and a chosen product the same id, so even "gélules" of 5 mg loses it.
test.each<[string | MedicationBlock, stays: boolean]>([
  ['NS Amlodipine 5 mg', true],
  ['Amlodipine 10 mg', false],
  [product('Amlodipine 10 mg'), false],
  [product('Amlodipine 5 mg, gélules'), false],
  [product('Amlodipine 5 mg'), true],
])('a dose that was only proposed for Amlodipine 5 mg, under the name %j: %s', (name, stays) => {
  const line = { ...product('Amlodipine 5 mg'), line2: dose, isProposed: true };
  expect(retype(line, name).line2).toBe(stays ? dose : '');
  // Undefined in each row, lost or not, since a proposed dose can be asked for again.
  expect(undecided(retype(line, name))).toBeUndefined();
});

test('a name that changes letter by letter into another one loses the dose too', () => {
  // Nearly every name is one letter away from the one before. Compared step by step, the dose
  // could slip through to Cefuroxime; compared with Cefixime, it can't.
  const steps = ['Cefixime', 'Cefixim', 'Cefixi', 'Cefix', 'Cefi', 'Cef', 'Cefu', 'Cefur', 'Cefuroxime'];
  expect(steps.map(typed).reduce(renamed, { ...typed('Cefixime'), line2: dose }).line2).toBe('');
});
