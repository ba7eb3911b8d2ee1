/*
 * Checks what `completer` suggests for a typed text, and when `isStrayNumber` keeps Enter from
 * taking a suggestion. The cases build small code tables and shortcuts by hand, so the expected
 * order follows from the data beside it.
 */
import { expect, test } from 'vitest';
import { isStrayNumber } from './code-field.tsx';
import { completer } from './line-editor.tsx';

/**
 * A key and its value for `Object.fromEntries`, since the table is indexed by code.
 */
const entry = (code: string, desc: string) => [code, { code, desc, coefficient: '1', nomenclatureNo: '90' }];

test('a usual act is suggested once, and a template of the same act beside it', () => {
  const codes = Object.fromEntries([entry('C1', 'Consultation'), entry('C6', 'Consultation du soir')]);
  const shortcuts = [
    { text: 'C6', label: 'Consultation du soir' },
    { text: 'C6', label: 'Certificat' },
  ];
  const labels = (typed: string) => completer(codes, shortcuts)(typed).map(({ label }) => label);
  expect(labels('c')).toEqual(['Consultation', 'Consultation du soir', 'Certificat']);
  // No code begins with this word, so the shortcut found by its name leads. The code C6 repeats
  // its text and label and falls away, which leaves C1 second.
  expect(labels('consultation')).toEqual(['Consultation du soir', 'Consultation']);
});

test('after a Sunday on duty, a typed word suggests the plain act before that day’s bill, and templates first', () => {
  const codes = Object.fromEntries([entry('V1', 'Visite'), entry('V2', 'Visite urgente')]);
  const shortcuts = [
    { text: 'V1*D', label: 'Visite', hasSuffixes: true },
    { text: 'V2*E', label: 'Visite au foyer' },
  ];
  const texts = (typed: string) => completer(codes, shortcuts)(typed).map(({ text }) => text);
  // V1*D is marked as having suffixes and goes behind the codes. V2*E has no mark, which counts as
  // false, so it stays in front.
  expect(texts('visite')).toEqual(['V2*E', 'V1', 'V2', 'V1*D']);
});

test.each([
  ['20', 'V20', true],
  ['1', '1B10', true],
  ['10', 'Q12*E', false],
  ['45', '45', false],
  ['visite 20', 'V20', false],
])('Enter after “%s”, which suggests %s, leaves a stray number as it is: %s', (typed, suggested, isStray) => {
  const acts = [
    entry('V20', 'Visite'),
    entry('1B10', 'Cathétérisme'),
    entry('45', 'Forfait'),
    entry('451', 'Forfait'),
  ];
  const complete = completer(Object.fromEntries(acts), [{ text: 'Q12*E', label: '10 séances' }]);
  const [first] = complete(typed);
  expect([first?.text, isStrayNumber(typed, first)]).toEqual([suggested, isStray]);
});
