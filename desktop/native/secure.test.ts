/*
 * Seals and opens texts across restarts, where each call of `open` counts as a start of the
 * application. Every test has a temporary folder of its own, and the computer's name picks a
 * subfolder, so that two names never share a key file. The tests differ mainly in the keyring they
 * pass: one that fails, one that never answers, or one that remembers its text.
 */
import { mkdirSync, mkdtempSync, readdirSync, readFileSync, rmSync, statSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterEach, beforeEach, expect, it } from 'vitest';
import { OtherComputerError } from '../desktop.ts';
import type { Keyring } from './keyring.ts';
import { openSecureStorage } from './secure.ts';

const none: Keyring = () => Promise.reject(new Error('no keyring'));
/**
 * Never settles, so only the 50 ms of patience let the start go on.
 */
const hanging: Keyring = () => new Promise(() => {});
/**
 * Without a text it only tells what it holds; with one it stores that first. Passing the same
 * keyring to `open` again keeps its keys over the restart.
 */
function newKeyring(): Keyring {
  let held = '';
  return async (text) => {
    held = text || held;
    return held;
  };
}

let folder: string;
beforeEach(() => {
  folder = mkdtempSync(join(tmpdir(), 'secure-'));
});
afterEach(() => rmSync(folder, { recursive: true }));

const open = (keyring: Keyring, computer = 'one') =>
  openSecureStorage({ keyring, keyFile: join(folder, computer, 'keys.json'), patience: 50 });

it('opens what it sealed, after a restart too, with the key in a private file where there is no keyring', async () => {
  const secure = await open(none);
  const sealed = secure.encrypt('clé de l’été 🔑');
  expect((await open(none)).decrypt(sealed)).toBe('clé de l’été 🔑');
  expect(secure.kind).toBe('file');
  if (process.platform !== 'win32') {
    // The mask drops the bits for the file type and leaves the permissions.
    expect(statSync(join(folder, 'one', 'keys.json')).mode & 0o777).toBe(0o600);
  }
});

it('knows a text of another computer from a damaged one', async () => {
  const sealed = (await open(none)).encrypt('secret');
  const other = await open(newKeyring(), 'two');
  expect(() => other.decrypt(sealed)).toThrow(OtherComputerError);
  const bytes = Buffer.from(sealed, 'base64');
  // Flips one bit in each byte in turn, the version, key id and checksum included. Even a changed
  // key id must count as damage and not as a key of another computer.
  for (let at = 0; at < bytes.length; at++) {
    const spoilt = Buffer.from(bytes);
    spoilt[at]! ^= 1;
    expect(() => other.decrypt(spoilt.toString('base64'))).toThrow('damaged');
  }
  // The sealed text has 47 bytes. Without its last 8 Base64 characters 42 remain, long enough to
  // pass the length check, so here the checksum has to notice.
  for (const text of ['', 'secret', sealed.slice(0, -8)])
    expect(() => other.decrypt(text)).toThrow('damaged');
});

it('moves its key into a keyring that appears later, and loses none when that goes and comes back', async () => {
  const keyring = newKeyring();
  const first = (await open(none)).encrypt('first');

  const withKeyring = await open(keyring);
  expect(withKeyring.kind).toBe('keyring');
  expect(withKeyring.decrypt(first)).toBe('first');
  // The file gives up the key itself but keeps its name, by which the next start recognises what
  // only the keyring can open.
  expect(JSON.parse(readFileSync(join(folder, 'one', 'keys.json'), 'utf8')).keys).toEqual([]);
  const second = withKeyring.encrypt('second');

  const locked = await open(none);
  expect(() => locked.decrypt(second)).toThrow('does not answer');
  // With the keyring out of reach, this is sealed with a new key from the file. The next start has
  // to add that key to the keyring beside the first.
  const third = locked.encrypt('third');

  const again = await open(keyring);
  expect([first, second, third].map(again.decrypt)).toEqual(['first', 'second', 'third']);
});

it('starts without a keyring that hangs, and uses it once the user has unlocked it', async () => {
  const keyring = newKeyring();
  const sealed = (await open(keyring)).encrypt('secret');
  expect((await open(hanging)).kind).toBe('file');

  let unlock = () => {};
  const unlocked = new Promise<void>((resolve) => {
    unlock = resolve;
  });
  // The start stops waiting after 50 ms, but the request to the keyring goes on and takes effect
  // once `unlock` is called.
  const secure = await open((text) => unlocked.then(() => keyring(text)));
  expect(() => secure.decrypt(sealed)).toThrow('does not answer');
  unlock();
  await expect.poll(() => secure.kind).toBe('keyring');
  expect(secure.decrypt(sealed)).toBe('secret');
});

it.each(['', '{"keys": ["', 'null', '{"keys": {}}'])(
  'starts with a damaged key file (%j), which it puts aside',
  async (content) => {
    const sealed = (await open(none)).encrypt('secret');
    const file = join(folder, 'one', 'keys.json');
    // This overwrites the only copy of the key, so the text sealed above can't be opened again.
    writeFileSync(file, content);
    const secure = await open(none);
    expect(() => secure.decrypt(sealed)).toThrow(OtherComputerError);
    expect(secure.decrypt(secure.encrypt('entered again'))).toBe('entered again');
    const aside = readdirSync(join(folder, 'one')).find((name) => name.endsWith('.damaged'))!;
    expect(readFileSync(join(folder, 'one', aside), 'utf8')).toBe(content);
  },
);

it('starts although no new key can be stored, and seals nothing until one is', async () => {
  // Keys are written to this name first and then renamed, so a folder in its place makes the
  // writing fail.
  const disk = join(folder, 'one', 'keys.json.new');
  // It can't be written, as on a full disk.
  mkdirSync(disk, { recursive: true });
  const secure = await open(none);
  expect(() => secure.encrypt('secret')).toThrow();
  rmSync(disk, { recursive: true });
  // The same storage tries again to store a key at each sealing, so it needs no restart.
  const sealed = secure.encrypt('secret');
  expect((await open(none)).decrypt(sealed)).toBe('secret');
});
