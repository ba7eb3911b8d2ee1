import { createCipheriv, createDecipheriv, randomBytes, scrypt } from 'node:crypto';
import { createReadStream, createWriteStream } from 'node:fs';
import { mkdir, open, rename, rm, stat } from 'node:fs/promises';
import { dirname } from 'node:path';
import { Readable, Transform } from 'node:stream';
import { pipeline } from 'node:stream/promises';
import { promisify } from 'node:util';
import { createGunzip, createGzip } from 'node:zlib';
import { closed } from '../core/files/files.ts';
import { reportAlive } from '../core/processes/process.ts';
import { ExchangePackageError, ExchangePackageReader, type ListedEntry } from './package-reader.ts';

/*
 * A package is one encrypted stream of named files. Header (36 bytes): "VNX1", version, the three scrypt numbers, 16
 * bytes of salt, 12 of initialisation vector. Then the AES-256-GCM text of a gzip stream, and 16 bytes of tag.
 */
const MAGIC = 'VNX1';
const VERSION = 1;
const HEADER_SIZE = 36;
const TAG_SIZE = 16;
const CIPHER = 'aes-256-gcm';
/** Costs an attacker 32 MB and 0.1 s for each guess. */
const keyCost = { logN: 15, r: 8, p: 1 };
const LONGEST_NAME = 1024;
const CHUNK = 2 ** 18;
const MOST_ON_FAT = 2 ** 32 - 2 ** 22;

/** A file of the package. Its bytes are in memory, made on demand, or on disk. */
export type ExchangeEntry = { name: string } & (
  | { buffer: Uint8Array }
  | { chunks: Iterable<Uint8Array>; size: number }
  | { filePath: string; size?: number }
);

/** Writes a package, which replaces a file of that name only once it is whole. */
export async function writeExchangePackage(
  path: string,
  password: string,
  entries: Iterable<ExchangeEntry> | AsyncIterable<ExchangeEntry>,
  onProgress?: (bytesSoFar: number, entryName: string) => void,
): Promise<{ bytes: number }> {
  const [salt, iv] = [randomBytes(16), randomBytes(12)];
  const header = Buffer.concat([
    Buffer.from(MAGIC),
    Buffer.from([VERSION, keyCost.logN, keyCost.r, keyCost.p]),
    salt,
    iv,
  ]);
  const cipher = createCipheriv(CIPHER, await deriveKey(password, { ...keyCost, salt }), iv);
  await mkdir(dirname(path), { recursive: true });
  const partial = `${path}.${randomBytes(6).toString('hex')}.part`;
  const file = createWriteStream(partial, { flags: 'wx', mode: 0o600, flush: true, highWaterMark: CHUNK });
  try {
    await pipeline(
      Readable.from(entryStream(entries, onProgress), { objectMode: false, highWaterMark: CHUNK }),
      createGzip({ level: 6, chunkSize: CHUNK }),
      cipher,
      framed(header, () => cipher.getAuthTag()),
      file,
    );
    await rename(partial, path);
  } catch (error) {
    await closed(file);
    await rm(partial, { force: true }).catch(() => {});
    // Some systems call a drive full whose files can't be larger than 4 GB.
    const isTooLarge = (error as NodeJS.ErrnoException).code === 'ENOSPC' && file.bytesWritten > MOST_ON_FAT;
    throw isTooLarge ? Object.assign(error as Error, { code: 'EFBIG' }) : error;
  }
  return { bytes: (await stat(path)).size };
}

async function* entryStream(
  entries: Iterable<ExchangeEntry> | AsyncIterable<ExchangeEntry>,
  onProgress?: (bytesSoFar: number, entryName: string) => void,
): AsyncGenerator<Uint8Array> {
  let total = 0;
  for await (const entry of entries) {
    const name = Buffer.from(entry.name);
    if (!name.length || name.length > LONGEST_NAME)
      throw new Error(`Invalid container entry name: ${entry.name}`);
    const size = await sizeOf(entry);
    const head = Buffer.alloc(1 + 2 + name.length + 8);
    head.writeUInt8(1);
    head.writeUInt16BE(name.length, 1);
    name.copy(head, 3);
    head.writeBigUInt64BE(BigInt(size), 3 + name.length);
    yield head;
    yield* bodyOf(entry, size);
    total += size;
    onProgress?.(total, entry.name);
  }
  yield Buffer.from([0]);
}

const sizeOf = async (entry: ExchangeEntry): Promise<number> =>
  'buffer' in entry
    ? entry.buffer.length
    : (entry.size ?? ('filePath' in entry ? (await stat(entry.filePath)).size : 0));

