import { expect, test } from 'vitest';
import { truncateToWidth } from './act-label.ts';
import { fit, fitted, wrap } from './fit.ts';
import { textWidthMm } from './text-width.ts';

// Measured in a browser, without kerning.
test.each([
  ['Consultation du médecin généraliste en son cabinet', 809.9],
  ['Ștefănescu Łukasz Đorđević Øystein', 576.5],
  ['à 12,50 € – 30 % (n° 4) « x » œuvre', 561.2],
])('"%s" is as wide as a browser prints it', (text, width) => {
  expect(textWidthMm(text, 100)).toBeCloseTo(width, 0);
});

test('a text gets the largest size that fits its box, and says when none does', () => {
  const field = { width: 40, size: 10, smallest: 7 };
  expect(fit('Jean Muller', field)).toEqual({ size: 10, fits: true });
  expect(fit('Marie-Charlotte Vandenbroucke', field)).toEqual({ size: 7.5, fits: true });
  expect(fit('Marie-Charlotte Vandenbroucke-Papadopoulos', field)).toEqual({ size: 7, fits: false });
  expect(fit('Marie-Charlotte Vandenbroucke-Papadopoulos', { ...field, height: 8 })).toEqual({
    size: 8,
    fits: true,
  });
  expect(String(fitted(' Jean \n <Muller> ', field))).toBe('Jean &#60;Muller&#62;');
});

test('a text falls into lines at blanks and hyphens, and a word that is too wide is broken', () => {
  expect(wrap('un deux trois\n\nquatre', textWidthMm('un deux', 10), 10)).toEqual([
    'un deux',
    'trois',
    '',
    'quatre',
  ]);
  expect(wrap('Anne-Marie', textWidthMm('Anne-', 10), 10)).toEqual(['Anne-', 'Marie']);
  expect(wrap('a iiiiiiii b', textWidthMm('iiiiii', 10), 10)).toEqual(['a', 'iiiiii', 'ii b']);
});

test.each([
  ['a'.repeat(50), `${'a'.repeat(44)}…`],
  [`${'a'.repeat(43)} bcd`, `${'a'.repeat(43)}…`],
  ['i'.repeat(75), 'i'.repeat(75)],
])('the label %s prints as %s', (label, printed) => {
  expect(truncateToWidth(label, 250)).toBe(printed);
});
