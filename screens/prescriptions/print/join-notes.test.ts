/*
 * Checks the text that `joinNotes` makes of a doctor's own notes and those of colleagues. The
 * first table uses bare texts and covers what is repeated and where a colleague's notes begin; the
 * second adds names of lists. Both compare the whole text, so order and surplus lines count too.
 */
import { expect, test } from 'vitest';
import { joinNotes, type Note } from './join-notes.ts';

/**
 * `join-notes.ts` keeps its own copy of this line without exporting it, so new wording has to go
 * into both.
 */
const theirs = 'Noté par un confrère du cabinet :';
const list = 'Metformine\n1 le matin\nRamipril\n1 le matin';

// Each case has the own texts, the texts of each colleague and the expected lines. A text is left
// out only if all its lines stand together in what was told: "Ramipril\n1 le soir" stays, though
// "Ramipril" is in the list.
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
  const notes = (texts: string[]) => texts.map((text) => ({ text }));
  expect(joinNotes(notes(own), colleagues.map(notes))).toBe(lines.join('\n'));
});

const diabetes = { name: 'Diabète', text: 'Metformine 1 le matin' };
const stopped = { name: 'Arrêtés, ne plus donner :', text: 'Glimépiride 1 mg' };

// A name gets exactly one colon, whether or not it brings its own, and a blank name counts as
// none. Repeats are looked for under the same name only, hence the last case tells the same text
// twice.
test.each<[string, Note[], Note[][], string[]]>([
  [
    'above its lines',
    [diabetes, stopped, { name: 'Cardiologie', text: '' }],
    [],
    ['Diabète :', 'Metformine 1 le matin', 'Arrêtés, ne plus donner :', 'Glimépiride 1 mg'],
  ],
  [
    'never above a list without one',
    [{ text: '' }, stopped, { name: ' ', text: 'Ramipril' }],
    [],
    ['Ramipril', 'Arrêtés, ne plus donner :', 'Glimépiride 1 mg'],
  ],
  ['once, if a colleague’s list reads the same', [diabetes], [[diabetes]], ['Diabète :', diabetes.text]],
  [
    'without hiding that a colleague still gives what was stopped',
    [stopped],
    [[{ name: null, text: stopped.text }]],
    ['Arrêtés, ne plus donner :', stopped.text, theirs, stopped.text],
  ],
])('a list’s name stands %s', (_case, own, colleagues, lines) => {
  expect(joinNotes(own, colleagues)).toBe(lines.join('\n'));
});
