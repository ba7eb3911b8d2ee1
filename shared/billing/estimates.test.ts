import { expect, test } from 'vitest';
import { euros, times } from '../money.ts';
import { blankCodeLine, quantityOf } from './act-line.ts';
import { unbilledActs } from './estimates.ts';

/** "3 DS1 16 O" is an act at 50 € each: how many, its code or else its label, the tooth and the face. */
const lines = (text: string) =>
  text.split(', ').map((act) => {
    const [number, name, dent = '', face = ''] = act.split(' ') as [string, string, string?, string?];
    const what = name.startsWith('DS') ? { code: name } : { desc: name };
    return {
      ...blankCodeLine(number),
      ...what,
      dent,
      face,
      tarif: euros(times(5000, quantityOf({ number }))),
    };
  });

test.each([
  ['1 DS1, 1 DS2 16', '1 DS1 26', '1 DS2 16'],
  ['3 DS1', '1 DS1', '2 DS1'],
  ['2,3 DS1', '1 DS1', '1,3 DS1'],
  ['1 Gouttière, 1 Implant', '1 Implant', '1 Gouttière'],
  ['1 DS1, 1 DS1 16 O, 1 DS1 16 M', '1 DS1 16 M', '1 DS1, 1 DS1 16 O'],
  ['1 DS1 16 O, 1 DS1 26', '1 DS1 16 M', '1 DS1 26'],
  // An act that was added on another tooth leaves the planned one.
  ['1 DS1 16', '1 DS1 26', '1 DS1 16'],
])('of %s, once %s is billed, %s waits', (planned, billed, waiting) => {
  const told = unbilledActs(lines(planned), lines(billed)).map((line) => ({ ...line, uuid: '' }));
  expect(told).toEqual(lines(waiting).map((line) => ({ ...line, uuid: '' })));
});
