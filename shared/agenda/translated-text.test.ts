/*
 * Checks how texts by language are written, completed and shortened, and which language becomes
 * the fallback.
 */
import { expect, test } from 'vitest';
import { fillMissing, removeLine, writeLine, writeText } from './translated-text.ts';

test('the first filled language stands in for the others, and translations replace nothing typed', () => {
  const texts = writeText(writeText({}, 'de', ' '), 'fr', 'Contrôle');
  // The blank German text was written first but doesn't count as filled, so French becomes the
  // fallback.
  expect(texts).toEqual({ de: ' ', fr: 'Contrôle', fallback: 'fr' });
  expect(fillMissing(texts, { fr: 'Suivi', de: 'Kontrolle', en: ' ' })).toEqual({
    ...{ fr: 'Contrôle', de: 'Kontrolle', fallback: 'fr' },
  });
});

test('a list grows to the line that is written, and its last line takes the language with it', () => {
  const texts = writeLine({ de: 'Eins' }, 'fr', 1, 'Deux');
  expect(texts).toEqual({ de: 'Eins', fr: '\nDeux', fallback: 'fr' });
  // Index 0 twice: the first call moves "Deux" up to it.
  expect(removeLine(removeLine(texts, 'fr', 0), 'fr', 0)).toEqual({ de: 'Eins' });
});
