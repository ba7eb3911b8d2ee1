import { expect, test } from 'vitest';
import { writeWordCharacters } from './word-characters.ts';

const inFont = (font: string, text: string, more = '') =>
  `<w:r><w:rPr><w:rFonts w:ascii="${font}"/>${more}</w:rPr><w:t>${text}</w:t></w:r>`;
const field = (data: string) =>
  `<w:r><w:fldChar w:fldCharType="begin"><w:ffData>${data}</w:ffData></w:fldChar></w:r>`;
const tick = (values: string) => field(`<w:checkBox><w:sizeAuto/>${values}</w:checkBox>`);

test.each([
  ['<w:t>1</w:t><w:noBreakHyphen/><w:t>2</w:t>', '1‑2'],
  ['<t>1</t><noBreakHyphen></noBreakHyphen><t>2</t>', '1‑2'],
  ['<w:sym w:font="Symbol" w:char="F0A3"/><w:t>5 mg</w:t>', '≤5 mg'],
  ['<w:sym w:font="Symbol" w:char="003C"/><w:t>5</w:t>', '&#60;5'],
  ['<w:sym w:font="MS Gothic" w:char="2612"/>', '☒'],
  [`${inFont('Symbol', 'm')}<w:r><w:t>g</w:t></w:r>`, 'μg'],
  [inFont('Wingdings', '\uf0fe&#xF0E0;&#61694;'), '☑→☑'],
  [inFont('Symbol', '5 &lt; 6 ´ 2'), '5 &lt; 6 × 2'],
  // Only its own font shows it.
  [inFont('Wingdings', '\uf0ff'), '\uf0ff'],
  [inFont('Arial', 'm', '<w:rPrChange><w:rPr><w:rFonts w:ascii="Symbol"/></w:rPr></w:rPrChange>'), 'm'],
  [tick('<w:default w:val="0"/><w:checked/>') + tick('<w:default w:val="1"/><w:checked w:val="0"/>'), '☒☐'],
  [tick('<w:default w:val="1"/>'), '☒'],
  [
    field(
      '<w:ddList><w:result w:val="1"/><w:listEntry w:val="matin"/><w:listEntry w:val="soir"/></w:ddList>',
    ),
    'soir',
  ],
])('%s', (xml, text) => {
  expect(writeWordCharacters(xml).replace(/<[^>]*>/g, '')).toBe(text);
});
