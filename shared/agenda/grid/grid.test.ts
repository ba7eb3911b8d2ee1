/*
 * Checks the calendar grid's arithmetic: lanes, pointer gestures, clicked slots, visible periods,
 * off hours and times typed short. The tables write intervals as text such as "09:00-09:30";
 * `interval` turns them into minutes of the day, and `written` turns results back for comparison.
 */
import { expect, test } from 'vitest';
import { followPointer, type Gesture, layOutDay, slotAt } from './geometry.ts';
import { meantEnd, meantTime, offHoursOf } from './off-hours.ts';
import { rangeOf, stepPeriod, visibleDays } from './periods.ts';
import { clockText, type Interval, instantAt, intervalOn, timesOn } from './wall-clock.ts';

/**
 * "09:10-09:40" becomes 550 to 580. Hours past 24 are kept, so "48:00" is 2880.
 */
function interval(text: string): Interval {
  const [a, b, c, d] = text.split(/[:-]/).map(Number) as [number, number, number, number];
  return { startMinutes: a * 60 + b, endMinutes: c * 60 + d };
}
/**
 * The end of the day, minute 1440, comes out as "00:00" and not as "24:00".
 */
const written = ({ startMinutes, endMinutes }: Interval) =>
  `${clockText(startMinutes)}-${clockText(endMinutes)}`;

// Adding 540 minutes to midnight would be an hour off on both days.
test.each([
  ['2027-03-28', '2027-03-28T07:00:00.000Z'],
  ['2027-10-31', '2027-10-31T08:00:00.000Z'],
])('nine o’clock is nine o’clock on %s, when clocks change', (day, startAt) => {
  expect(instantAt(day, 540)).toBe(startAt);
  // Minute 1500 is 01:00 on the next day, so the interval is cut at 24:00.
  expect(intervalOn(day, { startAt, endAt: instantAt(day, 1500) })).toEqual(interval('09:00-24:00'));
});

test('a view covers whole weeks, and steps to the nearest day of a shorter month', () => {
  // 3 January 2027 is a Sunday, so its week begins in December, and `false` leaves out the
  // weekend.
  expect(visibleDays('week', '2027-01-03', false)).toEqual([
    '2026-12-28',
    '2026-12-29',
    '2026-12-30',
    '2026-12-31',
    '2027-01-01',
  ]);
  expect(visibleDays('day', '2027-01-03', false)).toEqual(['2027-01-03']);
  expect(rangeOf('month', '2027-02-10')).toEqual({ first: '2027-02-01', last: '2027-02-28' });
  expect(rangeOf('month', '2027-01-31')).toEqual({ first: '2026-12-28', last: '2027-01-31' });
  expect(stepPeriod('month', '2027-01-31', 1)).toBe('2027-02-28');
  expect(stepPeriod('month', '2027-01-15', -1)).toBe('2026-12-15');
});

/**
 * The position in the text becomes the id, by which `layOutDay` breaks ties and recognises former
 * lanes.
 */
const entriesOf = (texts: string) => texts.split(' ').map((text, id) => ({ id, ...interval(text) }));

// In the last row, 09:00-09:02 is drawn until 09:15 and therefore overlaps the entry at 09:10.
test.each([
  ['09:00-09:30 09:30-10:00', '0/1 0/1'],
  ['09:00-10:00 09:15-09:45 09:50-10:30', '0/2 1/2 1/2'],
  ['09:00-09:02 09:10-09:30 11:00-11:05', '0/2 1/2 0/1'],
])('%s lie in the lanes %s', (texts, lanes) => {
  const placements = layOutDay(entriesOf(texts), (entry) => entry, 15);
  expect(placements.map(({ lane, lanes }) => `${lane}/${lanes}`).join(' ')).toBe(lanes);
});

test('an entry keeps its lane when a neighbour leaves, and an empty lane closes', () => {
  // The lanes are 0, 1, 2 and 1, as the last entry reuses the one freed at 10:00. Without the
  // second entry, the others stay put.
  const [long, early, ...rest] = entriesOf('09:00-12:00 09:00-10:00 09:30-11:00 10:30-11:00');
  const before = layOutDay([long!, early!, ...rest], (entry) => entry, 15);
  const after = layOutDay([long!, ...rest], (entry) => entry, 15, before);
  expect(after.map(({ lane }) => lane)).toEqual([0, 2, 1]);
  const alone = layOutDay([long!, rest[0]!], (entry) => entry, 15, after);
  expect(alone.map(({ lane, lanes }) => [lane, lanes])).toEqual([
    [0, 2],
    [1, 2],
  ]);
});

