/*
 * Follows the dated values of an index through lookup, validation and the merge with published
 * ones. The tests share one doctors' index, whose history stands newest first, so the lookup can't
 * lean on ascending order.
 */
import { expect, test } from 'vitest';
import { findInvalidIndexValue, indexesAtDate, remoteIndexUpdates } from './cns-indexes.ts';

const value = (valid_from: string, cns_index: string) => ({ valid_from, cns_index });
const doctors = {
  nomenclature: 90,
  name: 'Médecins',
  cns_index: '5,2',
  changed_at: '2026-06-01 00:00:00',
  history: [value('2026-06-01', '5,2'), value('2026-01-01', '5,1')],
};
/**
 * The undefined history replaces the one spread from `doctors`, so every day falls back to the
 * current "6,7".
 */
const dentists = { ...doctors, nomenclature: 92, cns_index: '6,7', history: undefined };

test.each([
  ['2025-12-31', '5,2'], // before all dated values the current one is the best guess
  ['2026-01-01', '5,1'],
  ['2026-05-31', '5,1'],
  ['2026-06-01', '5,2'],
  ['2030-01-01', '5,2'],
])('on %s the index of doctors is %s', (day, index) => {
  expect(indexesAtDate([doctors, dentists], day)).toEqual({ 90: index, 92: '6,7' });
});

test('a history has one number a day', () => {
  expect(findInvalidIndexValue(doctors.history)).toBeUndefined();
  // Each entry breaks one thing: the form of the day, its existence in the calendar, or a value
  // that reads as no number.
  const wrong = [
    value('2026-1-01', '5'),
    value('2026-02-30', '5'),
    value('2026-01-01', ' '),
    value('2026-01-01', ','),
  ];
  for (const entry of wrong) expect(findInvalidIndexValue([entry])).toBe(entry);
  // The later entry of a duplicate day is the one returned.
  const twice = value('2026-06-01', '5,3');
  expect(findInvalidIndexValue([...doctors.history, twice])).toBe(twice);
});

test('published values are taken over when they are newer and differ', () => {
  const updates = (updatedAt: string, history?: ReturnType<typeof value>[], nomenclature = 90) =>
    remoteIndexUpdates([doctors, dentists], [{ nomenclature, cnsIndex: '5,3', updatedAt, history }]);
  const news = [value('2026-09-01', '5,3'), value('2026-01-01', '5,15')];
  // An equal moment isn't newer; one second later the same news is merged, and "5,15" replaces
  // "5,1".
  expect(updates('2026-06-01 00:00:00', news)).toEqual([]);
  expect(updates('2026-06-01T00:00:01Z', news)).toEqual([
    {
      nomenclature: 90,
      history: [value('2026-01-01', '5,15'), value('2026-06-01', '5,2'), value('2026-09-01', '5,3')],
    },
  ]);
  expect(updates('2026-12-01', doctors.history)).toEqual([]);
  expect(updates('2026-12-01')).toEqual([]);
  expect(updates('2026-12-01', news, 13)).toEqual([]);
});
