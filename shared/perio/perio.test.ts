/*
 * Drives the chart through its keyboard, so that charts for the index and comparison tests come
 * from the same key handling that the first tests check. A string of keys becomes a chart by
 * feeding each key's entry into the next press. The expected numbers follow from where the cursor
 * stands after each key.
 */
import { expect, test } from 'vitest';
import { newChart, type PerioChartData } from './chart.ts';
import { type Entry, firstCursor, pressKey } from './editing.ts';
import { comparePerioExams, computePerioIndices, examTypeOf } from './indices.ts';

/** Types keys such as "4" or "alt+3", separated by blanks, from the first site: 18, distal and buccal. */
function typed(keys: string, previous?: PerioChartData): PerioChartData {
  const chart = newChart();
  const start: Entry = { chart, cursor: firstCursor(chart), prefix: null };
  const press = (entry: Entry, typed: string) => {
    // A lone "+" has no modifier before it and so remains the key itself.
    const [, held, key = ''] = /^(?:(ctrl|alt|shift)\+)?(.+)$/.exec(typed)!;
    // As on a keyboard event, whose fields belong to its prototype.
    return pressKey(entry, Object.create({ key, [`${held}Key`]: true }), previous) ?? entry;
  };
  return keys.split(' ').reduce(press, start).chart;
}

// The last row starts from depths 7 and 8. The first Enter takes over the 7; the second finds a 3
// already typed and leaves it.
test.each([
  ['4 5', { db: { ppd: 4 }, b: { ppd: 5 } }],
  ['+ 2 + + 2', { db: { ppd: 12 }, b: { ppd: 2 } }],
  ['g - 3 2 ArrowLeft -', { db: { gm: -3 }, b: { gm: -2 } }],
  ['+ q 2 - 3', { db: { ppd: 2 }, b: { ppd: 3 } }],
  ['ctrl+2 ctrl+s 4 shift+Tab 3', { db: { ppd: 12 }, b: { ppd: 3 } }],
  ['g alt+3 2', { db: { gm: -3 }, b: { gm: 2 } }],
  ['Enter b 3 ArrowLeft Enter', { db: { ppd: 7 }, b: { ppd: 3, bop: true } }],
])('the keys %s chart a tooth', (keys, sites) => {
  expect(typed(keys, typed('7 8')).teeth[18]!.sites).toEqual(sites);
});

test('a missing tooth is skipped and takes no value, and digits work on any layout', () => {
  // After the 4, two steps back reach the missing tooth 18, where the 5 is ignored.
  const { teeth } = typed('x 4 ArrowLeft ArrowLeft 5');
  expect([teeth[18], teeth[17]!.sites]).toEqual([{ status: 'missing' }, { db: { ppd: 4 } }]);
  const chart = newChart();
  const entry = pressKey({ chart, cursor: firstCursor(chart), prefix: null }, { key: 'é', code: 'Digit2' });
  expect(entry!.chart.teeth[18]!.sites).toEqual({ db: { ppd: 2 } });
});

test('the indices count charted sites, and attachment only where the margin is known', () => {
  // Three of eight charted sites bleed. The margin of 2 lands on the eighth site, buccal on 16,
  // where 2 + 2 gives the only known attachment loss, and it isn't interdental. Three presses of
  // "m" grade the mobility 0, 1, 2.
  expect(computePerioIndices(typed('b 3 b 6 b 4 2 2 2 2 2 ArrowLeft g 2 m m m'))).toMatchObject({
    bopPercent: 38,
    sitesPpd4Plus: 2,
    teethPpd6Plus: [18],
    meanCal: 4,
    maxInterdentalCal: null,
    mobileTeeth: [16],
  });
  expect(computePerioIndices(typed('b'))).toMatchObject({ bopCount: 1, bopPercent: null });
});

test('a comparison ignores small changes and sites that were not examined', () => {
  // Site db grows by 1 only, b by 2. Tab leaves mb uncharted, so its earlier bleeding isn't
  // reported as cleared.
  const comparison = comparePerioExams(typed('4 4 b 4 4'), typed('5 6 Tab x'));
  expect(comparison).toMatchObject({ deltas: [{ site: 'b', direction: 'increase' }], teethNowMissing: [17] });
});

test('teeth that carried over are no exam, and any finding makes a screening a full chart', () => {
  const previous = typed('x 4');
  const bpe = [{ code: 2, star: false }];
  expect(examTypeOf(newChart(previous), previous)).toBeNull();
  // The first "x" moves on, so the second marks tooth 17, which differs from the previous exam.
  expect(examTypeOf(typed('x x'), previous)).toBe('full');
  expect(examTypeOf({ ...newChart(previous), bpe }, previous)).toBe('bpe');
  expect(examTypeOf({ ...typed('m m'), bpe })).toBe('full');
});
