import { expect, test } from 'vitest';
import { joinNotes } from './join-notes.ts';

const theirs = 'Noté par un confrère du cabinet :';
const list = 'Metformine\n1 le matin\nRamipril\n1 le matin';

test.each<[string, string[], string[][], string[]]>([
  ['no colleague', ['', list], [], [list]],
  ['colleagues who add nothing', [list], [['Ramipril\n1 le matin', ''], [list]], [list]],
  ['another dose', ['Xarelto 20 mg'], [['Xarelto 15 mg']], ['Xarelto 20 mg', theirs, 'Xarelto 15 mg']],
  [
    'the same medicine at another time',
    [list],
    [['Ramipril\n1 le soir']],
    [list, theirs, 'Ramipril\n1 le soir'],
  ],
  ['nothing of one’s own', [''], [['Pénicilline', 'Latex']], [theirs, 'Pénicilline', 'Latex']],
  [
    'two colleagues who disagree',
    ['Aspirine'],
    [['Xarelto 20 mg', 'Aspirine'], ['Xarelto 15 mg'], ['Xarelto 20 mg']],
    ['Aspirine', theirs, 'Xarelto 20 mg', theirs, 'Xarelto 15 mg'],
  ],
])('a letter tells whose notes are whose: %s', (_case, own, colleagues, lines) => {
  expect(joinNotes(own, colleagues)).toBe(lines.join('\n'));
});
