/*
 * Tests the path from a stored file to the answer a model gets: storeDocument, then
 * readDocumentForAi, then fileAnswer. The helper `read` runs that whole path and gives back the
 * parsed answer, while the PDFs and most pictures are built in the tests themselves. The cases
 * cover PDFs with and without text, scans, long texts in parts, and one small file for several
 * other types.
 */
import { PDFDocument } from '@cantoo/pdf-lib';
import sharp from 'sharp';
import { expect, test } from 'vitest';
import { testPractice } from '../../app/testing.ts';
import { pdfFromTextPages, storeDocument } from '../../files/files.ts';
import { readDocumentForAi } from './document.ts';
import { fileAnswer } from './file-answer.ts';

type Bytes = Uint8Array | Buffer | string;

/** Stores a file, and reads it as `get_file_content` does. */
async function read(name: string, bytes: Bytes, { content = null as string | null, part = 1 } = {}) {
  const { db, doctor } = testPractice();
  const id = await storeDocument(
    { db, doctor },
    { source: 'upload', parts: [{ name, bytes: Buffer.from(bytes) }], place: (_, insertRow) => insertRow() },
  );
  // Sets the recognized text by hand: a string stands for a scan that was recognized earlier, null
  // for one that was not.
  db.run`UPDATE files SET content = ${content} WHERE id = ${id}`;
  const {
    text,
    images = [],
    isError,
  } = fileAnswer('mcp://file/1/2', await readDocumentForAi({ db, doctor }, id), part);
  // An error answer is a plain sentence and not JSON, so it must not be parsed.
  return isError ? { error: text } : { ...JSON.parse(text), images };
}

const jpeg = (side: number) =>
  sharp({ create: { width: side, height: side, channels: 3, background: '#88a' } })
    .jpeg()
    .toBuffer();

/** A PDF whose pages hold a text, a scanned picture, or nothing. */
async function pdfOf(...pages: (string | Buffer | null)[]): Promise<Uint8Array> {
  const pdf = await PDFDocument.create();
  for (const content of pages) {
    const page = pdf.addPage([300, 300]);
    if (typeof content === 'string') page.drawText(content);
    else if (content) page.drawImage(await pdf.embedJpg(content), { width: 300, height: 300 });
  }
  return pdf.save();
}

test('a PDF gives its text page by page, and pictures only of the pages that have none', async () => {
  // The four pages differ on purpose: text, a picture 2000 pixels wide, text, and nothing. Page 2
  // must come as a picture and page 4 must be named as having neither.
  const answer = await read('a.pdf', await pdfOf('Un', await jpeg(2000), 'Trois', null));
  expect(answer).toMatchObject({
    ...{
      kind: 'PDF',
      page_count: 4,
      page_pictures: expect.stringContaining('pages 2 have'),
      pages_without_text: '4',
    },
    pages: [{ page: 1, text: 'Un' }, { text: null }, { text: 'Trois' }, { text: null }],
  });
  // The picture was 2000 pixels wide, so 1600 shows that it was reduced to PICTURE_SIDE.
  const { width } = await sharp(Buffer.from(answer.images[0].data, 'base64')).metadata();
  expect([answer.images.length, width]).toEqual([1, 1600]);
});

test('a scan gives what was recognised in it, else the pictures of its first pages', async () => {
  // Twelve pages are two more than the ten pictures a reading gives, which is why pages 11–12 are
  // reported as not given.
  const scan = await pdfOf(...Array(12).fill(await jpeg(50)));
  expect(await read('a.pdf', scan, { content: 'Texte reconnu' })).toMatchObject({
    ...{ kind: 'scanned PDF', text: 'Texte reconnu', images: [] },
  });
  const answer = await read('a.pdf', scan);
  expect(answer).toMatchObject({ kind: 'scanned PDF', page_count: 12, pages_not_given: 'pages 11–12' });
  expect(answer.images).toHaveLength(10);
  expect(await read('a.pdf', await pdfOf(null))).toEqual({
    error: expect.stringContaining('its text was not recognized'),
  });
});

test('a long text comes in parts that lose nothing', async () => {
  // These lines make 97,889 characters. At 40,000 a part that gives three parts, the last with
  // 17,889, so the three joined must equal the whole.
  const long = Array.from({ length: 9000 }, (_, line) => `ligne ${line}`).join('\n');
  const first = await read('a.txt', long);
  expect(first.next).toContain('part 2');
  const parts = await Promise.all([1, 2, 3].map((part) => read('a.txt', long, { part })));
  expect(parts.map(({ text }) => text).join('')).toBe(long);
  // Each page gets 50 lines of 80 characters, and the count of 3 shows that none of them runs over
  // onto a further page.
  const pages = await pdfFromTextPages(Array.from({ length: 3 }, () => Array(50).fill('mot '.repeat(20))));
  expect((await read('a.pdf', pages)).page_count).toBe(3);
});

// The extension in the name decides which reader runs. Bytes that need work come from a function,
// called when the test runs; this also lets a row use smallBmp, a const declared further down that
// can't be read yet while the table is being built.
test.each<[string, Bytes | (() => Promise<Bytes>), object]>([
  ['a.rtf', '{\\rtf1 Bonjour\\par vous}', { kind: 'RTF document', text: 'Bonjour\nvous' }],
  ['a.html', '<style>p{}</style><p>Fièvre &amp; toux</p><script>x()</script>', { text: 'Fièvre & toux' }],
  [
    'a.html',
    '<p><strike>Amlo</strike><s>dipine</s> Rami<span>pril</span></p>~~~~~~',
    { text: '~~Amlodipine~~ Ramipril\n~~~~~~' },
  ],
  [
    'a.png',
    () =>
      sharp({ create: { width: 9, height: 9, channels: 4, background: '#0000' } })
        .png()
        .toBuffer(),
    { images: [{ mimeType: 'image/png' }] },
  ],
  ['a.bmp', () => Promise.resolve(smallBmp), { kind: 'picture', images: [{ mimeType: 'image/jpeg' }] }],
  ['a.jpg', 'no picture', { error: expect.stringContaining('This picture cannot be read') }],
  ['a.pdf', '%PDF-1.4 broken', { error: 'This PDF cannot be read (it may be damaged).' }],
  ['a.DCM', 'x', { error: expect.stringContaining('(.dcm)') }],
])('%s', async (name, bytes, answer) => {
  expect(await read(name, typeof bytes === 'function' ? await bytes() : bytes)).toMatchObject(answer);
});

/** One blue pixel with 24 bits. */
const smallBmp = Buffer.from(
  '424d3a0000000000000036000000280000000100000001000000010018000000000004000000130b0000130b00000000000000000000ff000000',
  'hex',
);
