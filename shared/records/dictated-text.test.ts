/*
 * Runs the merge of a dictated edit into an existing text and compares the whole result, line
 * breaks included.
 */
import { expect, test } from 'vitest';
import { mergeDictatedText } from './dictated-text.ts';

// In the Xanax row, "5 mg" is no passage of its own within "2,5 mg" or "25 mg", which leaves one
// place to change. In the last row it stands twice, so both stay and "10 mg" becomes a line.
test.each([
  ['', { add: 'Toux depuis 3 jours' }, 'Toux depuis 3 jours'],
  ['Toux\n\n', { add: 'Fièvre  \n\n' }, 'Toux\nFièvre'],
  ['- Toux sèche.', { add: 'toux seche\nFièvre\nfièvre.' }, '- Toux sèche.\nFièvre'],
  [
    'Toux 3 jours, sans fièvre',
    { replace: [{ old: '3 jours', new: '5 jours' }] },
    'Toux 5 jours, sans fièvre',
  ],
  ['Penicilline  (urticaire)', { replace: [{ old: 'penicilline (urticaire)', new: 'Aucune' }] }, 'Aucune'],
  ['Toux', { replace: [{ old: 'Rhume (2 jours)', new: 'Rhume (3 jours)' }] }, 'Toux\nRhume (3 jours)'],
  ['Toux', { replace: [{ old: 'Rhume', new: 'toux' }] }, 'Toux'],
  [
    'Concor 2,5 mg\nXanax 25 mg\nAmlor 5 mg',
    { replace: [{ old: '5 mg', new: '10 mg' }] },
    'Concor 2,5 mg\nXanax 25 mg\nAmlor 10 mg',
  ],
  ['Amlor 5 mg\nConcor 5 mg', { replace: [{ old: '5 mg', new: '10 mg' }] }, 'Amlor 5 mg\nConcor 5 mg\n10 mg'],
])('%j with %j becomes %j', (text, edit, merged) => {
  // The empty defaults come before the spread, so a row gives only the half of the edit that it
  // needs.
  expect(mergeDictatedText(text, { add: '', replace: [], ...edit })).toBe(merged);
});
