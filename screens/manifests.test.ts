import { expect, test } from 'vitest';
import { commonRefusals } from './data/refusals.ts';
import { features } from './features.ts';
import { pagesOf } from './shell/feature.ts';

const duplicates = (names: string[]) => names.filter((name, index) => names.indexOf(name) !== index);

test('no two pages have the same path', () => {
  expect(duplicates(pagesOf(features).map(({ path }) => path))).toEqual([]);
});

test('no refusal has two texts', () => {
  const tables = [commonRefusals, ...features.map(({ refusals = {} }) => refusals)];
  expect(duplicates(tables.flatMap(Object.keys))).toEqual([]);
});
