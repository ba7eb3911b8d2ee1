/*
 * Checks which option a text left in a field picks, given a code, a name or a fragment.
 */
import { expect, test } from 'vitest';
import { meantItem } from './typed-choice.ts';

const stays = [
  'Stationnaire interne (F21)',
  'Gériatrie aiguë (F21, F29)',
  'Pédiatrie (F28)',
  'Pédiatrie spécialisée (F284)',
  'Soins',
  'Soins intensifs',
].map((label) => ({ value: label, label }));

// “f21” is in two labels but equals one's lone bracketed code; “f29” is taken as the only match.
test.each([
  ['f21', 'Stationnaire interne (F21)'],
  ['F28', 'Pédiatrie (F28)'],
  ['f29', 'Gériatrie aiguë (F21, F29)'],
  ['soins', 'Soins'],
  ['intens', 'Soins intensifs'],
  ['pediatrie', undefined],
])('leaving a field takes what “%s” surely means', (typed, label) => {
  expect(meantItem(typed, stays).option?.label).toBe(label);
});
