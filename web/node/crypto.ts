/*
 * Offers Node's crypto calls on top of noble's hashes and the browser's Web Crypto. Hashing, HMAC
 * and HKDF answer at once, and strings among their inputs become bytes through bytesOf. AES-GCM
 * exists in Web Crypto only as a promise over a whole message, so the two cipher functions wrap it
 * in a stream that works at its end. Their authentication tag travels beside the stream, not in
 * it.
 */
import { hkdf } from '@noble/hashes/hkdf.js';
import { hmac } from '@noble/hashes/hmac.js';
import { md5, sha1 } from '@noble/hashes/legacy.js';
import { scryptAsync } from '@noble/hashes/scrypt.js';
import { sha256, sha384, sha512 } from '@noble/hashes/sha2.js';
import { changedAtEnd } from './stream.ts';

type Data = string | Uint8Array;
const hashes = { md5, sha1, sha256, sha384, sha512 };
type HashName = keyof typeof hashes;

/**
 * Without an encoding a string is read as UTF-8. Bytes pass through uncopied.
 */
const bytesOf = (data: Data, encoding?: BufferEncoding): Uint8Array =>
  typeof data === 'string' ? Buffer.from(data, encoding) : data;

interface Digesting {
  update(bytes: Uint8Array): unknown;
  digest(): Uint8Array;
}

class Hash {
  constructor(private readonly inner: Digesting) {}

  /**
   * Returns the hash itself, so that calls can be chained as in hash below.
   */
  update(data: Data, encoding?: BufferEncoding): this {
    this.inner.update(bytesOf(data, encoding));
    return this;
  }

  /**
   * With no encoding the caller gets a Buffer, otherwise a string.
   */
  digest(encoding?: BufferEncoding): Buffer | string {
    const bytes = Buffer.from(this.inner.digest());
    return encoding ? bytes.toString(encoding) : bytes;
  }
}

export const createHash = (name: HashName) => new Hash(hashes[name].create());
export const createHmac = (name: HashName, key: Data) => new Hash(hmac.create(hashes[name], bytesOf(key)));
export const hkdfSync = (name: HashName, secret: Data, salt: Data, info: Data, length: number) =>
  hkdf(hashes[name], bytesOf(secret), bytesOf(salt), bytesOf(info), length);

export const hash = (name: HashName, data: Data, encoding: BufferEncoding = 'hex') =>
  createHash(name).update(data).digest(encoding);

/** AES-GCM, as a stream that makes everything at its end. */
export function createCipheriv(_: string, secret: BufferSource, iv: BufferSource) {
  let tag: Buffer;
  // The tag is set only when the stream has ended, so getAuthTag gives undefined before that.
  const cipher = changedAtEnd(async (text) => {
    const sealed = Buffer.from(await subtle.encrypt({ name: 'AES-GCM', iv }, await keyOf(secret), text));
    // Web Crypto appends the tag to the encrypted text: 100 bytes come back as 116, of which the
    // first 100 go down the stream and the last 16 become the tag.
    tag = sealed.subarray(-TAG_SIZE);
    return sealed.subarray(0, -TAG_SIZE);
  });
  return Object.assign(cipher, { getAuthTag: () => tag });
}

export function createDecipheriv(_: string, secret: BufferSource, iv: BufferSource) {
  let tag: Buffer;
  const decipher = changedAtEnd(async (text) => {
    // Puts the tag back where Web Crypto expects it, so setAuthTag must be called before the
    // stream ends. If the tag doesn't match, decrypt rejects and the stream fails without giving
    // out any text.
    const sealed = Buffer.concat([text, tag]);
    return new Uint8Array(await subtle.decrypt({ name: 'AES-GCM', iv }, await keyOf(secret), sealed));
  });
  const setAuthTag = (value: Buffer) => {
    tag = Buffer.from(value);
  };
  return Object.assign(decipher, { setAuthTag });
}

const { subtle } = globalThis.crypto;
const TAG_SIZE = 16;
const keyOf = (secret: BufferSource) =>
  subtle.importKey('raw', secret, 'AES-GCM', false, ['encrypt', 'decrypt']);

/**
 * Wrapped in a function, because the browser's method throws when it is called apart from its
 * crypto object.
 */
export const randomUUID = () => globalThis.crypto.randomUUID();
/**
 * getRandomValues fills at most 65,536 bytes in a call and throws for more.
 */
export const randomBytes = (size: number) =>
  Buffer.from(globalThis.crypto.getRandomValues(new Uint8Array(size)));
export const randomInt = (from: number, to?: number) => {
  const [least, most] = to === undefined ? [0, from] : [from, to];
  return least + Math.floor(Math.random() * (most - least));
};
export const timingSafeEqual = (one: Uint8Array, other: Uint8Array) => Buffer.compare(one, other) === 0;

type ScryptOptions = { N?: number; r?: number; p?: number };
type Derived = (error: unknown, key?: Buffer) => void;

export function scrypt(
  secret: Data,
  salt: Data,
  length: number,
  ...[options, done]: [Derived] | [ScryptOptions, Derived]
): void {
  // The options may be left out. Then the callback arrives in their place and done is undefined.
  const { N = 2 ** 14, r = 8, p = 1 } = done ? (options as ScryptOptions) : {};
  const finish = done ?? (options as Derived);
  // Both handlers go to one then, so an error thrown by the callback itself doesn't call it a
  // second time.
  scryptAsync(bytesOf(secret), bytesOf(salt), { N, r, p, dkLen: length }).then(
    (key) => finish(null, Buffer.from(key)),
    finish,
  );
}
