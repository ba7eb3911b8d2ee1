import { expect, test } from 'vitest';
import { typedDay, typedLaterDay, typedNearDay, typedRecentDay, typedThisOrLastYear } from './date-typing.ts';

const today = '2026-03-14';

test.each([
  ['3/4/26', '2026-04-03'],
  ['03.04.2026', '2026-04-03'],
  ['3-4', '2026-04-03'],
  ['0304', '2026-04-03'],
  ['030426', '2026-04-03'],
  ['03041958', '1958-04-03'],
  ['3 4 58', '1958-04-03'],
  ['2026-04-03', '2026-04-03'],
  ['7', '2026-03-07'],
  [' H ', today],
  ['29/2/26', null],
  ['29/2/24', '2024-02-29'],
  ['31/13/26', null],
  ['304', null],
  ['demain', null],
  ['', null],
])('%j is read as %j', (typed, day) => {
  expect(typedDay(typed, today)).toBe(day);
});

test.each([
  ['14/3/26', today],
  ['15/3/26', '1926-03-15'],
  ['1/5', '2025-05-01'],
])('%j of a person’s past is %j', (typed, day) => {
  expect(typedDay(typed, today, true)).toBe(day);
});

test.each([
  ['14', today],
  ['20', '2026-02-20'],
  ['30', null],
  ['28/12', '2025-12-28'],
  ['15/3/26', '2026-03-15'],
])('%j of an act is %j', (typed, day) => {
  expect(typedRecentDay(typed, today)).toBe(day);
});

test.each([
  ['30', '2026-12-30'],
  ['3', '2027-01-03'],
  ['15/3', '2027-03-15'],
  ['28/12', '2026-12-28'],
  ['3/1/26', '2026-01-03'],
  ['h', '2026-12-26'],
])('the end "%s" of a period from 28/12/2026 is %s', (typed, day) => {
  expect(typedLaterDay(typed, '2026-12-26', '2026-12-28')).toBe(day);
});

test.each([
  ['3/1', '2026-12-27', '2027-01-03'],
  ['3', '2026-12-27', '2027-01-03'],
  ['30/12', '2027-01-02', '2026-12-30'],
  ['30', '2027-01-02', '2026-12-30'],
  ['31', '2026-03-01', '2026-03-31'],
  ['3/1/26', '2026-12-27', '2026-01-03'],
  ['h', '2026-12-27', '2026-12-27'],
  ['30/2', '2026-12-27', null],
])('the start "%s" of a leave, typed on %s, is %s', (typed, today, day) => {
  expect(typedNearDay(typed, today)).toBe(day);
});

test.each([
  ['31/12', '2027-01-05', undefined, '2026-12-31'],
  ['1/10', '2027-01-05', undefined, '2026-10-01'],
  ['6/1', '2027-01-05', undefined, '2027-01-06'],
  ['1/1', '2026-09-14', undefined, '2026-01-01'],
  ['28', '2027-01-05', undefined, '2027-01-28'],
  ['31/12/27', '2027-01-05', undefined, '2027-12-31'],
  ['31/12', '2027-01-05', '2026-10-01', '2026-12-31'],
  ['31/12', '2026-04-14', '2026-01-01', '2026-12-31'],
  ['32/12', '2026-04-14', undefined, null],
])('"%s" on a bill or in a report, typed on %s after the start %s, is %s', (typed, today, start, day) => {
  expect(typedThisOrLastYear(typed, today, start)).toBe(day);
});
