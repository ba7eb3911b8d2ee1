/*
 * Checks when a tick turns the composer's text into a lab request: blank lines and known analyses
 * allow it, remarks and letters do not.
 */
import { expect, test } from 'vitest';
import { becomesRequest } from './catalogue.ts';

test.each([
  [[], false, true],
  [['Réticulocytes', ''], false, true],
  [['Repos strict 3 jours'], false, false],
  [['Réticulocytes', 'Repos strict 3 jours'], false, false],
  [[], true, false],
])('a tick below the text %j (letter: %s) makes it a lab request: %s', (lines, isLetter, isRequest) => {
  expect(becomesRequest(lines, isLetter)).toBe(isRequest);
});
