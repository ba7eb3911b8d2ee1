import { expect, test } from 'vitest';
import { rtfToText } from './rtf.ts';

/** The third font has a character set of its own, and the fourth one has none. */
const FONTS = String.raw`{\rtf1\ansi\ansicpg1250\deff0{\fonttbl{\f0\fswiss\fcharset0 Arial;}{\f1\fnil\fcharset2{\*\panose 05} Symbol;}
{\f2\fcharset238 Arial CE{\*\falt Arial};}{\f3 Helv;}}`;

test.each([
  [
    String.raw`{\rtf1\ansi{\fonttbl{\f0 Arial;}}{\*\generator Some;}\f0 Bonjour,\par Fi\'e8vre \{38\}}`,
    'Bonjour,\nFièvre {38}',
  ],
  [String.raw`{\rtf1\ansi\ansicpg1250 \'9aest {\b gras}\tab 2}`, 'šest gras\t2'],
  [String.raw`{\rtf1\uc1 10 \u8364? et {\uc0\u8364}\uc2\u-3911 ab!}`, '10 € et €\uf0b9!'],
  ['{\\rtf1 une\r\n ligne{\\pict 89504e47}', 'une ligne'],
  [
    `${FONTS} 62,5 {\\f1 m}g {\\f1\\'a3\\u-3920\\'b0}C {\\f1 \\'a3\\plain\\'a3} {\\f2 Kova\\'e8} {\\f3 \\'e8} \\'e8}`,
    '62,5 μg ≤°C ≤£ Kovač č è',
  ],
  [
    `${FONTS}{\\strike Amlo}{\\b\\striked1 dipine\\par 10 mg}\\strike\\strike0  Ramipril\\par ~~~~~~ 10\\super 9\\nosupersub /L}`,
    '~~Amlodipine~~\n~~10 mg~~ Ramipril\n~~~~~~ 10⁹/L',
  ],
  [
    '{\\rtf1 a\\nestcell b\\nestcell{\\*\\nesttableprops\\trowd\\nestrow}{\\nonesttables\\par}c\\cell\\row d}',
    'a\tb\nc\nd',
  ],
  [
    String.raw`${FONTS} 62,5 {\field{\*\fldinst {\f1 SYMBOL 109 \\f "Symbol" \\s 12}}{\fldrslt {\f3\fs24}}}g {\field{\*\fldinst HYPERLINK "a"}{\fldrslt 1 cp}}}`,
    '62,5 μg 1 cp',
  ],
])('%s', (rtf, text) => {
  expect(rtfToText(rtf)).toBe(text);
});