async function* bodyOf(entry: ExchangeEntry, size: number): AsyncGenerator<Uint8Array> {
  if ('buffer' in entry) {
    if (size) yield entry.buffer;
    return;
  }
  const [chunks, source] =
    'chunks' in entry
      ? [entry.chunks, entry.name]
      : [createReadStream(entry.filePath, { highWaterMark: CHUNK }), entry.filePath];
  let count = 0;
  for await (const chunk of chunks) {
    count += chunk.length;
    if (count > size) throw new Error(`File grew while exporting: ${source}`);
    reportAlive();
    yield chunk;
  }
  if (count < size) throw new Error(`File shrank while exporting: ${source}`);
}

/** Puts the header before the text and the tag behind it, which is known once the text has ended. */
function framed(header: Buffer, tag: () => Buffer): Transform {
  let isFirst = true;
  return new Transform({
    highWaterMark: CHUNK,
    transform(chunk, _, done) {
      if (isFirst) this.push(header);
      isFirst = false;
      done(null, chunk);
    },
    flush(done) {
      done(null, tag());
    },
  });
}

interface KeyCost {
  logN: number;
  r: number;
  p: number;
}
export interface PackageHeader extends KeyCost {
  salt: Buffer;
  iv: Buffer;
  /** Of the whole file. */
  size: number;
}

const deriveKey = (password: string, { logN, r, p, salt }: KeyCost & { salt: Buffer }): Promise<Buffer> =>
  (promisify(scrypt) as (...input: unknown[]) => Promise<Buffer>)(password.normalize('NFKC'), salt, 32, {
    N: 2 ** logN,
    r,
    p,
    maxmem: 2 ** 28,
  });

export async function readExchangePackageHeader(path: string): Promise<PackageHeader> {
  const handle = await open(path);
  try {
    const { size } = await handle.stat();
    const refuse = (message: string) => new ExchangePackageError('NOT_A_PACKAGE', message);
    if (size < HEADER_SIZE + TAG_SIZE) throw refuse('File is too small to be a package');
    const { buffer } = await handle.read(Buffer.alloc(HEADER_SIZE), 0, HEADER_SIZE, 0);
    if (buffer.toString('latin1', 0, 4) !== MAGIC) throw refuse('Not an Vuzo exchange package');
    const [version, logN, r, p] = buffer.subarray(4, 8) as unknown as [number, number, number, number];
    if (version !== VERSION)
      throw new ExchangePackageError('UNSUPPORTED_VERSION', `Unsupported package version ${version}`);
    if (logN < 10 || logN > 20 || r < 1 || r > 32 || p < 1 || p > 16)
      throw refuse('Bad key derivation parameters');
    return { logN, r, p, salt: buffer.subarray(8, 24), iv: buffer.subarray(24, HEADER_SIZE), size };
  } finally {
    await handle.close();
  }
}

/**
 * Extracts a package. Nothing of the folder may be read before this has returned: the tag stands at the end. After an
 * error, the caller removes the folder.
 */
export async function openExchangePackage(
  path: string,
  password: string,
  targetFolder: string,
  onEntry?: (name: string, size: number) => void,
): Promise<readonly ListedEntry[]> {
  const header = await readExchangePackageHeader(path);
  const end = header.size - TAG_SIZE;
  const decipher = createDecipheriv(CIPHER, await deriveKey(password, header), header.iv);
  const handle = await open(path);
  try {
    decipher.setAuthTag((await handle.read(Buffer.alloc(TAG_SIZE), 0, TAG_SIZE, end)).buffer);
  } finally {
    await handle.close();
  }
  await mkdir(targetFolder, { recursive: true, mode: 0o700 });
  const reader = new ExchangePackageReader(targetFolder, onEntry);
  try {
    await pipeline(
      end > HEADER_SIZE
        ? createReadStream(path, { start: HEADER_SIZE, end: end - 1, highWaterMark: CHUNK })
        : Readable.from([]),
      decipher,
      createGunzip({ chunkSize: CHUNK }),
      reader,
    );
  } catch (error) {
    // A disk that fails says nothing about the package.
    if (error instanceof ExchangePackageError || (error as NodeJS.ErrnoException).syscall) throw error;
    throw new ExchangePackageError(
      'WRONG_PASSWORD_OR_CORRUPT',
      `Cannot open package: ${(error as Error).message}`,
    );
  }
  return reader.entries;
}
