/*
 * Tests the package format with real files in one temporary folder that the tests share. Whole
 * packages go through the writer and the opener, with a Python script as a second implementation.
 * Streams that the writer wouldn't produce are built by hand: entry() frames one file, and
 * packageOf() encrypts any stream under a valid header and tag, so that the refusal comes from
 * ExchangePackageReader and not from the decryption.
 */
import { execFileSync } from 'node:child_process';
import { createCipheriv, randomBytes, scryptSync } from 'node:crypto';
import { mkdirSync, mkdtempSync, readdirSync, readFileSync, rmSync, statSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { gzipSync } from 'node:zlib';
import { afterAll, beforeAll, expect, test } from 'vitest';
import { openExchangePackage, readExchangePackageHeader, writeExchangePackage } from './package.ts';
import { ExchangePackageReader } from './package-reader.ts';

const password = 'Schlüssel à garder';
/**
 * Random bytes hardly compress, and 700,000 are more than two of the writer's chunks of 262,144,
 * so the body crosses chunk borders.
 */
const document = randomBytes(700_000);
let folder: string;
const at = (...names: string[]) => join(folder, ...names);

beforeAll(() => {
  folder = mkdtempSync(join(tmpdir(), 'vuzo-package-'));
  writeFileSync(at('document'), document);
});
afterAll(() => rmSync(folder, { recursive: true }));

const entries = () => [
  { name: 'manifest.json', buffer: Buffer.from('{}') },
  { name: 'tables/texts.ndjson', buffer: Buffer.alloc(0) },
  { name: 'files/ab.pdf', filePath: at('document') },
];
const unpack = (path: string, typed = password) => openExchangePackage(path, typed, at('out'));

test('another program reads our package, and we read the one that it writes', async () => {
  const totals: number[] = [];
  const { bytes } = await writeExchangePackage(at('ours.vnx'), password, entries(), (total) =>
    totals.push(total),
  );
  expect(bytes).toBe(statSync(at('ours.vnx')).size);
  // Body bytes so far, after each entry: 2 for {}, still 2 after the empty table, then 2 +
  // 700,000. Names and markers don't count.
  expect(totals).toEqual([2, 2, 700_002]);

  const python = (action: string, file: string, target: string) =>
    execFileSync('/usr/bin/python3', ['stand-ins/exchange-package.py', action, at(file), at(target)], {
      input: password,
    });
  python('read', 'ours.vnx', 'theirs');
  expect(readFileSync(at('theirs', 'files', 'ab.pdf')).equals(document)).toBe(true);

  python('write', 'theirs.vnx', 'theirs');
  // The same letters, typed on another keyboard.
  const listed = await unpack(at('theirs.vnx'), password.normalize('NFD'));
  expect(listed).toEqual([
    { name: 'files/ab.pdf', size: 700_000 },
    { name: 'manifest.json', size: 2 },
    { name: 'tables/texts.ndjson', size: 0 },
  ]);
  expect(readFileSync(at('out', 'files', 'ab.pdf')).equals(document)).toBe(true);
  expect(readFileSync(at('out', 'tables', 'texts.ndjson'), 'utf8')).toBe('');
});

test('a wrong password, any damage and another file are refused', async () => {
  await writeExchangePackage(at('whole.vnx'), password, entries());
  const whole = readFileSync(at('whole.vnx'));
  const openBytes = (bytes: Buffer, typed = password) => {
    writeFileSync(at('bad.vnx'), bytes);
    return unpack(at('bad.vnx'), typed);
  };
  const unreadable = { code: 'WRONG_PASSWORD_OR_CORRUPT' };
  await expect(openBytes(whole, 'autre mot de passe')).rejects.toMatchObject(unreadable);
  // Byte 20 is in the salt, 30 in the initialisation vector, 36 the first of the encrypted text,
  // length - 17 its last, and length - 1 the last of the tag.
  const places = [20, 30, 36, 60, whole.length >> 1, whole.length - 17, whole.length - 1];
  for (const place of places) {
    const damaged = Buffer.from(whole);
    damaged[place]! ^= 1;
    await expect(openBytes(damaged), `byte ${place}`).rejects.toMatchObject(unreadable);
  }
  await expect(openBytes(whole.subarray(0, -1000))).rejects.toMatchObject(unreadable);
  // A header of 36 bytes and a tag of 16 make 52, the least that passes the size check. With no
  // text between them, it fails only on decryption.
  await expect(openBytes(whole.subarray(0, 52))).rejects.toMatchObject(unreadable);

  const withByte = (place: number, value: number) => {
    const changed = Buffer.from(whole);
    changed[place] = value;
    return openBytes(changed);
  };
  const notOne = { code: 'NOT_A_PACKAGE' };
  await expect(openBytes(whole.subarray(0, 51))).rejects.toMatchObject(notOne);
  await expect(withByte(0, 0)).rejects.toMatchObject(notOne);
  await expect(withByte(4, 2)).rejects.toMatchObject({ code: 'UNSUPPORTED_VERSION' });
  // Each value is just outside its range: logN ends at 20, r starts at 1, p ends at 16.
  for (const [place, value] of [
    [5, 21],
    [6, 0],
    [7, 17],
  ] as const)
    await expect(withByte(place, value)).rejects.toMatchObject(notOne);
  // Needs a gigabyte for the key, which only the derivation finds out.
  await expect(withByte(5, 20)).rejects.not.toMatchObject(unreadable);
  expect(await readExchangePackageHeader(at('whole.vnx'))).toMatchObject({ logN: 15, r: 8, p: 1 });
});

/** A package with any plain stream. */
function packageOf(stream: Buffer): string {
  const [salt, iv] = [randomBytes(16), randomBytes(12)];
  // Must agree with the header written below: logN 10, the lowest admitted, gives N = 2 ** 10 =
  // 1024, and r 8 and p 1 are scryptSync's defaults. Otherwise the opener would derive another
  // key.
  const cipher = createCipheriv(
    'aes-256-gcm',
    scryptSync(password.normalize('NFKC'), salt, 32, { N: 1024 }),
    iv,
  );
  const text = Buffer.concat([cipher.update(gzipSync(stream)), cipher.final(), cipher.getAuthTag()]);
  writeFileSync(
    at('made.vnx'),
    Buffer.concat([Buffer.from('VNX1\x01\x0a\x08\x01', 'latin1'), salt, iv, text]),
  );
  return at('made.vnx');
}
/**
 * Marker 1, two bytes of name length, the name, eight bytes of size, then the body. Lengths count
 * bytes, not characters.
 */
function entry(name: string, body = 'x'): Buffer {
  const head = Buffer.alloc(3);
  head[0] = 1;
  head.writeUInt16BE(Buffer.byteLength(name), 1);
  const size = Buffer.alloc(8);
  size.writeBigUInt64BE(BigInt(Buffer.byteLength(body)));
  return Buffer.concat([head, Buffer.from(name), size, Buffer.from(body)]);
}
const end = Buffer.from([0]);

test.each([
  [
    'a name that leads out of the folder',
    Buffer.concat([entry('files/../../ab.pdf'), end]),
    'Unsafe entry name',
  ],
  ['an absolute name', Buffer.concat([entry('/etc/ab.json'), end]), 'Unsafe entry name'],
  ['a drive of Windows', Buffer.concat([entry('C:ab.json'), end]), 'Unsafe entry name'],
  ['no name', Buffer.concat([entry(''), end]), 'Unsafe entry name'],
  ['an unknown marker', Buffer.from([2]), 'Bad entry marker'],
  ['no end', entry('manifest.json'), 'Truncated package'],
  ['half an entry', entry('manifest.json', 'xyz').subarray(0, -1), 'Truncated package'],
  ['something behind the end', Buffer.concat([end, end]), 'Trailing data after end marker'],
])('a package with %s is refused', async (_, stream, message) => {
  await expect(unpack(packageOf(stream))).rejects.toMatchObject({
    code: 'WRONG_PASSWORD_OR_CORRUPT',
    message: expect.stringContaining(message),
  });
  // Seen from the folder out, files/../../ab.pdf would land directly in the shared folder.
  expect(readdirSync(folder)).not.toContain('ab.pdf');
});

test('the plain stream may come in chunks that end anywhere', async () => {
  mkdirSync(at('chunks'));
  const reader = new ExchangePackageReader(at('chunks'));
  // One byte per write, so every field longer than a byte arrives in pieces, and so does the
  // two-byte é.
  for (const byte of Buffer.concat([entry('manifest.json', '{"é":1}'), end]))
    reader.write(Buffer.from([byte]));
  await new Promise<void>((resolve) => reader.end(resolve));
  expect(readFileSync(at('chunks', 'manifest.json'), 'utf8')).toBe('{"é":1}');
  expect(reader.hasEnded).toBe(true);
});

test('a document that changes meanwhile fails the export, and leaves nothing', async () => {
  const write = (size: number) =>
    writeExchangePackage(at('cut.vnx'), password, [{ name: 'files/ab.pdf', filePath: at('document'), size }]);
  // The document has 700,000 bytes: with 699,999 announced, its last chunk exceeds the size; with
  // 700,001, it ends one short. The size is written before the body, so a wrong one can't be
  // corrected later.
  await expect(write(699_999)).rejects.toThrow('File grew while exporting');
  await expect(write(700_001)).rejects.toThrow('File shrank while exporting');
  await expect(writeExchangePackage(at('cut.vnx'), password, [{ name: '', buffer: end }])).rejects.toThrow(
    'Invalid container entry name',
  );
  // The prefix also finds a partial file, which is called cut.vnx, random hex and .part until it
  // is renamed.
  expect(readdirSync(folder).filter((name) => name.startsWith('cut.vnx'))).toEqual([]);
});
