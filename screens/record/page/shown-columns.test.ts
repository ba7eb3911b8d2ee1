/*
 * Checks which columns remain as the room shrinks from 1460 to 480 pixels.
 */
import { expect, test } from 'vitest';
import { columnsBesideForms } from './shown-columns.ts';

const column = (name: string, width: number, unit: '%' | 'px' = '%') => ({ name, column: { width, unit } });
const columns = [column('history', 25), column('visit', 30), column('fixed', 30), column('charts', 20)];

// At 830 pixels, charts would get 830 * 20 / 105 = 158, under 240, and leaves. History then gets
// 830 * 25 / 85 = 244, so the rest stay.
test.each([
  ['room for all', 1460, 'history visit fixed charts'],
  ['one form at 1280 pixels', 830, 'history visit fixed'],
  ['a wide form', 740, 'history visit'],
  ['two forms: the visit stays', 480, 'history visit'],
])('%s', (_, room, shown) => {
  const isNeeded = ({ name }: { name: string }) => name === 'history' || name === 'visit';
  const found = columnsBesideForms(columns, room, isNeeded);
  expect(found.map(({ name }) => name).join(' ')).toBe(shown);
});
