/*
 * Checks how an imported text joins the stored one. Null is expected when the import is blank or
 * its lines already stand in a row in the stored text.
 */
import { expect, test } from 'vitest';
import { mergeImportedText } from './merge-texts.ts';

test.each([
  ['nothing was stored', null, 'Pénicilline', 'Pénicilline'],
  ['the stored text comes first', 'Latex', 'Pénicilline', 'Latex\n\nPénicilline'],
  ['it is known', 'Latex\n Pénicilline \nNoix', 'Latex\r\n\r\nPénicilline', null],
  ['it is longer', 'Latex', 'Noix\nLatex\nPénicilline', 'Noix\nLatex\nPénicilline'],
  ['it is empty', 'Latex', ' \n', null],
])('an imported text when %s', (_, stored, incoming, merged) => {
  expect(mergeImportedText(stored, incoming)).toBe(merged);
});
