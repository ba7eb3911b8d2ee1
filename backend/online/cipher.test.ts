/*
 * Seals and reopens short texts, then checks that a wrong key or a changed byte makes opening
 * throw.
 */
import { randomBytes } from 'node:crypto';
import { expect, test } from 'vitest';
import { keyPairFrom, open, openContent, seal, sealContent } from './cipher.ts';

test('only the reader’s own key opens a sealed text, and only if it is unaltered', () => {
  const [reader, stranger] = [keyPairFrom(randomBytes(32)), keyPairFrom(randomBytes(32))];
  const sealed = seal(Buffer.from('Ça va'), reader.publicKey);
  expect(String(open(sealed, reader.privateKey).plaintext)).toBe('Ça va');
  expect(() => open(sealed, stranger.privateKey)).toThrow();

  const contentKey = randomBytes(32);
  const file = Buffer.from(sealContent(Buffer.from('page'), contentKey), 'base64');
  expect(String(openContent(file.toString('base64'), contentKey))).toBe('page');
  // Flips one bit of the ciphertext, which comes last: 1 + 12 + 16 bytes precede the four of
  // "page". The GCM tag then no longer matches.
  file[file.length - 1]! ^= 1;
  expect(() => openContent(file.toString('base64'), contentKey)).toThrow();
});
