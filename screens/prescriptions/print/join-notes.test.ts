import { expect, test } from 'vitest';
import { joinNotes } from './join-notes.ts';

test('a letter repeats no text of a colleague, and keeps the dose of each medicine', () => {
  const list = 'Metformine\n1 le matin\nRamipril\n1 le matin';
  expect(joinNotes(['', list, 'Ramipril\n1 le matin', 'Ramipril\n1 le soir', list])).toBe(
    `${list}\nRamipril\n1 le soir`,
  );
});
