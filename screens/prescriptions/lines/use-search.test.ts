/*
 * Checks that the former medicine of a line reorders the search results, without overriding a
 * strength or another medicine that is typed.
 */
import { expect, test } from 'vitest';
import { fuzzySearch } from '#shared/fuzzy-search.ts';
import type { DrugEntry } from '#shared/reference/entries.ts';
import { isTypedName, withFormerFirst } from './use-search.ts';

const products = [
  'Bisoprolol 5 mg, comprimés',
  'Bisoprolol 10 mg, comprimés',
  'Ramipril 5 mg, comprimés, 28',
  'Ramipril 10 mg, comprimés, 28',
  'Ramipril 10 mg, comprimés, 98',
  'Ramipril/hydrochlorothiazide 10 mg/12,5 mg',
];
/**
 * "Ramipril 10" has no counterpart in `products`, so it gets no official id and counts as a typed
 * name.
 */
const drugs = [...products, 'Ramipril 10'].map(
  (full_name, index) =>
    ({ full_name, medication_id: index + 1, esante_id: products[index] ? index + 1 : null }) as DrugEntry,
);
const search = fuzzySearch(drugs, ({ full_name }) => full_name, {
  kind: 'product',
  isSecondary: isTypedName,
});

// Package 30 isn't in the list, so the strength decides and 28, found first, stays ahead of 98.
// For "bisoprolol" no likeness to Ramipril counts, and the search order stays.
test.each([
  ['Ramipril 10 mg, comprimés, 98', 'ramipril', 'Ramipril 10 mg, comprimés, 98'],
  ['Ramipril 10 mg, comprimés, 30', 'rami', 'Ramipril 10 mg, comprimés, 28'],
  ['Ramipril 10 mg, comprimés, 98', 'ramipril 5', 'Ramipril 5 mg, comprimés, 28'],
  ['Ramipril 10', 'ramipril', 'Ramipril 10 mg, comprimés, 28'],
  ['Ramipril 10 mg, comprimés, 98', 'bisoprolol', 'Bisoprolol 5 mg, comprimés'],
])('in the line of %s, “%s” is %s', (former, typed, product) => {
  expect(withFormerFirst(search(typed, 0.5), { line1: former }).items[0]?.full_name).toBe(product);
});
