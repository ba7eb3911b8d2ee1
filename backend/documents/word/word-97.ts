import AllocationTable from 'word-extractor/lib/ole-allocation-table.js';
import WordOleExtractor, { type CompoundFile, type Piece } from 'word-extractor/lib/word-ole-extractor.js';
import { isSymbolFont, raisedText, symbolText } from '#shared/files/word-characters.ts';
import { MARK, OWN_TAB, type ParagraphEnd } from '#shared/files/word-tables.ts';

/*
 * The package's reader of ".doc" files takes each odd letter spacing for a deletion, and knows neither symbols nor
 * struck-out text, and only simple tables. Here the formats are read that change what a text says. The package counts
 * on each text's length, so every character is replaced by exactly one.
 */

export const SOFT_HYPHEN = '\u00ad';
export const UNKNOWN = '\ufffd';
/** Stands for a picture, a comment, or a form field without a text. */
export const OBJECT = '\ufffc';

const { extractWordDocument, writePieces } = WordOleExtractor.prototype;

/** The package follows a chain of sectors without end if a damaged one leads back. */
AllocationTable.prototype.getSecIdChain = function (first) {
  const chain: number[] = [];
  for (let id = first; id >= 0 && chain.length < this._table.length; id = this._table[id] ?? -1)
    chain.push(id);
  return chain;
};

WordOleExtractor.prototype.extractWordDocument = function (file, document) {
  if (document.includes(LARGE_FORMATS_CODE)) this.largeFormats = readData(file);
  return extractWordDocument.call(this, file, document);
};

WordOleExtractor.prototype.writePieces = function (document, table) {
  writePieces.call(this, document, table);
  for (const piece of this._pieces)
    piece.text = piece.text
      .replace(/FORM(CHECKBOX|DROPDOWN) +\p{Cc}+/gu, markEmptyField)
      .replace(/\p{Cc}/gu, (character) => controls[character] ?? character)
      .replace(STRUCK, UNKNOWN)
      .replace(END, UNKNOWN);
  for (const position of floatingPictures(document, table)) {
    const piece = this._pieces.find(({ startCp, text }) => position < startCp + text.length);
    const at = position - (piece?.startCp ?? 0);
    if (piece) piece.text = piece.text.slice(0, at) + OBJECT + piece.text.slice(at + 1);
  }
};

const controls: Record<string, string> = {
  ...{ '\x01': OBJECT, '\x05': OBJECT },
  ...{ '\x1e': '\u2011', '\x1f': SOFT_HYPHEN },
};

/** The text of a field stands between \x14 and \x15. */
function markEmptyField(field: string): string {
  const end = field.indexOf('\x15');
  return end < 0 ? field : `${field.slice(0, end - 2)}\x14${OBJECT}${field.slice(end)}`;
}

const DELETED = 0x0800;
const STRIKES = [0x0837, 0x2a53];
/** 1 is raised, and 2 is lowered. */
const POSITION = 0x2a48;
const SYMBOL = 0x6a09;
const FONT = 0x4a4f;

const CELL_END = '\x07';
const IN_TABLE = 0x2416;
const DEPTH = 0x6649;
const ROW_END = 0x2417;
/** Within a cell, a usual new line ends the cells and rows of another table. */
const INNER_CELL_END = 0x244b;
const INNER_ROW_END = 0x244c;
const CELLS = 0xd608;
/** The paragraph's own tab stops. */
const TAB_STOPS = 0xc60d;
/** The place of formats that take much room, such as those of a row with many cells, in the stream "Data". */
const LARGE_FORMATS = 0x6646;
const LARGE_FORMATS_CODE = Buffer.from('4666', 'hex');

WordOleExtractor.prototype.writeCharacterProperties = function (document, table) {
  const fonts = fontNames(document, table);
  rewrite(this._pieces, readFormats(document, table, 0xfa), (formats) => {
    if (isOn(formats, DELETED)) return () => '\0';
    const isStruck = STRIKES.some((strike) => isOn(formats, strike));
    const isRaised = formats.get(POSITION) === 1;
    const font = fonts[formats.get(FONT) ?? -1];
    const symbol = formats.get(SYMBOL);
    if (!isStruck && !isRaised && !isSymbolFont(font) && symbol === undefined) return null;
    return (character) => {
      if (character < ' ') return character;
      const written =
        symbol !== undefined && character === '('
          ? symbolText(fonts[symbol & 0xffff], String.fromCharCode(symbol >>> 16))
          : symbolText(font, character);
      const shown = isRaised ? raisedText(written) : written;
      return isStruck ? strikeOut(shown) : shown;
    };
  });
};

