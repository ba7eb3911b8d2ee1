/*
 * Checks the text that is read from Word files, which are built in memory so that each case holds
 * just the markup or format bytes it is about. The docx helper zips a few XML parts, and
 * word97Document lays out a binary ".doc" file. Both kinds go as a stream of one chunk through
 * readWordDocumentText, and the result is compared with the exact text, so stray blanks and line
 * ends fail too.
 */
import { Readable } from 'node:stream';
import { strToU8, zipSync } from 'fflate';
import { expect, test } from 'vitest';
import { type Part, word97Document } from './testing.ts';
import { readWordDocumentText } from './word-text.ts';

const read = async (bytes: Uint8Array) =>
  (await readWordDocumentText(Readable.from([Buffer.from(bytes)]))).body;

const TYPE = 'application/vnd.openxmlformats-officedocument.wordprocessingml';
/**
 * The smallest archive these tests need: the list of content types, a body and the endnotes, which
 * are there even when empty. The type can be changed to that of a template or a document with
 * macros.
 */
const docx = (body: string, { type = `${TYPE}.document.main+xml`, endnotes = '' } = {}) => {
  const part = (name: string, content: string) =>
    strToU8(
      `<w:${name} xmlns:w="http://schemas.openxmlformats.org/wordprocessingml/2006/main">${content}</w:${name}>`,
    );
  return zipSync({
    '[Content_Types].xml': strToU8(
      `<Types><Override PartName="/word/document.xml" ContentType="${type}"/><Override PartName="/word/endnotes.xml" ContentType="${TYPE}.endnotes+xml"/></Types>`,
    ),
    'word/document.xml': part('document', `<w:body>${body}</w:body>`),
    'word/endnotes.xml': part('endnotes', endnotes),
  });
};

// Struck-out runs are marked one by one and then joined: "~~Amlo~~~~dipine~~" loses the four
// tildes in the middle. In the indented case the blanks between tags must go, or "1" and "25"
// would not become "125", while the blank that is a run's whole text must stay.
test.each([
  ['<w:p><w:r><w:t>1</w:t><w:noBreakHyphen/><w:t>2 cp</w:t></w:r></w:p>', '1‑2 cp'],
  ['<w:p><w:r><w:sym w:font="Symbol" w:char="F0A3"/><w:t>5 mg</w:t></w:r></w:p>', '≤5 mg'],
  ['<w:p><w:r><w:sym w:font="Fantaisie" w:char="F0A3"/><w:t>5 mg</w:t></w:r></w:p>', '\ufffd5 mg'],
  [
    '<w:tbl><w:tr><w:tc><w:p><w:r><w:t>100</w:t><w:br/><w:t>1</w:t><w:tab/><w:t>cp</w:t></w:r></w:p></w:tc></w:tr></w:tbl>',
    '100\n1\tcp',
  ],
  [
    '<w:p><w:moveFrom w:id="1"><w:r><w:t>2 cp</w:t></w:r></w:moveFrom></w:p><w:p><w:r><w:t>2 cp</w:t></w:r></w:p>',
    '2 cp',
  ],
  ['<w:p><w:r><w:t>100</w:t><w:br></w:br><w:t>1 cp</w:t></w:r></w:p>', '100\n1 cp'],
  [
    '<w:p><w:r><w:rPr><w:b/><w:strike/></w:rPr><w:t>Amlo</w:t></w:r><w:r w:rsidR="1"><w:rPr><w:dstrike w:val="1"/></w:rPr><w:t>dipine</w:t></w:r><w:r><w:rPr><w:strike w:val="0"/></w:rPr><w:t> Ramipril</w:t></w:r></w:p>',
    '~~Amlodipine~~ Ramipril',
  ],
  [
    `<w:p>
      <w:r>
        <w:rPr>
          <w:strike/>
        </w:rPr>
        <w:t>62,5 </w:t>
        <w:sym w:font="Symbol" w:char="F06D"/>
      </w:r>
      <w:r>
        <w:t xml:space="preserve"> </w:t>
      </w:r>
      <w:r>
        <w:t>1</w:t>
      </w:r>
      <w:r>
        <w:t>25</w:t>
      </w:r>
    </w:p>`,
    '~~62,5 μ~~ 125',
  ],
  [
    '<w:p><w:r><w:rPr><w:strike/><w:rPrChange w:id="1"><w:rPr><w:b/></w:rPr></w:rPrChange></w:rPr><w:t>Aspirine</w:t></w:r></w:p>',
    '~~Aspirine~~',
  ],
  [
    '<w:p><w:r><w:t>10</w:t></w:r><w:r><w:rPr><w:vertAlign w:val="superscript"/></w:rPr><w:t>-9</w:t></w:r></w:p>',
    '10⁻⁹',
  ],
  ['<w:p><w:r><w:rPr><w:vanish/></w:rPr><w:t>2 cp</w:t></w:r><w:r><w:t>1 cp</w:t></w:r></w:p>', '1 cp'],
])('the text of %s', async (body, text) => {
  expect(await read(docx(body))).toBe(text);
});

