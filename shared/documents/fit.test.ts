/*
 * Checks how texts are measured, shrunk, wrapped and cut to fit printed fields. The first test
 * ties computed widths to those of a browser, on which the other sizes rest. The later ones go
 * from single fields over line breaks and labels to the doctor's stamp.
 */
import { expect, test } from 'vitest';
import { truncateToWidth } from './act-label.ts';
import { doctorStamp } from './doctor-stamp.ts';
import { fit, fitted, wrap } from './fit.ts';
import { textWidthMm } from './text-width.ts';

// Measured in a browser, without kerning.
test.each([
  ['Consultation du médecin généraliste en son cabinet', 809.9],
  ['Ștefănescu Łukasz Đorđević Øystein', 576.5],
  ['à 12,50 € – 30 % (n° 4) « x » œuvre', 561.2],
])('"%s" is as wide as a browser prints it', (text, width) => {
  // Zero digits allow a difference of less than half a millimetre; the large size of 100 pt makes
  // small errors in letter widths show.
  expect(textWidthMm(text, 100)).toBeCloseTo(width, 0);
});

test('a text gets the largest size that fits its box, and says when none does', () => {
  // Without a height the field holds one line, of which 38.8 mm may be filled.
  const field = { width: 40, size: 10, smallest: 7 };
  expect(fit('Jean Muller', field)).toEqual({ size: 10, fits: true });
  expect(fit('Marie-Charlotte Vandenbroucke', field)).toEqual({ size: 7.5, fits: true });
  expect(fit('Marie-Charlotte Vandenbroucke-Papadopoulos', field)).toEqual({ size: 7, fits: false });
  // At 8 pt, two lines take 5.6 mm and three would take 8.5, so this size is reached once the name
  // falls into two lines.
  expect(fit('Marie-Charlotte Vandenbroucke-Papadopoulos', { ...field, height: 8 })).toEqual({
    size: 8,
    fits: true,
  });
  expect(String(fitted(' Jean \n <Muller> ', field))).toBe('Jean &#60;Muller&#62;');
});

test('a text falls into lines at blanks and hyphens, and a word that is too wide is broken', () => {
  // The width is measured from the expected line itself, which shows that the blank at its end
  // doesn't count.
  expect(wrap('un deux trois\n\nquatre', textWidthMm('un deux', 10), 10)).toEqual([
    'un deux',
    'trois',
    '',
    'quatre',
  ]);
  expect(wrap('Anne-Marie', textWidthMm('Anne-', 10), 10)).toEqual(['Anne-', 'Marie']);
  // The rest of a broken word stays open, so "b" joins "ii".
  expect(wrap('a iiiiiiii b', textWidthMm('iiiiii', 10), 10)).toEqual(['a', 'iiiiii', 'ii b']);
});

// The limit is a width, not a count: 75 narrow letters pass whole where 50 wide ones are cut. A
// blank just before the cut is dropped.
test.each([
  ['a'.repeat(50), `${'a'.repeat(44)}…`],
  [`${'a'.repeat(43)} bcd`, `${'a'.repeat(43)}…`],
  ['i'.repeat(75), 'i'.repeat(75)],
])('the label %s prints as %s', (label, printed) => {
  expect(truncateToWidth(label, 250)).toBe(printed);
});

test('a stamp leaves out what the doctor has not, and shrinks until it fits its box', () => {
  // The name keeps its line even when empty, while an empty telephone gets none.
  expect(String(doctorStamp({ telephone: '' }))).toBe('<div style="font-weight:bold"></div>');
  const doctor = {
    title: 'Dr',
    surname: 'Weber',
    name: 'Anne',
    code_prestataire: '12345678',
    address: 'Gare & Co',
    codePostal: '1616',
    localite: 'Luxembourg',
    telephone: '26 12 34',
  };
  const stamp = String(doctorStamp(doctor));
  expect(stamp.replace(/<[^>]+>/g, '|')).toBe(
    '|Dr Weber Anne||Code médecin : 123456-78||Gare &#38; Co||1616 Luxembourg||Tél. : 26 12 34|',
  );
  // Five lines at 8.5 pt take 15 mm. They fit into 16 without a wrapper; for 14.6 one step down to
  // 8.25 pt is enough.
  expect(String(doctorStamp(doctor, { width: 50, height: 16, size: 8.5 }))).toBe(stamp);
  expect(String(doctorStamp(doctor, { width: 50, height: 14.6, size: 8.5 }))).toBe(
    `<div style="font-size:8.25pt">${stamp}</div>`,
  );
  // Nothing fits into 1 mm, so the size stops at its lower limit and the stamp is still printed.
  expect(String(doctorStamp(doctor, { width: 50, height: 1, size: 8.5 }))).toContain('font-size:5.5pt');
});
