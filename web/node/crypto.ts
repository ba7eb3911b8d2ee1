import { hkdf } from '@noble/hashes/hkdf.js';
import { hmac } from '@noble/hashes/hmac.js';
import { md5, sha1 } from '@noble/hashes/legacy.js';
import { scryptAsync } from '@noble/hashes/scrypt.js';
import { sha256, sha384, sha512 } from '@noble/hashes/sha2.js';

type Data = string | Uint8Array;
const hashes = { md5, sha1, sha256, sha384, sha512 };
type HashName = keyof typeof hashes;

const bytesOf = (data: Data, encoding?: BufferEncoding): Uint8Array =>
  typeof data === 'string' ? Buffer.from(data, encoding) : data;

interface Digesting {
  update(bytes: Uint8Array): unknown;
  digest(): Uint8Array;
}

class Hash {
  constructor(private readonly inner: Digesting) {}

  update(data: Data, encoding?: BufferEncoding): this {
    this.inner.update(bytesOf(data, encoding));
    return this;
  }

  digest(encoding?: BufferEncoding): Buffer | string {
    const bytes = Buffer.from(this.inner.digest());
    return encoding ? bytes.toString(encoding) : bytes;
  }
}

export const createHash = (name: HashName) => new Hash(hashes[name].create());
export const createHmac = (name: HashName, key: Data) => new Hash(hmac.create(hashes[name], bytesOf(key)));
export const hkdfSync = (name: HashName, secret: Data, salt: Data, info: Data, length: number) =>
  hkdf(hashes[name], bytesOf(secret), bytesOf(salt), bytesOf(info), length);

export const randomUUID = () => globalThis.crypto.randomUUID();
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
  const { N = 2 ** 14, r = 8, p = 1 } = done ? (options as ScryptOptions) : {};
  const finish = done ?? (options as Derived);
  scryptAsync(bytesOf(secret), bytesOf(salt), { N, r, p, dkLen: length }).then(
    (key) => finish(null, Buffer.from(key)),
    finish,
  );
}
