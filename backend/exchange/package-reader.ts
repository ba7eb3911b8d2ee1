/*
 * Unpacks the plain stream of a package into files while it arrives, without holding a whole body
 * in memory. #read cuts chunks into short fields, which it collects until complete and hands to
 * #take, and into body bytes, which go straight to the open file. #expect sets which field comes
 * next and how long it is. Callers get the entries in the order of the stream.
 */
import { closeSync, mkdirSync, openSync, writeSync } from 'node:fs';
import { dirname, join } from 'node:path';
import { Writable } from 'node:stream';
import { freeBytesAt } from '../core/files/free-space.ts';

export interface ListedEntry {
  name: string;
  size: number;
}

export class ExchangePackageError extends Error {
  constructor(
    readonly code: 'NOT_A_PACKAGE' | 'UNSUPPORTED_VERSION' | 'WRONG_PASSWORD_OR_CORRUPT',
    message: string,
  ) {
    super(message);
  }
}

const corrupt = (message: string) => new ExchangePackageError('WRONG_PASSWORD_OR_CORRUPT', message);

/** The names that an export gives. Any other could lead out of the folder, or to a device of Windows. */
const knownName =
  /^(\w+\.(json|ndjson)|tables\/\w+\.ndjson|files\/[\da-f]{1,32}\.[a-z\d_-]{1,16}(\.[a-z\d]{1,8})?)$/;

/** What the disk keeps free. */
const RESERVE = 500_000_000;
const BYTES_BETWEEN_CHECKS = 50_000_000;

/**
 * An entry goes through marker (1 byte), nameLength (2), name, size (8) and body, then back to
 * marker. A marker of 0 leads to done instead.
 */
type State = 'marker' | 'nameLength' | 'name' | 'size' | 'body' | 'done';

/** Writes the entries of a package's plain stream to a folder. Its chunks may end anywhere. */
export class ExchangePackageReader extends Writable {
  readonly entries: ListedEntry[] = [];
  #state: State = 'marker';
  /** What came of a field that isn't complete. */
  #kept: Buffer = Buffer.alloc(0);
  #wanted = 1;
  #name = '';
  #file: number | undefined;
  #due = 0;
  /**
   * Starts full, so that the first body bytes already cause a check of the disk.
   */
  #unchecked = BYTES_BETWEEN_CHECKS;

  constructor(
    readonly targetFolder: string,
    readonly onEntry?: (name: string, size: number) => void,
  ) {
    super({ highWaterMark: 2 ** 20 });
  }

  get hasEnded(): boolean {
    return this.#state === 'done';
  }

  override _write(chunk: Buffer, _: BufferEncoding, done: (error?: Error) => void): void {
    try {
      this.#read(chunk);
      done();
    } catch (error) {
      done(error as Error);
    }
  }

  override _final(done: (error?: Error) => void): void {
    // Only a marker of 0 leads to done, so a stream that ends within a field, within a body or
    // between entries fails here.
    done(this.hasEnded && !this.#kept.length ? undefined : corrupt('Truncated package'));
  }

  override _destroy(error: Error | null, done: (error: Error | null) => void): void {
    this.#close();
    done(error);
  }

  #read(chunk: Buffer): void {
    let rest = chunk;
    while (rest.length) {
      if (this.#state === 'done') throw corrupt('Trailing data after end marker');
      if (this.#state === 'body') {
        const part = rest.subarray(0, this.#due);
        this.#writeBody(part);
        rest = rest.subarray(part.length);
        continue;
      }
      // If one byte of a two-byte length came with the last chunk, one is kept and one missing.
      // What follows it stays in rest for the next field.
      const missing = this.#wanted - this.#kept.length;
      this.#kept = Buffer.concat([this.#kept, rest.subarray(0, missing)]);
      rest = rest.subarray(missing);
      if (this.#kept.length < this.#wanted) return;
      const field = this.#kept;
      this.#kept = Buffer.alloc(0);
      this.#take(field);
    }
  }

  #take(field: Buffer): void {
    if (this.#state === 'marker') {
      if (field[0]! > 1) throw corrupt('Bad entry marker');
      this.#expect(field[0] === 0 ? 'done' : 'nameLength', 2);
    } else if (this.#state === 'nameLength') {
      const length = field.readUInt16BE();
      if (!length) throw corrupt('Unsafe entry name: ');
      this.#expect('name', length);
    } else if (this.#state === 'name') {
      this.#name = field.toString();
      this.#expect('size', 8);
    } else {
      this.#openEntry(Number(field.readBigUInt64BE()));
    }
  }

  #expect(state: State, wanted: number): void {
    this.#state = state;
    this.#wanted = wanted;
  }

  #openEntry(size: number): void {
    const name = this.#name;
    // Must come before join and mkdirSync, which would follow a ".." in the name.
    if (!knownName.test(name)) throw corrupt(`Unsafe entry name: ${name}`);
    const path = join(this.targetFolder, name);
    mkdirSync(dirname(path), { recursive: true, mode: 0o700 });
    this.#file = openSync(path, 'w', 0o600);
    this.entries.push({ name, size });
    this.#due = size;
    this.#state = 'body';
    // An empty entry has no body bytes to close it, and #read would loop without advancing if
    // nothing were due.
    if (!size) this.#closeEntry();
  }

  #writeBody(part: Buffer): void {
    this.#unchecked += part.length;
    if (this.#unchecked >= BYTES_BETWEEN_CHECKS) this.#checkRoom();
    // writeSync may write less than it is given, and returns how much it wrote.
    for (let written = 0; written < part.length; ) written += writeSync(this.#file!, part, written);
    this.#due -= part.length;
    if (!this.#due) this.#closeEntry();
  }

  /** A package can hold a thousand times its own size, whatever it says of it. */
  #checkRoom(): void {
    this.#unchecked = 0;
    // The syscall marks this as a failure of the disk: openExchangePackage passes such errors on
    // instead of calling the package corrupt.
    if (freeBytesAt(this.targetFolder) < RESERVE)
      throw Object.assign(new Error('no room to open the package'), { code: 'ENOSPC', syscall: 'write' });
  }

  #closeEntry(): void {
    this.#close();
    const { name, size } = this.entries.at(-1)!;
    this.onEntry?.(name, size);
    this.#expect('marker', 1);
  }

  #close(): void {
    if (this.#file !== undefined) closeSync(this.#file);
    // Lets #close run again, as it does from _destroy, without closing the descriptor twice.
    this.#file = undefined;
  }
}
