import { text } from 'node:stream/consumers';
import { SaxesParser } from 'saxes';
import { findElements, parseXml } from '#shared/xml/read.ts';
import type { SourceTable } from '../source.ts';
import { unreadable } from './texts.ts';
import { openZip } from './zip.ts';

type Row = (string | null)[];

/** Reads the first sheet of a workbook. Its first row names the columns. Numbers come as their digits. */
export async function readWorkbook(path: string, name: string): Promise<SourceTable> {
  const rows = readRows(path);
  const header = await rows.next();
  const columns = header.done ? [] : header.value.map((cell) => (cell ?? '').trim());
  return { name, columns, rows };
}

async function* readRows(path: string): AsyncGenerator<Row> {
  const zip = await openZip(path);
  const part = (name: string) => zip.entries.find((entry) => entry.name.toLowerCase() === name.toLowerCase());
  const readPart = async (name: string) => {
    const entry = part(name) ?? unreadable(path, 'not-a-workbook');
    return parseXml(await text(await entry.open()));
  };
  try {
    const [sheet] = findElements(await readPart('xl/workbook.xml'), 'sheet');
    const id = sheet?.getAttribute('r:id');
    const target = findElements(await readPart('xl/_rels/workbook.xml.rels'), 'Relationship')
      .find((relationship) => relationship.getAttribute('Id') === id)
      ?.getAttribute('Target');
    const strings: string[] = [];
    const shared = part('xl/sharedStrings.xml');
    if (shared) for await (const string of parseStrings(await shared.open())) strings.push(string);
    const entry =
      part(target?.startsWith('/') ? target.slice(1) : `xl/${target}`) ?? unreadable(path, 'not-a-workbook');
    for await (const row of parseSheet(await entry.open(), strings))
      if (row.some((cell) => cell !== null)) yield row;
  } catch (error) {
    // What the ZIP and XML parsers say about a damaged file.
    if (error instanceof Error && error.name === 'Error') unreadable(path, 'cut-off');
    throw error;
  } finally {
    zip.close();
  }
}

/** The texts that cells refer to. A text may consist of several runs; its reading aid (`rPh`) isn't part of it. */
const parseStrings = (stream: AsyncIterable<Uint8Array>) =>
  parseParts<string>(stream, (parser, found) => {
    let string = '';
    let isText = false;
    let isAid = false;
    parser.on('opentag', ({ name }) => {
      if (name === 'si') string = '';
      if (name === 'rPh') isAid = true;
      isText = name === 't' && !isAid;
    });
    parser.on('text', (piece) => {
      if (isText) string += piece;
    });
    parser.on('closetag', ({ name }) => {
      isText = false;
      if (name === 'rPh') isAid = false;
      if (name === 'si') found(string);
    });
  });

const parseSheet = (stream: AsyncIterable<Uint8Array>, strings: readonly string[]) =>
  parseParts<Row>(stream, (parser, found) => {
    let row: Row = [];
    let cell = { column: 0, type: '' };
    let value: string | null = null;
    let isValue = false;
    parser.on('opentag', ({ name, attributes }) => {
      if (name === 'row') row = [];
      if (name === 'c') {
        const at = attributes.r as string | undefined;
        cell = { column: at ? columnOf(at) : row.length, type: (attributes.t as string) ?? 'n' };
        value = null;
      }
      isValue = name === 'v' || name === 't';
    });
    parser.on('text', (piece) => {
      if (isValue) value = (value ?? '') + piece;
    });
    parser.on('closetag', ({ name }) => {
      isValue = false;
      if (name === 'row') found(row);
      if (name !== 'c') return;
      while (row.length < cell.column) row.push(null);
      row[cell.column] = value === null ? null : cellText(value, cell.type, strings);
    });
  });

function cellText(value: string, type: string, strings: readonly string[]): string | null {
  if (type === 's') return strings[Number(value)] ?? null;
  if (type === 'e') return null;
  // A long number is written with an exponent, and 49.3 as 49.299999999999997.
  return type === 'n' && /[.e]/i.test(value) ? String(Number(value)) : value;
}

/** "AB12" is column 27, counted from 0. */
function columnOf(cell: string): number {
  let column = 0;
  for (const letter of cell.replace(/\d+$/, '')) column = column * 26 + letter.charCodeAt(0) - 64;
  return column - 1;
}

async function* parseParts<Part>(
  stream: AsyncIterable<Uint8Array>,
  listen: (parser: SaxesParser, found: (part: Part) => void) => void,
): AsyncGenerator<Part> {
  const parser = new SaxesParser();
  let parts: Part[] = [];
  parser.on('doctype', () => parser.fail('XML with a DOCTYPE is refused'));
  parser.on('error', (error) => {
    throw error;
  });
  listen(parser, (part) => parts.push(part));
  const decoder = new TextDecoder();
  for await (const bytes of stream) {
    parser.write(decoder.decode(bytes, { stream: true }));
    yield* parts;
    parts = [];
  }
  parser.close();
  yield* parts;
}
