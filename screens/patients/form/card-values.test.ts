/*
 * Checks how `valuesFromSearch` splits a searched name into surname and first name.
 */
import { expect, test } from 'vitest';
import { valuesFromSearch } from './card-values.ts';

// Without a comma the particles decide where the surname ends; with one, the comma does. Capitals
// already typed survive, and lower-case particles get one only as the first word.
test.each([
  ['weber jean pierre', 'Weber', 'Jean Pierre'],
  ['da costa vieira ana', 'Da Costa Vieira', 'Ana'],
  ['gomes da silva ana', 'Gomes da Silva', 'Ana'],
  ['gomes maria de fatima', 'Gomes', 'Maria de Fatima'],
  ['Da Silva', 'Da Silva', ''],
  ['van der velden', 'Van der Velden', ''],
  ['weber', 'Weber', ''],
  ['weber, ', 'Weber', ''],
  ['HEINEN, Georges', 'HEINEN', 'Georges'],
  ['DA COSTA VIEIRA, Ana Maria', 'DA COSTA VIEIRA', 'Ana Maria'],
  ['gomes,maria de fatima', 'Gomes', 'Maria de Fatima'],
])('the search "%s" names the surname %s and the first name "%s"', (typed, surname, name) => {
  expect(valuesFromSearch(typed)).toEqual({ surname, name });
});
