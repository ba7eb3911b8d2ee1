/*
 * Checks when a later report makes an earlier one superfluous. `contentsOf` turns plain values
 * into what `supersedes` compares: a status, and the titles and analyses as JSON. The later report
 * is the first argument throughout.
 */
import { expect, test } from 'vitest';
import type { LabResultRow } from './sections.ts';
import { analysesOf, supersedes } from './superseded.ts';

type Values = Record<string, string | { comments: string }>;

/**
 * A string becomes the row's value, an object its comment, since laboratories write "pending" in
 * either place.
 */
const contentsOf = (status: string, values: Values, title = 'URINES') => {
  const results = Object.entries(values).map(
    ([description, value]): LabResultRow => ({
      description,
      isOutOfRange: false,
      ...(typeof value === 'string' ? { value } : value),
    }),
  );
  const analyses = analysesOf([{ title, titleHierarchy: [], results }]);
  return { status, titles: JSON.stringify([title]), analyses: JSON.stringify(analyses) };
};

const awaited = [
  'en cours',
  'À suivre',
  'folgt',
  'in Bearbeitung',
  'ausstehend',
  'pending',
  '* en cours *',
  '',
];
test.each(awaited.flatMap((text): Values[string][] => [text, { comments: text }]))(
  'a partial result whose culture is %j goes once the final one is there',
  (Culture) => {
    const partial = contentsOf('Partiel', { Leucocytes: '25', Culture });
    // The final report names the germ or the finding instead of "Culture", so the awaited row goes
    // although no row of that name follows.
    for (const grown of ['E. coli', 'Stérile'])
      expect(supersedes(contentsOf('Complet', { Leucocytes: '25', [grown]: '+' }), partial)).toBe(true);
  },
);

// A result must not be lost: the first report stays if a value of it is missing later or is only
// awaited again. "Infection en cours" is a finding and "-" a value, so neither counts as awaited.
test.each<[first: Values, then: Values, goes: boolean]>([
  [{ CRP: '4' }, { CRP: 'en cours' }, false],
  [{ CRP: '4' }, { CRP: '40' }, true],
  [{ HIV: 'en cours' }, { HIV: 'négatif' }, true],
  [{ CRP: '4', HIV: 'en cours' }, { HIV: 'négatif' }, false],
  [{ CRP: '4', Conclusion: 'Infection en cours' }, { CRP: '4' }, false],
  [{ Leucocytes: '25', Nitrites: '-' }, { Leucocytes: '25' }, false],
])('after %j comes %j: the first one goes: %j', (first, then, goes) => {
  // The first report's status must make no difference.
  for (const status of ['Partiel', 'Complet'])
    expect(supersedes(contentsOf('Complet', then), contentsOf(status, first))).toBe(goes);
});

// A final report under another title says nothing about the culture.
test('a culture that is still awaited stays beside the final blood count', () => {
  const culture = contentsOf('Partiel', { Culture: 'en cours' });
  expect(supersedes(contentsOf('Complet', { Leucocytes: '7' }, 'HEMATOLOGIE'), culture)).toBe(false);
});
