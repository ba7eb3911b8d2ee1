/*
 * Feeds literal input to the billing helpers for accidents, bill lines, tooth lists and travel, so
 * no test depends on another or on an order. The line test overlays a few fields on a blank line
 * and compares just the names of the broken rules. The tooth and travel tests split short strings
 * into the fields that the helpers take.
 */
import { expect, test } from 'vitest';
import { accidentInfo, clipAccidentNumber, isAccidentNumber } from './accident.ts';
import { blankCodeLine } from './act-line.ts';
import { summarizeToothCodes } from './codes/tooth-codes.ts';
import { checkMemoireLine } from './line-checks.ts';
import { awaitsDistance, lookupOf } from './travel.ts';

test('the number of an accident is U or L and nine digits, however it is typed', () => {
  const typed = ['L 123 456 789', 'u123456789', 'U12345678', 'X123456789', null];
  expect(typed.map(isAccidentNumber)).toEqual([true, true, false, false, false]);
  // Clipping mends what the check above refuses: the blank goes, the letter is raised and a tenth
  // digit is cut.
  expect(clipAccidentNumber('u 123456789 0')).toBe('U123456789');
  expect(accidentInfo({ isAccident: true, accidentNumber: ' ', accidentDate: '' })).toBeNull();
  expect(accidentInfo({ isAccident: false, accidentNumber: 'U123456789' })).toBeNull();
  expect(accidentInfo({ isAccident: true, accidentDate: '2026-03-05' })).toEqual({
    number: '',
    date: '2026-03-05',
  });
});

// The refused names are compared in order. A `number` of 99 passes while 0, 100 and "1,5" fail.
test.each([
  [{ dent: '16/17', face: 'MODVLPX' }, ['dent', 'face']],
  [{ numeroSeance: '10', number: '1,5' }, ['numeroSeance', 'number']],
  [{ number: '100', lieuExecution: '03' }, ['number', 'lieuExecution']],
  [{ number: '0' }, ['number']],
  [{ number: '99', lieuExecution: '60', numeroSeance: '2', identifiantExecutant: '90000034' }, []],
  [{ identifiantExecutant: '9000003', code: 'C1*E*N*D*F*' }, ['executant', 'code']],
  [{}, []],
])('in the line %j the CNS refuses %j', (fields, refused) => {
  expect(checkMemoireLine({ ...blankCodeLine(), ...fields }).map(({ rule }) => rule)).toEqual(refused);
});

test('teeth without a face come first', () => {
  // The trailing blanks matter: "D9  " splits into a code with empty tooth and face, and the
  // summary leaves it out.
  const acts = ['D1 21 ', 'D1 11 M', 'D2 11 ', 'D3 11 M', 'D1 11 M', 'D9  '].map((act) => {
    const [code = '', dent = '', face = ''] = act.split(' ');
    return { code, dent, face };
  });
  expect(summarizeToothCodes(acts)).toBe('11 (D2), 21 (D1), 11M (D1+D3)');
});

test('travel is billed there and back, up to 99 kilometres', () => {
  const route = { status: 'ok', from: 'Esch', to: 'Wiltz' } as const;
  // Doubled, 49.6 gives 99.2 and is billed as 99, but 49.8 gives 99.6, which rounds to 100.
  const billed = [12.3, 0.2, 49.6, 49.8].map((km) => lookupOf({ ...route, km }));
  expect(billed).toMatchObject([
    { billedKm: 25 },
    { billedKm: 1 },
    { billedKm: 99 },
    { reason: 'overLimit' },
  ]);
  expect(lookupOf({ status: 'missing', side: 'cabinet' })).toEqual({
    status: 'failed',
    reason: 'missingCabinet',
  });
  const lines = [' k1 /1', 'DK1/', 'K1/7', 'K2/1'].map((line) => line.split('/'));
  expect(lines.map(([code = '', number = '']) => awaitsDistance({ code, number }))).toEqual([
    true,
    true,
    false,
    false,
  ]);
});