// Three minutes of dragging is under half a step, so 09:10 stays. From 560 to 612, 09:10 becomes
// 10:02 and snaps to 10:00.
test.each<[Gesture, string, number, number, string]>([
  ['drag', '09:10-09:40', 560, 563, '09:10-09:40'],
  ['drag', '09:10-09:40', 560, 612, '10:00-10:30'],
  ['drag', '09:00-09:03', 541, 601, '10:00-10:05'],
  ['drag', '09:00-10:00', 545, 1439, '23:00-00:00'],
  ['resize-end', '09:00-10:00', 600, 300, '09:00-09:15'],
  ['resize-start', '09:00-10:00', 540, 700, '09:45-10:00'],
  ['select', '09:00-09:15', 545, 492, '08:00-09:15'],
])('%s of %s from minute %i to %i gives %s', (gesture, from, pressed, minute, to) => {
  expect(written(followPointer(gesture, interval(from), { pressed, minute, step: 15 }))).toBe(to);
});

// Minute 1042 is 17:22. Its row begins at 17:15, but the entry before ends at 17:20.
test.each([
  [1042, '17:20-17:35'],
  [1051, '17:30-17:45'],
  [1439, '23:45-00:00'],
])('a click at minute %i takes %s, and never the end of the entry before', (minute, slot) => {
  expect(written(slotAt(minute, 15, entriesOf('17:00-17:20 18:00-18:10')))).toBe(slot);
});

const monday = '2027-01-04';
// "18:00-08:00" ends before it begins and adds no working time. In the third row the absence wins
// although extra hours cover it.
test.each([
  ['08:00-12:00 12:00-18:00 10:00-10:30', [], '00:00-08:00 18:00-00:00'],
  ['08:00-12:00 18:00-08:00', ['unavailable 10:00-11:00'], '00:00-08:00 10:00-11:00 12:00-00:00'],
  [
    '08:00-12:00',
    ['unavailable 14:00-15:00', 'available 14:00-16:00'],
    '00:00-08:00 12:00-15:00 16:00-00:00',
  ],
  ['', [], ''],
  ['', ['unavailable 00:00-48:00'], '00:00-00:00'],
])('hours "%s" with %j leave "%s" off', (weekly, dated, off) => {
  // Only the end gets seconds, so both forms of stored time are read.
  const hours = (weekly.match(/\S+/g) ?? []).map((text) => ({
    dayOfWeek: 1,
    startTime: text.slice(0, 5),
    endTime: `${text.slice(6)}:00`,
  }));
  const exceptions = dated.map((text) => {
    const [status, times] = text.split(' ');
    return { status: status!, ...timesOn(monday, interval(times!)) };
  });
  expect(offHoursOf({ hours, exceptions }, monday).map(written).join(' ')).toBe(off);
});

// "7" stays in the morning because 19:00 is off as well.
test.each([
  ['3', '15:00', '03:00'],
  ['3h15', '15:15', '03:15'],
  ['03:00', '03:00', '03:00'],
  ['9', '09:00', '09:00'],
  ['7', '07:00', '07:00'],
  ['15', '15:00', '15:00'],
])('with hours from 8 to 12 and 14 to 18, "%s" means %s', (typed, meant, time) => {
  const offHours = ['00:00-08:00', '12:00-14:00', '18:00-24:00'].map(interval);
  expect(meantTime(time, typed, offHours)).toBe(meant);
});

// 04:00 isn't after 15:00 but 16:00 is, so "4" moves; the leading zero keeps "04:00" as typed.
test.each([
  ['4', '16:00', '04:00'],
  ['04:00', '04:00', '04:00'],
  ['14', '14:00', '14:00'],
])('as the end of what begins at 15:00, "%s" means %s', (typed, meant, time) => {
  expect(meantEnd(time, typed, '15:00')).toBe(meant);
});
