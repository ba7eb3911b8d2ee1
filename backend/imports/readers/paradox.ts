import { basename, extname } from 'node:path';
import { textDecoder } from './code-pages.ts';
import { ParadoxBlobs, textOfFormatted, withoutGraphicHead } from './paradox-blobs.ts';
import { type CellReader, cellReaders, isNothing } from './paradox-cells.ts';
import { ParadoxCipher } from './paradox-cipher.ts';
import type {
  RecordCell,
  RecordColumn,
  RecordTable,
  RecordTableOptions,
  TableRecord,
} from './record-table.ts';
import { TableFile } from './table-file.ts';
import { unreadable } from './texts.ts';

interface Field extends RecordColumn {
  offset: number;
  size: number;
  /** Not for texts, and for what is in the memo file. */
  read?: CellReader;
}

interface Header {
  records: number;
  recordSize: number;
  headerSize: number;
  blockSize: number;
  blocks: number;
  firstBlock: number;
  codePage: number;
  /** Of a table with a password. */
  cipher: ParadoxCipher | null;
  fields: Field[];
}

const BLOCK_HEAD = 6;

export async function openParadoxTable(
  path: string,
  options: RecordTableOptions = {},
): Promise<Omit<RecordTable, 'rows'>> {
  const header = await readHeader(path, options.codePage);
  const { fields, records, recordSize } = header;
  const codePage = options.codePage ?? header.codePage;
  const lostCells = new Map<string, number>();
  return {
    name: basename(path, extname(path)),
    codePage,
    columns: fields.map(({ name, type, kind }) => ({ name, type, kind })),
    records,
    lostCells,
    async *pieces() {
      const decode = textDecoder(codePage);
      const blobs = new ParadoxBlobs(path, header.cipher);
      const readBlob = ({ name, type, kind }: Field, bytes: Buffer): RecordCell => {
        if (options.withoutMemos) return null;
        const content = blobs.read(bytes);
        if (content === undefined) lostCells.set(name, (lostCells.get(name) ?? 0) + 1);
        if (!content?.length) return null;
        if (type === 'Graphic') return withoutGraphicHead(content);
        if (kind === 'bytes') return content;
        const text = type === 'Formatted memo' ? textOfFormatted(content) : content;
        return decode(text.toString('latin1')).replace(/\0+$/, '');
      };
      const file = await TableFile.open(path);
      let found = 0;
      try {
        for await (const block of readBlocks(path, file, header)) {
          // Converted once for all cells that are written as text.
          const text = block.toString('latin1');
          const read: TableRecord[] = [];
          for (let start = 0; start < block.length; start += recordSize, found++)
            read.push({
              isDeleted: false,
              cells: fields.map((field) => {
                const { type, offset, size } = field;
                const at = start + offset;
                if (type === 'Alpha') return decode(upToNul(text, at, at + size)) || null;
                if (!field.read) return readBlob(field, block.subarray(at, at + size));
                return isNothing(block, at, size) ? null : field.read(block, at, size);
              }),
            });
          yield read;
        }
      } finally {
        await file.close();
        blobs.close();
      }
      if (found !== records) unreadable(path, 'cut-off');
    },
  };
}

/** The records of one block after the other. Each block names the next one. */
async function* readBlocks(path: string, file: TableFile, header: Header): AsyncGenerator<Buffer> {
  const { blockSize, blocks, headerSize, recordSize } = header;
  let next = header.firstBlock;
  for (let count = 0; next; count++) {
    // A damaged file may name a block twice.
    if (next > blocks || count === blocks) unreadable(path, 'not-a-table');
    const stored = await file.read(headerSize + (next - 1) * blockSize, blockSize);
    const block = header.cipher?.readBlock(stored, next) ?? stored;
    next = block.readUInt16LE();
    // Where the last record begins. An empty block has a negative number.
    const last = block.readInt16LE(4);
    if (last < 0) continue;
    const end = BLOCK_HEAD + last + recordSize;
    if (last % recordSize || end > blockSize) unreadable(path, 'not-a-table');
    yield block.subarray(BLOCK_HEAD, end);
  }
}

async function readHeader(path: string, chosenPage: number | undefined): Promise<Header> {
  const file = await TableFile.open(path);
  try {
    const start = await file.read(0, FIELDS_FROM_4);
    const [recordSize, headerSize, fieldCount] = [
      start.readUInt16LE(),
      start.readUInt16LE(2),
      start.readUInt16LE(0x21),
    ];
    const [type, version, blockSize] = [start[4]!, start[0x39]!, start[5]! * 1024];
    // Other files of a table are its indexes.
    if (![0, 2].includes(type) || !recordSize || !blockSize || headerSize < FIELDS_FROM_4)
      unreadable(path, 'not-a-table');
    const bytes = await file.read(0, headerSize);
    const codePage = (version >= 5 && start.readUInt16LE(0x6a)) || WINDOWS_CODE_PAGE;
    const fields = readFields(path, bytes, fieldCount, version, textDecoder(chosenPage ?? codePage));
    if (fields.reduce((sum, { size }) => sum + size, 0) !== recordSize) unreadable(path, 'not-a-table');
    return {
      records: start.readUInt32LE(6),
      recordSize,
      headerSize,
      blockSize,
      blocks: start.readUInt16LE(0x0c),
      firstBlock: start.readUInt16LE(0x0e),
      codePage,
      cipher: cipherOf(start),
      fields,
    };
  } finally {
    await file.close();
  }
}

const WINDOWS_CODE_PAGE = 1252;

/** Newer versions write the key in another place, and a mark in that of the older ones. */
function cipherOf(header: Buffer): ParadoxCipher | null {
  const old = header.readUInt32LE(0x25);
  const key = old === NEWER_KEY ? header.readUInt32LE(0x5c) : old;
  return key ? new ParadoxCipher(key) : null;
}
const NEWER_KEY = 0xff00ff00;

/** Where the fields are described, before Paradox 4 and since. */
const [FIELDS_BEFORE_4, FIELDS_FROM_4] = [0x58, 0x78];

/** Types and sizes come first, then the table's name in a place of fixed length, then the fields' names. */
function readFields(
  path: string,
  header: Buffer,
  count: number,
  version: number,
  decode: (bytes: string) => string,
): Field[] {
  const types = version >= 5 ? FIELDS_FROM_4 : FIELDS_BEFORE_4;
  let nameAt = types + 2 * count + 4 + 4 * count + (version >= 12 ? 261 : 79);
  let offset = 0;
  return Array.from({ length: count }, (_, index) => {
    const [code, length] = [header[types + 2 * index], header[types + 2 * index + 1]];
    const kind = cellReaders[code ?? 0];
    const end = header.indexOf(0, nameAt);
    if (!kind || length === undefined || end < 0) return unreadable(path, 'not-a-table');
    const size = kind.size ?? length;
    const field = { ...kind, name: decode(header.toString('latin1', nameAt, end)), offset, size };
    nameAt = end + 1;
    offset += size;
    return field;
  });
}

function upToNul(text: string, from: number, until: number): string {
  let end = from;
  while (end < until && text.charCodeAt(end)) end++;
  return text.slice(from, end);
}
