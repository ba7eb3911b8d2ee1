import { Readable } from 'node:stream';
import { strToU8, zipSync } from 'fflate';
import { expect, test } from 'vitest';
import { readWordDocumentText } from './word-text.ts';

const read = async (bytes: Uint8Array) =>
  (await readWordDocumentText(Readable.from([Buffer.from(bytes)]))).body;

const CONTENT = 'application/vnd.openxmlformats-officedocument.wordprocessingml.document.main+xml';
const docx = (body: string) =>
  zipSync({
    '[Content_Types].xml': strToU8(
      `<Types><Override PartName="/word/document.xml" ContentType="${CONTENT}"/></Types>`,
    ),
    'word/document.xml': strToU8(
      `<w:document xmlns:w="http://schemas.openxmlformats.org/wordprocessingml/2006/main"><w:body>${body}</w:body></w:document>`,
    ),
  });

/** A compound file with the two streams of a Word 97 document that has nothing but text. */
function doc(text: string): Buffer {
  const file = Buffer.alloc(512 * 19);
  const numbers = (at: number, ...values: number[]) =>
    values.forEach((value, index) => void file.writeInt32LE(value, at + 4 * index));
  const sector = (number: number) => 512 * (number + 1);
  file.write('d0cf11e0a1b11ae1', 'hex');
  numbers(24, 0x0003003e, 0x0009fffe, 6, 0, 0, 1, 1, 0, 4096, -2, 0, -2, 0, 0, ...Array(108).fill(-1));
  numbers(sector(0), -3, -2, 3, 4, 5, 6, 7, 8, 9, -2, 11, 12, 13, 14, 15, 16, 17, -2, ...Array(110).fill(-1));
  for (const [index, [name, type, right, child, start]] of (
    [
      ['Root Entry', 5, -1, 1, -2],
      ['WordDocument', 2, 2, -1, 2],
      ['1Table', 2, -1, -1, 10],
    ] as const
  ).entries()) {
    const entry = sector(1) + 128 * index;
    file.write(name, entry, 'utf16le');
    file.writeUInt16LE(2 * name.length + 2, entry + 64);
    file.writeUInt8(type, entry + 66);
    numbers(entry + 68, -1, right, child);
    numbers(entry + 116, start, type === 2 ? 4096 : 0);
  }
  const document = sector(2);
  numbers(document, 0xa5ec);
  file.writeUInt16LE(0x0200, document + 10);
  numbers(document + 0x4c, text.length);
  file.write(text, document + 1024, 'utf16le');
  const table = sector(10);
  file.writeUInt8(2, table);
  numbers(table + 1, 16, 0, text.length);
  numbers(table + 15, 1024);
  return file;
}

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
  ['<w:p><w:r><w:rPr><w:vanish/></w:rPr><w:t>2 cp</w:t></w:r><w:r><w:t>1 cp</w:t></w:r></w:p>', '1 cp'],
])('the text of %s', async (body, text) => {
  expect(await read(docx(body))).toBe(text);
});

test('a long text keeps its accents', async () => {
  // The first 4 KB or the second end within a letter.
  const text = `${'é'.repeat(3000)}-${'é'.repeat(3000)}`;
  expect(await read(docx(`<w:p><w:r><w:t>${text}</w:t></w:r></w:p>`))).toBe(text);
});

test('a .doc file has hyphens of its own', async () => {
  expect(await read(doc('Lévo\x1fthyrox 1\x1e2 cp\r'))).toBe('Lévothyrox 1‑2 cp');
});
