/*
 * Packs a few PDFs into one compressed tar archive and unpacks it again, all in memory. Packing
 * writes a header block, the data and zero padding for each file, and the reader walks the same
 * blocks from header to header. Both sides share the block size and the checksum, so a change to
 * one has to be matched in the other.
 */
import { promisify } from 'node:util';
import { brotliCompress, brotliDecompress, constants } from 'node:zlib';
import { refuse } from '../../core/refusal.ts';

/** One PDF that the CNS made of a deposited document. */
export interface CnsOriginal {
  name: string;
  data: Buffer;
}

const BLOCK = 512;
const LARGEST_ARCHIVE = 64 * 1024 * 1024;
/**
 * The first character can't be a dot and no slash is allowed. At most 100 characters fit, the
 * width of the header's name field.
 */
const allowedName = /^\w[\w .-]{0,99}$/;
/**
 * Rounds up to whole blocks: 513 bytes take 1024, 512 stay 512, and an empty file takes none.
 */
const padded = (size: number) => Math.ceil(size / BLOCK) * BLOCK;

/** Packs PDFs as a ustar archive, compressed with Brotli. */
export function packCnsOriginalsArchive(originals: readonly CnsOriginal[], time: Date): Promise<Buffer> {
  const entries = originals.flatMap(({ name, data }) => [
    header(name, data.length, time),
    data,
    Buffer.alloc(padded(data.length) - data.length),
  ]);
  const tar = Buffer.concat([...entries, Buffer.alloc(2 * BLOCK)]);
  const params = {
    [constants.BROTLI_PARAM_QUALITY]: 9,
    [constants.BROTLI_PARAM_LGWIN]: 24,
    [constants.BROTLI_PARAM_SIZE_HINT]: tar.length,
  };
  return promisify(brotliCompress)(tar, { params });
}

/** Refuses an archive that is damaged, cut short, or has a name that could leave its folder. */
export async function readCnsOriginalsArchive(archive: Uint8Array): Promise<CnsOriginal[]> {
  const damaged = () => refuse('cns_originals_damaged');
  // Output beyond 64 MiB makes the decompression fail, which is reported as damage like any other
  // error.
  const tar = await promisify(brotliDecompress)(archive, { maxOutputLength: LARGEST_ARCHIVE }).catch(damaged);
  const originals: CnsOriginal[] = [];
  for (let at = 0; at + BLOCK <= tar.length; ) {
    const block = tar.subarray(at, at + BLOCK);
    if (block.every((byte) => byte === 0)) break;
    const field = (start: number, length: number) =>
      block.toString('utf8', start, start + length).split('\0')[0]!;
    const [name, size] = [field(0, 100), Number.parseInt(field(124, 12), 8)];
    const start = at + BLOCK;
    // `!(size >= 0 …)` also catches NaN from an unreadable size field, which `size < 0` would let
    // through.
    if (Number.parseInt(field(148, 8), 8) !== checksum(block) || !(size >= 0 && start + size <= tar.length))
      damaged();
    // Both '0' and an empty type mark a regular file. Other entries are skipped, but their size
    // still moves the reader on.
    if (['0', ''].includes(field(156, 1))) {
      // A filled prefix field would put a folder in front of the name, so it is refused too.
      if (!allowedName.test(name) || field(345, 155)) damaged();
      originals.push({ name, data: tar.subarray(start, start + size) });
    }
    at = start + padded(size);
  }
  return originals;
}

function header(name: string, size: number, time: Date): Buffer {
  const block = Buffer.alloc(BLOCK);
  // Numbers are octal text with leading zeros: a size of 1000 becomes `00000001750`. The byte
  // after it stays zero and ends the field.
  const octal = (value: number, at: number, digits: number) =>
    block.write(value.toString(8).padStart(digits, '0'), at);
  block.write(name, 0, 100);
  octal(0o644, 100, 7);
  octal(0, 108, 7);
  octal(0, 116, 7);
  octal(size, 124, 11);
  octal(Math.floor(time.getTime() / 1000), 136, 11);
  block.write('0', 156);
  block.write('ustar\u000000', 257);
  // Has to be written last, since it sums up all the other fields.
  octal(checksum(block), 148, 7);
  return block;
}

/** The checksum's own field counts as blanks. */
const checksum = (block: Buffer) =>
  block.reduce((sum, byte, at) => sum + (at >= 148 && at < 156 ? 32 : byte), 0);
