import { expect, test } from 'vitest';
import type { RefusalCode } from '#backend/core/refusal.ts';
import { commonRefusals } from './data/refusals.ts';
import { features } from './features.ts';
import { type Feature, pagesOf } from './shell/feature.ts';

const duplicates = (names: string[]) => names.filter((name, index) => names.indexOf(name) !== index);

test('no two pages have the same path', () => {
  expect(duplicates(pagesOf(features).map(({ path }) => path))).toEqual([]);
});

test('no refusal has two texts', () => {
  const tables = [commonRefusals, ...features.map(({ refusals = {} }) => refusals)];
  expect(duplicates(tables.flatMap(Object.keys))).toEqual([]);
});

type CodesOf<Manifest> = Manifest extends Feature<infer Code> ? Code : never;
type CodeWithoutText = Exclude<RefusalCode, keyof typeof commonRefusals | CodesOf<(typeof features)[number]>>;

// The compiler names here each code of the back end that has no text in the `refusals` of a screens manifest.
({}) satisfies Record<CodeWithoutText, 'needs a text'>;