WordOleExtractor.prototype.writeParagraphProperties = function (document, table) {
  rewrite(this._pieces, readFormats(document, table, 0x102), (ownFormats) => {
    const formats = largeFormats(this.largeFormats, ownFormats.get(LARGE_FORMATS)) ?? ownFormats;
    const isRowEnd = isOn(formats, ROW_END) || isOn(formats, INNER_ROW_END);
    const isInnerEnd = isOn(formats, INNER_CELL_END) || isOn(formats, INNER_ROW_END);
    if (!isRowEnd && !isInnerEnd && !isOn(formats, IN_TABLE))
      return formats.has(TAB_STOPS) ? (character) => (character === '\t' ? OWN_TAB_CODE : character) : null;
    const depth = Math.min(formats.get(DEPTH) || 1, MOST_DEPTH);
    const line = codeOf({ depth, ends: 'line' });
    const end = isRowEnd
      ? codeOf({ depth, ends: 'row', ...readCells(formats.cells) })
      : codeOf({ depth, ends: 'cell' });
    return (character) => {
      if (character === CELL_END) return end;
      if (character === '\r') return isInnerEnd ? end : line;
      return character === '\f' ? line : character;
    };
  });
  for (const piece of this._pieces)
    piece.text = piece.text
      .replaceAll(CELL_END, codeOf({ depth: 1, ends: 'cell' }))
      .replace(/[\r\f]/g, PARAGRAPH_END);
};

/** Replaces the characters whose formats have a writer, one by one. */
function rewrite(
  pieces: Piece[],
  runs: Iterable<Run>,
  writerOf: (formats: Formats) => ((character: string) => string) | null,
): void {
  const texts = pieces.map(({ text }) => text.split(''));
  for (const { start, end, formats } of runs) {
    const write = writerOf(formats);
    if (!write) continue;
    for (const [index, { startFilePos, bpc }] of pieces.entries()) {
      const characters = texts[index]!;
      const last = Math.min((end - startFilePos) / bpc, characters.length);
      for (let at = Math.max((start - startFilePos) / bpc, 0); at < last; at++)
        characters[at] = write(characters[at]!);
    }
  }
  for (const [index, piece] of pieces.entries()) piece.text = texts[index]!.join('');
}

/** Struck-out characters stand as codes for private use, by their place in this list, until the text is cut. */
const struck: string[] = [];
const STRUCK = /[\ue000-\uefff]+/g;

function strikeOut(character: string): string {
  const known = struck.indexOf(character);
  return String.fromCharCode(0xe000 + (known < 0 ? struck.push(character) - 1 : known));
}

/** Puts "~~" around what is struck out. */
export const markStruckOut = (text: string): string =>
  text.replace(
    STRUCK,
    (codes) => `~~${codes.replace(/./g, (code) => struck[code.charCodeAt(0) - 0xe000]!)}~~`,
  );

/** The ends of paragraphs, and the codes for private use that stand for them until the text is cut. */
const PARAGRAPH_END = '\uf100';
const OWN_TAB_CODE = '\uf101';
const ends = new Map([
  ['\r', PARAGRAPH_END],
  [OWN_TAB, OWN_TAB_CODE],
]);
const END = /[\uf100-\uf8ff]/g;
const MOST_ENDS = 0x800;
const MOST_DEPTH = 9;

function codeOf(end: ParagraphEnd): string {
  const written = `${MARK}${JSON.stringify(end)}${MARK}`;
  const known = ends.get(written);
  if (known) return known;
  // There must be a code left for each end without edges.
  if (end.edges && ends.size >= MOST_ENDS - 3 * MOST_DEPTH) return codeOf({ depth: end.depth, ends: 'row' });
  const code = String.fromCharCode(0xf100 + ends.size);
  ends.set(written, code);
  return code;
}

/** Writes the ends of paragraphs in the form that `readParagraphs` reads. */
export function markParagraphs(text: string): string {
  const marks = [...ends.keys()];
  return text.replace(END, (code) => marks[code.charCodeAt(0) - 0xf100] ?? UNKNOWN);
}

/** Reads where the cells of a row begin and end. */
function readCells(row: Buffer | undefined): Pick<ParagraphEnd, 'edges' | 'merged'> {
  const count = row?.[0] ?? 0;
  if (!row || row.length < 2 * count + 3) return {};
  const edges = Array.from({ length: count + 1 }, (_, index) => row.readInt16LE(2 * index + 1));
  const merged: number[] = [];
  for (let cell = count - 1; cell >= 0; cell--) {
    const flags = row[2 * count + 3 + 20 * cell] ?? 0;
    // A cell that is merged with the one before has no width of its own.
    if ((flags & 3) === 2) edges[cell] = edges[cell + 1]!;
    if ((flags & 0x60) === 0x20) merged.push(cell);
  }
  return { edges, merged };
}

class Formats extends Map<number, number> {
  cells?: Buffer;
}

interface Run {
  /** Its first byte in the file, and the one after its last. */
  start: number;
  end: number;
  formats: Formats;
}

const isOn = (formats: Formats, format: number) => ((formats.get(format) ?? 0) & 1) === 1;

/** A list of the file's table. Its place and size stand at the start of the document. */
function listAt(document: Buffer, table: Buffer, at: number): Buffer {
  const start = document.readUInt32LE(at);
  return table.subarray(start, start + document.readUInt32LE(at + 4));
}

