/*
 * Checks the search for codes, the reading of typed and listed codes, and the rewriting of a text
 * for a new list of codes.
 */
import { expect, test } from 'vitest';
import {
  icd10Options,
  listedIcd10Codes,
  rebuildIcd10Text,
  searchIcd10Codes,
  typedIcd10Codes,
} from './icd10.ts';

/**
 * "Chapitre IX" can't be read as a code, so it gets no option. That is why "hyper" finds I10
 * alone, although two labels match.
 */
const options = icd10Options([
  { code: 'E11.9', label: 'Diabète de type 2' },
  { code: 'E53.8', label: 'Carence, voir aussi E11' },
  { code: 'I10', label: 'Hypertension' },
  { code: 'R60.0', label: 'Œdème localisé' },
  { code: 'Chapitre IX', label: 'Hypertension' },
]);

// The first row also fixes the order: E11.9 matches by its code and precedes E53.8, which only
// mentions E11 in its label.
test.each([
  ['e11', [], ['E11.9', 'E53.8']],
  ['e11', ['E11.9'], ['E53.8']],
  ['type diabete', [], ['E11.9']],
  ['hyper', [], ['I10']],
  ['oedeme', [], ['R60.0']],
  [' . ', [], []],
])('searching %j beside %j finds %j', (query, present, found) => {
  expect(searchIcd10Codes(options, query, present).map(({ code }) => code)).toEqual(found);
});

test('only a query of codes is taken as codes', () => {
  expect(typedIcd10Codes('j069, i10;I10')).toEqual(['J06.9', 'I10']);
  expect(typedIcd10Codes('vitamine B12')).toEqual([]);
  // Each item between commas or semicolons is judged alone, so "vitamine B12" falls out whole
  // without spoiling its neighbours. The mark in "E11.9*" is part of the code.
  expect(listedIcd10Codes('a000; 123, vitamine B12;A00.0,E11.9*')).toEqual(['A00.0', 'E11.9*']);
});

test('changing the codes keeps what was written beside them', () => {
  const text = 'à revoir\nI10 HTA ancienne\nI10 sous traitement';
  const labelOf = () => 'Diabète';
  expect(rebuildIcd10Text(text, ['I10', 'E11.9'], labelOf)).toBe(
    'I10 HTA ancienne\nI10 sous traitement\nE11.9 Diabète\nà revoir',
  );
  // Removing I10 drops only its first line. The second counts as a free line and survives, whereas
  // above it stayed beside its code because I10 was still listed.
  expect(rebuildIcd10Text(text, [], labelOf)).toBe('à revoir\nI10 sous traitement');
});
