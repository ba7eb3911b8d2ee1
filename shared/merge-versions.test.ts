/*
 * Pins down the three-way merge of a record that two people edited from the same start. Changes
 * that don't touch each other are combined; where they clash, `merged` keeps my version and a
 * conflict lists both. `withChosen` then puts the chosen versions into the merged record.
 */
import { expect, test } from 'vitest';
import { mergeVersions, withChosen } from './merge-versions.ts';

/**
 * Names a group of fields that merge as one unit, so that no address mixes one person's street
 * with the other's town.
 */
const address = { address: ['street', 'town'] };
const amoxicillin = { name: 'Amoxicilline', dose: '500 mg' };
const ibuprofen = { name: 'Ibuprofène', dose: '400 mg' };
const dosed = (medicine: object, dose: string) => ({ ...medicine, dose });

// A row without `conflicts` expects none. A clash in a list is reported for the whole list, with
// the uncontested additions in both versions.
test.each([
  {
    what: 'different fields, and lines of one text',
    start: { 'od.axe': '10', 'og.axe': '20', text: 'a\nb' },
    theirs: { 'od.axe': '15', 'og.axe': '20', text: 'A\nb' },
    mine: { 'od.axe': '10', 'og.axe': '25', text: 'a\nB' },
    merged: { 'od.axe': '15', 'og.axe': '25', text: 'A\nB' },
  },
  {
    what: 'one field, whose name holds a dot',
    start: { 'od.axe': '10' },
    theirs: { 'od.axe': '15' },
    mine: { 'od.axe': '20' },
    merged: { 'od.axe': '20' },
    conflicts: [{ field: 'od.axe', theirs: '15', mine: '20' }],
  },
  {
    what: 'a corrected dose beside an added medicine',
    start: { list: [amoxicillin] },
    theirs: { list: [dosed(amoxicillin, '1 g')] },
    mine: { list: [amoxicillin, ibuprofen] },
    merged: { list: [dosed(amoxicillin, '1 g'), ibuprofen] },
  },
  {
    what: 'one dose corrected twice: both versions hold the rest of both',
    start: { list: [amoxicillin] },
    theirs: { list: [dosed(amoxicillin, '1 g')] },
    mine: { list: [dosed(amoxicillin, '250 mg'), ibuprofen] },
    merged: { list: [dosed(amoxicillin, '250 mg'), ibuprofen] },
    conflicts: [
      {
        field: 'list',
        theirs: [dosed(amoxicillin, '1 g'), ibuprofen],
        mine: [dosed(amoxicillin, '250 mg'), ibuprofen],
      },
    ],
  },
  {
    what: 'an address whose street one person changed, and its town the other',
    start: { name: 'Muster', street: '1, rue A', town: 'Esch' },
    theirs: { name: 'Muster', street: '2, rue B', town: 'Esch' },
    mine: { name: 'Muster-Weber', street: '1, rue A', town: 'Diekirch' },
    merged: { name: 'Muster-Weber', street: '1, rue A', town: 'Diekirch' },
    conflicts: [
      {
        field: 'address',
        theirs: { street: '2, rue B', town: 'Esch' },
        mine: { street: '1, rue A', town: 'Diekirch' },
      },
    ],
  },
])('merges $what', ({ merged, conflicts = [], ...versions }) => {
  // Only the address row has a street, so the others merge without any group.
  const outcome = mergeVersions<object>(versions, { together: 'street' in merged ? address : {} });
  expect(outcome.merged).toEqual(merged);
  // `path` is left out of the comparison, so these cases don't fix its form.
  expect(outcome.conflicts.map(({ path: _, ...conflict }) => conflict)).toEqual(conflicts);
});

test('the chosen version of an address replaces all of it, and one of a field with a dot that field only', () => {
  const start = { 'od.axe': '10', street: 'A', town: 'Esch' };
  const theirs = { 'od.axe': '15', street: 'B', town: 'Esch' };
  const mine = { 'od.axe': '20', street: 'A', town: 'Diekirch' };
  // Gives two conflicts: "od.axe" with 15 against 20, and the address with B, Esch against A,
  // Diekirch.
  const { merged, conflicts } = mergeVersions({ start, theirs, mine }, { together: address });
  // Picks their version for each conflict, so the result must equal `theirs` entirely.
  const chosen = Object.fromEntries(conflicts.map(({ field, theirs }) => [field, theirs]));
  expect(withChosen(merged, conflicts, chosen, address)).toEqual(theirs);
});

// Had `sent` counted as another person's work, `note` would clash, as both sides changed "a".
test('what stands there from an own attempt is no conflict, and can be taken back', () => {
  const [start, sent] = [
    { note: 'a', day: '1', list: [amoxicillin] },
    { note: 'b', day: '2', list: [amoxicillin, ibuprofen] },
  ];
  // `day` is back at its starting value. Without the attempt, that would look like no change of
  // mine, and the sent "2" would win.
  const mine = { note: 'c', day: '1', list: [amoxicillin, dosed(ibuprofen, '200 mg')] };
  const outcome = mergeVersions({ start, theirs: sent, mine }, { attempts: [sent] });
  expect(outcome).toEqual({ merged: mine, conflicts: [] });
});