/** Reads the formats of characters (at 0xfa) or paragraphs (at 0x102), which stand on pages of 512 bytes. */
function* readFormats(document: Buffer, table: Buffer, at: 0xfa | 0x102): Generator<Run> {
  const pages = listAt(document, table, at);
  const pageCount = Math.floor((pages.length - 4) / 8);
  for (let index = 0; index < pageCount; index++) {
    const number = pages.readUInt32LE(4 * (pageCount + 1 + index));
    const page = document.subarray(512 * number, 512 * (number + 1));
    const count = page[511] ?? 0;
    for (let entry = 0; entry < count; entry++) {
      const place = 2 * page[4 * (count + 1) + entry * (at === 0xfa ? 1 : 13)]!;
      if (!place) continue;
      const size = page[place]!;
      // A paragraph has its length in pairs of bytes, of which the first is its style.
      const formats =
        at === 0xfa
          ? page.subarray(place + 1, place + 1 + size)
          : page.subarray(place + (size ? 3 : 4), place + 2 * (size || page[place + 1]! + 1));
      yield {
        start: page.readUInt32LE(4 * entry),
        end: page.readUInt32LE(4 * (entry + 1)),
        formats: formatsOf(formats),
      };
    }
  }
}

/** The number of bytes that follow a format, by the last three bits of its code. */
const sizes = [1, 1, 2, 4, 2, 2, 0, 3];

function formatsOf(bytes: Buffer): Formats {
  const formats = new Formats();
  for (let at = 0; at + 2 < bytes.length; ) {
    const format = bytes.readUInt16LE(at);
    // Cells have their length in two bytes.
    const size =
      sizes[format >>> 13] || bytes[at + 2]! + 1 + (format === CELLS ? 256 * (bytes[at + 3] ?? 0) : 0);
    if (at + 2 + size <= bytes.length) formats.set(format, bytes.readUIntLE(at + 2, Math.min(size, 4)));
    if (format === CELLS) formats.cells = bytes.subarray(at + 4, at + 2 + size);
    at += 2 + size;
  }
  return formats;
}

/** The stream "Data" also holds the pictures, for which the package would take seconds. */
function readData(file: CompoundFile): Buffer {
  const { _secIds = [], _shortStream } = file.stream('Data');
  const { secSize, shortSecSize } = file._header;
  const sectors = _secIds.map((id) => {
    const at = _shortStream ? file._getFileOffsetForShortSec(id) : file._getFileOffsetForSec(id);
    return file._reader.buffer().subarray(at, at + (_shortStream ? shortSecSize : secSize));
  });
  return Buffer.concat(sectors);
}

function largeFormats(stream: Buffer | undefined, place: number | undefined): Formats | null {
  if (!stream || place === undefined || place + 2 > stream.length) return null;
  return formatsOf(stream.subarray(place + 2, place + 2 + stream.readUInt16LE(place)));
}

function fontNames(document: Buffer, table: Buffer): string[] {
  const fonts = listAt(document, table, 0x112);
  const names: string[] = [];
  for (let at = 4; at < fonts.length; at += fonts[at]! + 1)
    names.push(fonts.toString('utf16le', at + 40, at + fonts[at]! + 1).split('\0', 1)[0]!);
  return names;
}

/** The places in the text at which a drawing with a picture is anchored. Lines and text boxes have none. */
function floatingPictures(document: Buffer, table: Buffer): number[] {
  const anchors = listAt(document, table, 0x1da);
  const count = Math.floor((anchors.length - 4) / 30);
  if (count <= 0) return [];
  const pictures = drawingsWithPicture(listAt(document, table, 0x22a));
  return Array.from({ length: count }, (_, index) => index)
    .filter((index) => pictures.has(anchors.readUInt32LE(4 * (count + 1) + 26 * index)))
    .map((index) => anchors.readUInt32LE(4 * index));
}

const SHAPE = 0xf00a;
const SHAPE_PROPERTIES = 0xf00b;
const PICTURE = 0x0104;

/** The numbers of the drawings that are a picture, or a group with one. */
function drawingsWithPicture(records: Buffer): Set<number> {
  const found = new Set<number>();
  let drawing = 0;
  for (let at = 0; at + 16 <= records.length; ) {
    const [head, type] = [records.readUInt16LE(at), records.readUInt16LE(at + 2)];
    // One byte stands before each page's drawings.
    if (type < 0xf000) {
      at++;
      continue;
    }
    const isInGroup = (records[at + 12]! & 2) === 2;
    if (type === SHAPE && !isInGroup) drawing = records.readUInt32LE(at + 8);
    at += 8;
    if (type === SHAPE_PROPERTIES)
      for (let index = 0; index < head >>> 4 && at + 6 * index + 2 <= records.length; index++)
        if ((records.readUInt16LE(at + 6 * index) & 0x3fff) === PICTURE) found.add(drawing);
    const isContainer = (head & 15) === 15;
    if (!isContainer) at += records.readUInt32LE(at - 4);
  }
  return found;
}