// These types are replaced by that of a usual document before the package sees them. Endnotes come
// back under footnotes, where the two are joined and empty texts are left out.
test.each([
  `${TYPE}.template.main+xml`,
  'application/vnd.ms-word.document.macroEnabled.main+xml',
  'application/vnd.ms-word.template.macroEnabledTemplate.main+xml',
])('a letter of the type %s is read with its endnotes', async (type) => {
  const paragraph = (text: string) => `<w:p><w:r><w:t>${text}</w:t></w:r></w:p>`;
  const endnotes = `<w:endnote w:id="1">${paragraph('Selon le laboratoire')}</w:endnote>`;
  const letter = Buffer.from(docx(paragraph('Cher confrère'), { type, endnotes }));
  expect(await readWordDocumentText(Readable.from([letter]))).toMatchObject({
    ...{ body: 'Cher confrère', footnotes: 'Selon le laboratoire' },
  });
});

// Each "é" takes two bytes in UTF-8, and the single hyphen shifts the second half by one byte. So
// wherever the text starts, a cut at 4096 or at 8192 bytes would split a letter if it were not
// written as a numeric reference.
test('a long text keeps its accents', async () => {
  // The first 4 KB or the second end within a letter.
  const text = `${'é'.repeat(3000)}-${'é'.repeat(3000)}`;
  expect(await read(docx(`<w:p><w:r><w:t>${text}</w:t></w:r></w:p>`))).toBe(text);
});

// In the digits a format's code comes first, low byte first, and then its value: "370801" is
// 0x0837 with 1. In "096a01006df0" the value holds font 1, which is Symbol, and the character
// 0xf06d, shown as "μ". "370881" also counts as struck out, since only the lowest bit is tested.
// The last case has tildes and a private code of the letter's own, which must not be taken for
// marks of struck-out text.
test.each<[string, Part[]]>([
  ['Lévothyrox 1‑2 cp', [['Lévo\x1fthyrox 1\x1e2 cp']]],
  // The letter spacing is an odd number.
  ['Tension 13,5 (repos)', [['Tension 13'], [',5', '40880500'], [' (repos)', '408800004f4a0000']]],
  [
    '62,5 μg à 38 °C (3×)',
    [
      ['62,5 '],
      ['(', '096a01006df0'],
      ['g à 38 '],
      ['\uf0b0', '4f4a0100'],
      ['C (3'],
      ['\xb4', '4f4a0100'],
      [')'],
    ],
  ],
  [
    '~~Amlodipine~~ Ramipril\n~~62,5 μg~~',
    [
      ['Amlo', '370801'],
      ['dipine', '532a01'],
      [' Ramipril', '370800'],
      ['\r62,5 ', '370801'],
      ['m', '3708014f4a0100'],
      ['g', '370881'],
    ],
  ],
  [
    'Valide',
    [
      ['Périmé', '000801'],
      ['Valide', '000800'],
    ],
  ],
  ['10⁹ CO2', [['10'], ['9', '482a01'], [' CO'], ['2', '482a02']]],
  ['\tOui\tNon\nLatex\t\tX', [['\r\tOui\tNon\rLatex\t\tX', '', '0dc6080002810f26160000']]],
  ['a\tb\t\ndeux', [['a\x07b\x07'], ['\x07', '', '172401'], ['deux', '', '172401']]],
  // Somebody has pressed Enter in the second cell, which is empty.
  [
    'Latex\t\tX\t\ndeux',
    [['Latex\x07'], ['\r', '', '162401'], ['\x07X\x07'], ['\x07', '', '172401'], ['deux']],
  ],
  // The first cell is empty, and the row has too many cells for its formats to stand at their usual place.
  ['\tOui\tNon\t\nLatex', [['\x07Oui\x07Non\x07'], ['\x07', '', `172401${'0d840000'.repeat(4)}`], ['Latex']]],
  [
    'Allergie\tavant\nLatex\t\tX\t\naprès',
    [
      ['Allergie\x07avant\r'],
      ...['Latex\r', '\r', 'X\r'].map((cell): Part => [cell, '', '4b2401496602000000']),
      ['\r', '', '4b24014c2401496602000000'],
      ['après\x07'],
      ['\x07', '', '172401'],
    ],
  ],
  [
    'Oui ￼ non ￼ nom Weber ￼',
    [
      [
        'Oui \x13 FORMCHECKBOX \x01\x14\x15 non \x13 FORMDROPDOWN \x01\x15 nom \x13 FORMTEXT \x01\x14Weber\x15 \x01',
      ],
    ],
  ],
  ['~~~~~~~~\n�', [['~~~~~~~~\r\ue001']]],
])('the text of a .doc file: %s', async (text, parts) => {
  expect(await read(word97Document(...parts))).toBe(text);
});

test('a damaged letter whose last sector leads back to the first is read', async () => {
  // The table of sectors follows the header of 512 bytes, with four bytes for each sector. The
  // chain now runs from 10 to 17 and back to 10, and ends only because getSecIdChain stops at the
  // table's length.
  const letter = word97Document(['Cher confrère']);
  // The sectors 10 to 17 hold the tables.
  letter.writeInt32LE(10, 512 + 4 * 17);
  expect(await read(letter)).toBe('Cher confrère');
});
