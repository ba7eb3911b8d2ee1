import { createCipheriv, createDecipheriv, createHmac, type Decipheriv, type Hmac } from 'node:crypto';
import { createReadStream } from 'node:fs';
import { readFile, stat } from 'node:fs/promises';
import { Readable, Transform } from 'node:stream';
import { reportAlive } from '../core/processes/process.ts';
import { Refusal } from '../core/refusal.ts';
import { answerOfDisk } from './answer-of-disk.ts';

/*
 * A payload is "ZUVBKP01", a 16-byte initialisation vector, and AES-256-CBC. An older form has no header and a zero
 * vector. The cipher doesn't notice damage in the middle, so our vectors are a mark followed by a keyed hash of the
 * content and its name. Readers that don't know this see an ordinary vector.
 */

const MAGIC = Buffer.from('ZUVBKP01');
const HEADER_LENGTH = 24;
const MARK = Buffer.from('HMAC01');
const CHUNK = 2 ** 20;

/** The name is hashed too, so that one document can't pass for another. */
const startHash = (key: Buffer, name: string) =>
  createHmac('sha256', createHmac('sha256', key).update('content hash').digest()).update(`${name}\n`);
const vectorOf = (hash: Hmac) => Buffer.concat([MARK, hash.digest()], 16);
/** A damaged mark must still be recognised, or the damage would switch the check off. */
const isMarked = (vector: Buffer) => MARK.filter((byte, at) => vector[at] === byte).length >= 4;

export interface Payload {
  size: number;
  /** A small payload is held whole, which saves a stream for each of thousands of documents. */
  bytes: Buffer | Readable;
}

/** Whether a payload has the size that these bytes give, in either form. */
export const fitsPayload = (size: number, payloadSize: number): boolean =>
  [sizeOfPayload(size), sizeOfPayload(size) - HEADER_LENGTH].includes(payloadSize);
const sizeOfPayload = (size: number) => HEADER_LENGTH + (Math.floor(size / 16) + 1) * 16;

/** Refuses with "disk_silent" if the file's disk doesn't answer. */
export async function encryptFile(path: string, key: Buffer, name: string): Promise<Payload> {
  const { size } = await answerOfDisk(stat(path));
  const whole = size <= CHUNK ? await answerOfDisk(readFile(path)) : null;
  const hash = startHash(key, name);
  for await (const chunk of whole ? [whole] : chunksOf(path)) hash.update(chunk);
  const vector = vectorOf(hash);
  const header = Buffer.concat([MAGIC, vector]);
  const cipher = createCipheriv('aes-256-cbc', key, vector);
  async function* chunks() {
    yield header;
    for await (const chunk of chunksOf(path)) yield cipher.update(chunk);
    yield cipher.final();
  }
  return {
    size: sizeOfPayload(size),
    bytes: whole
      ? Buffer.concat([header, cipher.update(whole), cipher.final()])
      : Readable.from(chunks(), { objectMode: false }),
  };
}

async function* chunksOf(path: string): AsyncGenerator<Buffer> {
  const stream = createReadStream(path, { highWaterMark: CHUNK });
  const chunks = stream[Symbol.asyncIterator]();
  try {
    for (;;) {
      const { done, value } = await answerOfDisk(chunks.next());
      if (done) return;
      yield value;
    }
  } finally {
    stream.destroy();
  }
}

/** Deciphers either form. A wrong key or any damage is "backup_damaged" at the end: discard what came before. */
export function createBackupPayloadDecipher(key: Buffer, name: string): Transform {
  const hash = startHash(key, name);
  let held = Buffer.alloc(0);
  let vector = Buffer.alloc(16);
  let decipher: Decipheriv | undefined;

  function begin(): Buffer {
    const hasHeader = held.length > HEADER_LENGTH && MAGIC.equals(held.subarray(0, MAGIC.length));
    if (hasHeader) vector = held.subarray(MAGIC.length, HEADER_LENGTH);
    decipher = createDecipheriv('aes-256-cbc', key, vector);
    return decipher.update(held.subarray(hasHeader ? HEADER_LENGTH : 0));
  }
  const hashed = (plain: Buffer) => {
    hash.update(plain);
    return plain;
  };

  return new Transform({
    transform(chunk: Buffer, _, done) {
      reportAlive();
      if (decipher) return done(null, hashed(decipher.update(chunk)));
      held = Buffer.concat([held, chunk]);
      done(null, held.length > HEADER_LENGTH ? hashed(begin()) : undefined);
    },
    flush(done) {
      let rest: Buffer;
      try {
        rest = hashed(Buffer.concat([decipher ? Buffer.alloc(0) : begin(), decipher!.final()]));
      } catch {
        return done(new Refusal('backup_damaged'));
      }
      if (isMarked(vector) && !vector.equals(vectorOf(hash))) done(new Refusal('backup_damaged'));
      else done(null, rest);
    },
  });
}

/** The name under which a database is hashed. A document's is its uuid. */
export const DATABASE = 'database';
