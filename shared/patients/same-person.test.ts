/*
 * Runs compareCards and compareChangedCard over tables of people who are variations on one base
 * person. Rows spread that person and override the fields they are about, so the verdict can be
 * traced to the override. The second table replays an edit with three states: the card now, the
 * card as it was, and the colleague's card.
 */
import { expect, test } from 'vitest';
import { withCheckDigits } from './matricule.ts';
import { pairs } from './same-person.fixture.ts';
import { compareCards, compareChangedCard, type Person } from './same-person.ts';

const anna: Person = { surname: 'Weber', name: 'Anna', matricule: withCheckDigits('19850714123') };
/**
 * The leading digits are the date 2026-03-01, against 1985-07-14 in anna's number.
 */
const other = withCheckDigits('20260301123');
/**
 * Spread over anna, this replaces her number with one marked as generated, so that names and birth
 * date must settle the verdict.
 */
const born = { matricule: '1985071400000', noMatricule: true, birthDate: '1985-07-14' };

test.each<[string, Person, Person, string]>([
  ['a marriage under one number', anna, { ...anna, surname: 'Müller' }, 'same'],
  ['umlauts as other programs write them', { ...anna, name: 'Jörg' }, { ...anna, name: 'JOERG' }, 'same'],
  ['two valid numbers', anna, { ...anna, matricule: other }, 'different'],
  ['a newborn with her own birth date', anna, { ...anna, birthDate: '2026-03-01' }, 'different'],
  ['a twin under the other’s number', anna, { ...anna, name: 'Lena' }, 'different'],
  ['a second first name', anna, { ...anna, name: 'Anna Maria' }, 'ask'],
  ['two second first names', { ...anna, name: 'Anna Lena' }, { ...anna, name: 'Anna Maria' }, 'ask'],
  ['a first name missing', anna, { ...anna, name: ' ' }, 'ask'],
  ['both first names missing', { ...anna, name: null }, { ...anna, name: '' }, 'ask'],
  ['no number, and the birth date', anna, { ...anna, ...born }, 'same'],
  [
    'no number, and the maiden name',
    anna,
    { ...anna, ...born, surname: 'Roth', maidenName: 'Weber' },
    'same',
  ],
  ['no number, and another family name', anna, { ...anna, ...born, surname: 'Roth' }, 'ask'],
  ['no birth date', anna, { surname: 'Weber', name: 'Anna', matricule: '0' }, 'ask'],
  ['a mistyped number that both have', { ...anna, matricule: '1985071412399' }, anna, 'same'],
])('%s', (_, one, two, expected) => {
  // Swapping the two must not change the verdict.
  expect([compareCards(one, two), compareCards(two, one)]).toEqual([expected, expected]);
});

test.each(pairs)('cards of $title', ({ given, card, cards }) => {
  expect([compareCards(given, card), compareCards(card, given)]).toEqual([cards, cards]);
});

// In the daughter's row the old card matches the colleague's, but one valid number has given way
// to another, which lowers "same" to "ask".
test.each<[string, Person, Person, Person, string]>([
  ['a corrected first name', { ...anna, name: 'Hannah' }, anna, anna, 'same'],
  [
    'a first number and another name',
    { ...anna, surname: 'Roth' },
    { ...anna, ...born },
    { ...anna, ...born },
    'same',
  ],
  ['a daughter’s own number', { ...anna, matricule: other }, anna, anna, 'ask'],
  ['the number of the colleague’s card', anna, { ...anna, matricule: other }, anna, 'same'],
  ['somebody else', anna, anna, { ...anna, name: 'Lena' }, 'different'],
])('after a change: %s', (_, now, formerly, theirs, expected) => {
  expect(compareChangedCard(now, formerly, theirs)).toBe(expected);
});
