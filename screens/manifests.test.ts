/*
 * Checks what the features declare against each other and against the help, the translations and
 * the codes of the back end. Most checks collect the offenders and compare them with an empty
 * list, so a failure names them. The last check is made by the types alone and fails when
 * compiling, not when the tests run.
 */
import { existsSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import type { RefusalCode } from '#backend/core/refusal.ts';
import { isRecordDocumentKind, recordKinds } from '#shared/records/kinds.ts';
import { commonRefusals } from './data/refusals.ts';
import { labelOfKind } from './documents/kinds.ts';
import { features } from './features.ts';
import arrowPlaces from './help/articles/arrows.json';
import { sections } from './help/articles/sections.ts';
import { defaultHelpArticle } from './help/documents.ts';
import { helpPictures } from './help/pictures.ts';
import { helpScopes } from './help/scopes.ts';
import { type Feature, pagesOf } from './shell/feature.ts';

/**
 * Returns each repetition after the first occurrence: 'a', 'b', 'a' gives 'a'.
 */
const duplicates = (names: string[]) => names.filter((name, index) => names.indexOf(name) !== index);

test('no two pages have the same path', () => {
  expect(duplicates(pagesOf(features).map(({ path }) => path))).toEqual([]);
});

test('no refusal has two texts', () => {
  // The common texts are one of the tables, so a feature can't define one of their codes again
  // either.
  const tables = [commonRefusals, ...features.map(({ refusals = {} }) => refusals)];
  expect(duplicates(tables.flatMap(Object.keys))).toEqual([]);
});

test('every page on the rail has an article in the help', () => {
  const onRail = pagesOf(features).filter(({ rail }) => rail);
  expect(
    onRail.filter(({ path }) => !defaultHelpArticle(helpScopes[path] ?? '')).map(({ path }) => path),
  ).toEqual([]);
});

test('every kind of document has a name in each language', () => {
  // Loaded eagerly, so the keys are there without waiting. The keys of all files found are put
  // into one list.
  const files = import.meta.glob<object>('./**/*translations.json', { eager: true, import: 'default' });
  const translated = Object.values(files).flatMap(Object.keys);
  const kinds = Object.keys(recordKinds).filter(isRecordDocumentKind);
  expect(kinds.filter((kind) => !translated.includes(labelOfKind(kind).key))).toEqual([]);
});

test('every step of the help has its picture and arrows in each language (npm run help)', () => {
  // The name counts steps from 1, so the third step ends in '/3'. It leads both to the picture
  // file and to the entry with the arrows.
  const steps = sections.flatMap(({ slug: section, subsections }) =>
    subsections.flatMap(({ slug, steps }) =>
      steps.map(({ arrows }, index) => ({ name: `${section}/${slug}/${index + 1}`, count: arrows.length })),
    ),
  );
  for (const [language, places] of Object.entries<Record<string, number[][]>>(arrowPlaces)) {
    const files = steps.map(({ name }) =>
      join(import.meta.dirname, 'public', helpPictures.fileOf(name, language)),
    );
    expect(files.filter((file) => !existsSync(file))).toEqual([]);
    // A step without an entry gives undefined, which differs from any count, so it fails even if
    // it has no arrows.
    expect(steps.filter(({ name, count }) => places[name]?.length !== count)).toEqual([]);
  }
  // The loop sees only the languages that are in the file. This line makes a language that is
  // missing altogether fail.
  expect(Object.keys(arrowPlaces).sort()).toEqual(['de', 'en', 'fr', 'lb']);
});

/**
 * Draws the refusal codes out of the type of one manifest; applied to the union of all features,
 * it gives all their codes together.
 */
type CodesOf<Manifest> = Manifest extends Feature<infer Code> ? Code : never;
/**
 * With a text for each code this is `never`, and the empty object below satisfies the record. A
 * code left over becomes a required key, which the empty object lacks.
 */
type CodeWithoutText = Exclude<RefusalCode, keyof typeof commonRefusals | CodesOf<(typeof features)[number]>>;

// The compiler names here each code of the back end that has no text in the `refusals` of a screens manifest.
({}) satisfies Record<CodeWithoutText, 'needs a text'>;
