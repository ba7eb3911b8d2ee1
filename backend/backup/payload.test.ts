/*
 * Runs real temporary files through `encryptFile` and reads the payloads back, once with OpenSSL
 * and otherwise with our own decipher in chunks of chosen sizes. It also covers damage of every
 * kind that must be refused, and the choice of backups that rotation drops.
 */
import { execFileSync } from 'node:child_process';
import { createCipheriv, randomBytes } from 'node:crypto';
import { mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { Readable } from 'node:stream';
import { buffer } from 'node:stream/consumers';
import { expect, onTestFinished, test } from 'vitest';
import { createBackupPayloadDecipher, encryptFile } from './payload.ts';
import { expiredBackups } from './rotation.ts';

const key = randomBytes(32);

async function payloadOf(plain: Buffer): Promise<Buffer> {
  const folder = mkdtempSync(join(tmpdir(), 'vuzo-payload-'));
  onTestFinished(() => rmSync(folder, { recursive: true }));
  writeFileSync(join(folder, 'plain'), plain);
  const { bytes, size } = await encryptFile(join(folder, 'plain'), key, 'name');
  const payload = bytes instanceof Readable ? await buffer(bytes) : bytes;
  // The size is computed from the file's length, not measured, so it must agree with the bytes
  // that really come.
  expect(payload.length).toBe(size);
  return payload;
}

/**
 * The default step of 7 spreads the 24-byte header over four chunks. An empty payload gives no
 * chunks, so only `flush` runs.
 */
function decipher(payload: Buffer, { step = 7, name = 'name', under = key } = {}): Promise<Buffer> {
  const chunks = Array.from({ length: Math.ceil(payload.length / step) }, (_, at) =>
    payload.subarray(at * step, (at + 1) * step),
  );
  return buffer(Readable.from(chunks).pipe(createBackupPayloadDecipher(under, name)));
}

test('OpenSSL deciphers a payload, and so do we in any chunks, in the older form too', async () => {
  // Just above the 1 MiB limit, so `encryptFile` returns a stream. The length is a multiple of 16,
  // so padding adds a whole block.
  const large = randomBytes(2 ** 20 + 16);
  const payload = await payloadOf(large);
  const how = ['enc', '-d', '-aes-256-cbc', '-K', key.toString('hex'), '-iv', payload.toString('hex', 8, 24)];
  expect(
    execFileSync('openssl', how, { input: payload.subarray(24), maxBuffer: 2 ** 21 }).equals(large),
  ).toBe(true);

  const small = await payloadOf(Buffer.from('bonjour'));
  // Deciphering begins once more than 24 bytes are held: a step of 24 stops right at that limit,
  // and 25 just passes it.
  for (const step of [1, 24, 25, 4096]) expect(String(await decipher(small, { step }))).toBe('bonjour');
  // The older form of "ancien" is a single block of 16 bytes, so it is deciphered only in `flush`.
  const cipher = createCipheriv('aes-256-cbc', key, Buffer.alloc(16));
  expect(String(await decipher(Buffer.concat([cipher.update('ancien'), cipher.final()])))).toBe('ancien');
});

test('any flipped byte, a cut, a wrong key and a swapped name are noticed', async () => {
  const payload = await payloadOf(randomBytes(100));
  // Flips the lowest bit of each of the 136 bytes in turn: 24 of header and 112 of cipher text.
  const flipped = [...payload.keys()].map((at) =>
    Buffer.from(payload.map((byte, index) => (index === at ? byte ^ 1 : byte))),
  );
  for (const damaged of [...flipped, payload.subarray(0, -16), payload.subarray(0, 24), Buffer.alloc(0)])
    await expect(decipher(damaged)).rejects.toThrow('backup_damaged');
  await expect(decipher(payload, { under: randomBytes(32) })).rejects.toThrow('backup_damaged');
  // The name plays no part in the cipher, so only the keyed hash can notice this.
  await expect(decipher(payload, { name: 'other' })).rejects.toThrow('backup_damaged');
});

test('rotation keeps the newest of the last hours, days and months', () => {
  const times = [
    '12-26T17:50',
    '12-26T17:05',
    '12-26T16:05',
    '12-26T15:05',
    '12-20T18:05',
    '12-19T18:05',
    '08-31T18:05',
    '07-31T18:05',
  ];
  const entries = times.map((time) => ({ createdAt: `2026-${time}` }));
  // 17:05 shares its hour with 17:50, and 15:05 is in a third hour. 12-19 is a third day and 07-31
  // a third month.
  expect(expiredBackups(entries, [2, 2, 2]).map(({ createdAt }) => createdAt.slice(5))).toEqual([
    '12-26T17:05',
    '12-26T15:05',
    '12-19T18:05',
    '07-31T18:05',
  ]);
});
