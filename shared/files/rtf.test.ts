import { expect, test } from 'vitest';
import { rtfToText } from './rtf.ts';

test.each([
  [
    String.raw`{\rtf1\ansi{\fonttbl{\f0 Arial;}}{\*\generator Some;}\f0 Bonjour,\par Fi\'e8vre \{38\}}`,
    'Bonjour,\nFièvre {38}',
  ],
  [String.raw`{\rtf1\ansi\ansicpg1250 \'9aest {\b gras}\tab 2}`, 'šest gras\t2'],
  [String.raw`{\rtf1\uc1 10 \u8364? et {\uc0\u8364}\uc2\u-3911 ab!}`, '10 € et €\uf0b9!'],
  ['{\\rtf1 une\r\n ligne{\\pict 89504e47}', 'une ligne'],
])('%s', (rtf, text) => {
  expect(rtfToText(rtf)).toBe(text);
});
