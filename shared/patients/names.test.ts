/*
 * Checks when two entries count as one person: they must share a folded key of family name and
 * full first name.
 */
import { expect, test } from 'vitest';
import { isSamePerson } from './names.ts';

const person = (surname: string, name: string, maidenName: string | null = null) => ({
  surname,
  name,
  maidenName,
});

// With a maiden name, both orders of the double name are keys, so "Kieffer-Weber" matches Weber,
// born Kieffer. Without a first name there are no keys, hence no match.
test.each([
  ['accents and capitals', person('MÜLLER', 'Zoé'), person('Muller', 'ZOE'), true],
  [
    'a double name with and without its dash',
    person('Weiss', 'Jean-Paul'),
    person('Weiß', 'Jean  Paul'),
    true,
  ],
  ['her married and her own name', person('Weber', 'Anna', 'Kieffer'), person('Kieffer', 'Anna'), true],
  ['both names in one field', person('Kieffer-Weber', 'Anna'), person('Weber', 'Anna', 'Kieffer'), true],
  ['twins who share a first name', person('Weber', 'Jean'), person('Weber', 'Jean Paul'), false],
  ['a brother and a sister', person('Weber', 'Luc'), person('Weber', 'Lucie'), false],
  ['the same first name only', person('Weber', 'Anna'), person('Kieffer', 'Anna'), false],
  ['cards without a first name', person('Weber', ''), person('Weber', ''), false],
])('%s', (_, one, other, same) => {
  expect(isSamePerson(one, other)).toBe(same);
  // The answer must not depend on which entry comes first.
  expect(isSamePerson(other, one)).toBe(same);
});
