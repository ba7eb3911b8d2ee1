/*
 * Runs small pieces of Word's XML through writeWordCharacters and compares the text that is left
 * once the tags are gone. The helpers build the runs and fields that recur in the table, so a case
 * shows only the font, values or field marks it is about. The last test expects its input back
 * unchanged instead, at a size where trying each beginning up to the end would take far too long.
 */
import { expect, test } from 'vitest';
import { writeWordCharacters } from './word-characters.ts';

/**
 * What `more` holds comes after the run's font, so a tracked change there names its earlier font
 * second.
 */
const inFont = (font: string, text: string, more = '') =>
  `<w:r><w:rPr><w:rFonts w:ascii="${font}"/>${more}</w:rPr><w:t>${text}</w:t></w:r>`;
const mark = (type: string) => `<w:fldChar w:fldCharType="${type}"/>`;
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
  [inFont('Symbol', '5\u00a0&lt; 6 ´ 2'), '5\u00a0&lt; 6 × 2'],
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
  // A condition compares what another field gave: its own result follows.
  [
    `${mark('begin')}<w:instrText> IF </w:instrText>
${mark('begin')}<w:instrText> MERGEFIELD Sexe </w:instrText>${mark('separate')}<w:t>F</w:t>${mark('end')}
<w:instrText> = "F" "née" "né" </w:instrText>${mark('separate')}<w:t>née</w:t>${mark('end')}<w:t> le 3</w:t>`,
    ' IF  MERGEFIELD Sexe  = "F" "née" "né" née le 3',
  ],
  // A field without an end keeps nothing back.
  [`${mark('begin')}<w:instrText/><w:t>5 mg</w:t>`, '5 mg'],
])('%s', (xml, text) => {
  // Entities aren't decoded, so an escaped "&#60;" is expected as such.
  expect(writeWordCharacters(xml).replace(/<[^>]*>|\n/g, '')).toBe(text);
});

test('a file of form fields that never end holds nobody up', () => {
  const xml = '<w:ffData>'.repeat(500_000);
  // Compared outside `expect`, so that a failure reports a boolean and not five million
  // characters.
  expect(writeWordCharacters(xml) === xml).toBe(true);
});
