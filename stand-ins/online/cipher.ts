import {
  createCipheriv,
  createDecipheriv,
  createPrivateKey,
  createPublicKey,
  diffieHellman,
  generateKeyPairSync,
  hkdfSync,
  randomBytes,
} from 'node:crypto';

/* The patient app's own implementation of how texts and files are sealed. */

const VERSION = 2;

/** Seals bytes for the owner of a public key, which is given in base64. */
export function sealFor(publicKey: string, plaintext: Uint8Array): string {
  const own = generateKeyPairSync('x25519');
  const sender = Buffer.from(own.publicKey.export({ format: 'jwk' }).x!, 'base64url');
  const x = Buffer.from(publicKey, 'base64').toString('base64url');
  const reader = createPublicKey({ key: { kty: 'OKP', crv: 'X25519', x }, format: 'jwk' });
  const secret = diffieHellman({ privateKey: own.privateKey, publicKey: reader });
  const key = hkdfSync('sha256', secret, sender, 'online backend: sealed text', 32);
  return sealWith(Buffer.from(key), plaintext, Buffer.concat([Buffer.of(VERSION), sender]));
}

/** Seals a file with a key of 32 bytes. */
export function sealWith(key: Uint8Array, plaintext: Uint8Array, header = Buffer.of(VERSION)): string {
  const nonce = randomBytes(12);
  const cipher = createCipheriv('aes-256-gcm', key, nonce);
  cipher.setAAD(header);
  const sealed = Buffer.concat([cipher.update(plaintext), cipher.final()]);
  return Buffer.concat([header, nonce, cipher.getAuthTag(), sealed]).toString('base64');
}

/** Opens what was sealed for a key pair, both keys in base64. */
export function openFor(keys: { publicKey: string; privateKey: string }, sealed: string): Buffer {
  const bytes = Buffer.from(sealed, 'base64');
  const [sender, nonce, tag] = [bytes.subarray(1, 33), bytes.subarray(33, 45), bytes.subarray(45, 61)];
  const [x, d] = [keys.publicKey, keys.privateKey].map((key) =>
    Buffer.from(key, 'base64').toString('base64url'),
  );
  const secret = diffieHellman({
    privateKey: createPrivateKey({ key: { kty: 'OKP', crv: 'X25519', x: x!, d: d! }, format: 'jwk' }),
    publicKey: createPublicKey({
      key: { kty: 'OKP', crv: 'X25519', x: sender.toString('base64url') },
      format: 'jwk',
    }),
  });
  const key = Buffer.from(hkdfSync('sha256', secret, sender, 'online backend: sealed text', 32));
  const cipher = createDecipheriv('aes-256-gcm', key, nonce);
  cipher.setAAD(bytes.subarray(0, 33)).setAuthTag(tag);
  return Buffer.concat([cipher.update(bytes.subarray(61)), cipher.final()]);
}
