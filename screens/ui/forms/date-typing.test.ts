/*
 * Checks typedDay against tables of typed texts. Each call is handed its own "today", so no result
 * depends on the clock. The tables go from the accepted shapes, through the turn of the year, to
 * single cases for each meaning, and end with days that close a period and so also depend on its
 * start.
 */
import { expect, test } from 'vitest';
import { typedDay } from './date-typing.ts';

/**
 * A Saturday in mid-March: the 7th has passed in this month, the 20th is still to come, and the
 * year has no 29 February.
 */
const today = '2026-03-14';

// A two-digit year is of this century unless that lies more than 30 times 365 days ahead: "58"
// would be 2058, so it becomes 1958. "304" fits no shape, as day and month without a separator
// need four digits.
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
  expect(typedDay(typed, today, 'lastOrSoon')).toBe(day);
});

/** What "28", "28/12" and "1/4" mean on 5 January, and on 20 December. */
test.each([
  ['lifetime', '2026-12-28 2026-12-28 2026-04-01', '2026-11-28 2025-12-28 2026-04-01'],
  ['last', '2026-12-28 2026-12-28 2026-04-01', '2026-11-28 2025-12-28 2026-04-01'],
  ['lastOrSoon', '2026-12-28 2026-12-28 2026-04-01', '2026-12-28 2026-12-28 2026-04-01'],
  ['nearest', '2026-12-28 2026-12-28 2027-04-01', '2026-12-28 2026-12-28 2027-04-01'],
  ['next', '2027-01-28 2027-12-28 2027-04-01', '2026-12-28 2026-12-28 2027-04-01'],
] as const)('days that mean the %s one, over New Year', (means, inJanuary, inDecember) => {
  // The three answers are joined into one string, in the order of the typed texts, to be compared
  // with a cell of the table.
  const daysOn = (today: string) => ['28', '28/12', '1/4'].map((typed) => typedDay(typed, today, means));
  expect([daysOn('2027-01-05').join(' '), daysOn('2026-12-20').join(' ')]).toEqual([inJanuary, inDecember]);
});

// Here no start is passed. "30" as a last day on 14 March goes back to February, which has no
// 30th, hence null. "15/6" on 31 March is 76 days ahead, more than the 31 that count as soon, so
// it is last year's.
test.each([
  // A birth
  ['14/3/26', 'lifetime', today, today],
  ['15/3/26', 'lifetime', today, '1926-03-15'],
  ['3/4/58', 'lifetime', today, '1958-04-03'],
  // An act
  ['14', 'last', today, today],
  ['20', 'last', today, '2026-02-20'],
  ['30', 'last', today, null],
  ['29/2', 'last', today, null],
  ['15/3/26', 'last', today, '2026-03-15'],
  // A bill
  ['30', 'lastOrSoon', today, '2026-03-30'],
  ['29/2', 'lastOrSoon', today, null],
  ['1/1', 'lastOrSoon', '2026-09-14', '2026-01-01'],
  ['2/1', 'lastOrSoon', '2026-12-20', '2027-01-02'],
  ['3', 'lastOrSoon', '2026-12-29', '2026-12-03'],
  ['6/1', 'lastOrSoon', '2027-01-05', '2027-01-06'],
  ['31/12/27', 'lastOrSoon', '2027-01-05', '2027-12-31'],
  // An operation
  ['15/4', 'lastOrSoon', '2027-03-31', '2027-04-15'],
  ['24/3', 'lastOrSoon', '2027-03-31', '2027-03-24'],
  ['15/6', 'lastOrSoon', '2027-03-31', '2026-06-15'],
  // The start of a leave
  ['3/1', 'nearest', '2026-12-27', '2027-01-03'],
  ['3', 'nearest', '2026-12-27', '2027-01-03'],
  ['30', 'nearest', '2027-01-02', '2026-12-30'],
  ['31', 'nearest', '2026-03-01', '2026-03-31'],
  ['29/2', 'nearest', today, '2028-02-29'],
  ['30/2', 'nearest', today, null],
  // An appointment
  ['29/2', 'next', today, '2028-02-29'],
  ['31', 'next', '2026-04-02', '2026-05-31'],
  ['h', 'next', today, today],
  ['30/2', 'next', today, null],
] as const)('"%s" that means the %s one is, on %s, %s', (typed, means, today, day) => {
  expect(typedDay(typed, today, means)).toBe(day);
});

// A start moves an untyped year or month: "31/12" on 14 April would be last December, which lies
// before 1 January 2026, so the search begins again from the start and finds 2026-12-31. A typed
// year is kept even if the day then precedes the start, as "3/1/26" shows.
test.each([
  // A leave
  ['30', 'next', '2026-12-26', '2026-12-28', '2026-12-30'],
  ['3', 'next', '2026-12-26', '2026-12-28', '2027-01-03'],
  ['15/3', 'next', '2026-12-26', '2026-12-28', '2027-03-15'],
  ['28/12', 'next', '2026-12-26', '2026-12-28', '2026-12-28'],
  ['31/12', 'next', '2027-01-05', '2026-12-20', '2026-12-31'],
  ['3/1/26', 'next', '2026-12-26', '2026-12-28', '2026-01-03'],
  // A report
  ['31/12', 'lastOrSoon', '2026-04-14', '2026-01-01', '2026-12-31'],
  ['31/12', 'lastOrSoon', '2027-01-05', '2026-01-01', '2026-12-31'],
  ['31', 'lastOrSoon', '2027-01-05', '2026-12-01', '2026-12-31'],
  ['30', 'lastOrSoon', '2026-04-14', '2026-04-01', '2026-04-30'],
  ['15/1', 'lastOrSoon', '2026-12-20', '2026-01-01', '2026-01-15'],
  ['10', 'lastOrSoon', '2026-12-29', '2026-12-01', '2026-12-10'],
  ['3', 'lastOrSoon', '2026-12-29', '2026-12-10', '2027-01-03'],
] as const)(
  'the end "%s" that means the %s one, on %s after the start %s, is %s',
  (typed, means, today, start, day) => {
    expect(typedDay(typed, today, means, start)).toBe(day);
  },
);
