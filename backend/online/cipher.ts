import {
  createCipheriv,
  createDecipheriv,
  createPrivateKey,
  createPublicKey,
  diffieHellman,
  generateKeyPairSync,
  hkdfSync,
  type KeyObject,
  randomBytes,
} from 'node:crypto';

/** Sealed texts and files are base64 of: version, ephemeral public key (`seal` only), nonce, tag, ciphertext. */
const VERSION = 2;
const KEY_BYTES = 32;
const NONCE_BYTES = 12;
const TAG_BYTES = 16;
/** What precedes a raw X25519 key in its DER form. */
const PRIVATE_PREFIX = Buffer.from('302e020100300506032b656e04220420', 'hex');
const PUBLIC_PREFIX = Buffer.from('302a300506032b656e032100', 'hex');

/** Encrypts bytes for the owner of an X25519 public key, which is given in base64. Only its private key opens them. */
export function seal(plaintext: Uint8Array, publicKey: string): string {
  const ephemeral = generateKeyPairSync('x25519');
  const sender = rawPublicKey(ephemeral.publicKey);
  const key = sharedKey(ephemeral.privateKey, publicKeyOf(Buffer.from(publicKey, 'base64')), sender);
  const header = Buffer.concat([Buffer.of(VERSION), sender]);
  return Buffer.concat([header, encrypt(plaintext, key, header)]).toString('base64');
}

/** Opens a sealed text with a private key in base64. In version 1 a file's plaintext is its base64. */
export function open(sealed: string, privateKey: string): { version: number; plaintext: Buffer } {
  const bytes = Buffer.from(sealed, 'base64');
  const header = bytes.subarray(0, 1 + KEY_BYTES);
  const sender = header.subarray(1);
  const key = sharedKey(privateKeyOf(Buffer.from(privateKey, 'base64')), publicKeyOf(sender), sender);
  return { version: bytes[0]!, plaintext: decrypt(bytes.subarray(header.length), key, header) };
}

/** Encrypts a file with a key of its own, which is then sealed for each reader. */
export function sealContent(plaintext: Uint8Array, contentKey: Uint8Array): string {
  const header = Buffer.of(VERSION);
  return Buffer.concat([header, encrypt(plaintext, contentKey, header)]).toString('base64');
}

export function openContent(sealed: string | Buffer, contentKey: Uint8Array): Buffer {
  const bytes = Buffer.from(String(sealed), 'base64');
  return decrypt(bytes.subarray(1), contentKey, bytes.subarray(0, 1));
}

/** Returns the X25519 key pair that belongs to 32 secret bytes, in base64. */
export function keyPairFrom(secret: Uint8Array): { publicKey: string; privateKey: string } {
  const publicKey = rawPublicKey(createPublicKey(privateKeyOf(secret)));
  return { publicKey: publicKey.toString('base64'), privateKey: Buffer.from(secret).toString('base64') };
}

const privateKeyOf = (raw: Uint8Array) =>
  createPrivateKey({ key: Buffer.concat([PRIVATE_PREFIX, raw]), format: 'der', type: 'pkcs8' });
const publicKeyOf = (raw: Uint8Array) =>
  createPublicKey({ key: Buffer.concat([PUBLIC_PREFIX, raw]), format: 'der', type: 'spki' });
const rawPublicKey = (key: KeyObject) =>
  key.export({ format: 'der', type: 'spki' }).subarray(PUBLIC_PREFIX.length);

function sharedKey(privateKey: KeyObject, publicKey: KeyObject, sender: Uint8Array): Buffer {
  const secret = diffieHellman({ privateKey, publicKey });
  return Buffer.from(hkdfSync('sha256', secret, sender, 'online backend: sealed text', KEY_BYTES));
}

function encrypt(plaintext: Uint8Array, key: Uint8Array, header: Uint8Array): Buffer {
  const nonce = randomBytes(NONCE_BYTES);
  const cipher = createCipheriv('aes-256-gcm', key, nonce).setAAD(header);
  const ciphertext = [cipher.update(plaintext), cipher.final()];
  return Buffer.concat([nonce, cipher.getAuthTag(), ...ciphertext]);
}

function decrypt(sealed: Buffer, key: Uint8Array, header: Uint8Array): Buffer {
  const nonce = sealed.subarray(0, NONCE_BYTES);
  const tag = sealed.subarray(NONCE_BYTES, NONCE_BYTES + TAG_BYTES);
  const decipher = createDecipheriv('aes-256-gcm', key, nonce, { authTagLength: TAG_BYTES });
  decipher.setAAD(header).setAuthTag(tag);
  return Buffer.concat([decipher.update(sealed.subarray(NONCE_BYTES + TAG_BYTES)), decipher.final()]);
}
