import { createCipheriv, createDecipheriv, createHash, randomBytes } from 'node:crypto';
import { existsSync, mkdirSync, readFileSync, renameSync, writeFileSync } from 'node:fs';
import { dirname } from 'node:path';
import { setTimeout as wait } from 'node:timers/promises';
import { isDeepStrictEqual } from 'node:util';
import { asObject, parseJson } from '#shared/json.ts';
import { OtherComputerError, type SecureStorage, SilentKeyringError } from '../desktop.ts';
import type { Keyring } from './keyring.ts';

/** Keys are stored as Base64, the active one first. */
interface KeyFile {
  /** Keys that no keyring holds. */
  keys: string[];
  /** Names of the keys that the keyring holds. */
  inKeyring: string[];
}

/**
 * Stores the key in the system's keyring, or in a file if there is none. A keyring that appears or is unlocked later
 * takes over the file's keys. No key is ever discarded.
 */
export async function openSecureStorage(options: {
  keyFile: string;
  keyring: Keyring;
  /** Milliseconds that the start waits for the keyring. */
  patience?: number;
}): Promise<SecureStorage> {
  const { keyFile, keyring, patience = 3000 } = options;
  let file = readKeyFile(keyFile);
  let ring: string[] = [];

  const useKeyring = async () => {
    const held = keysIn(await keyring());
    const wanted = [...new Set([...held, ...file.keys])];
    if (wanted.length === 0) wanted.push(newKey());
    ring = wanted.length > held.length ? keysIn(await keyring(wanted.join(' '))) : held;
    keep({ keys: file.keys.filter((key) => !ring.includes(key)), inKeyring: ring.map(nameOf) });
  };
  const keep = (next: KeyFile) => {
    if (!isDeepStrictEqual(next, file)) writePrivately(keyFile, JSON.stringify(next));
    file = next;
  };

  await Promise.race([useKeyring().catch(() => {}), wait(patience, null, { ref: false })]);
  /** What a key seals is lost if no file holds it. */
  const ensureKey = () => {
    if (ring.length + file.keys.length === 0) keep({ ...file, keys: [newKey()] });
  };
  try {
    ensureKey();
  } catch (error) {
    // Such as on a full disk. The practice can be served without sealing anything new.
    console.error('[vuzo] no key for secrets could be stored:', error);
  }

  return {
    get kind() {
      return ring.length > 0 ? 'keyring' : 'file';
    },
    encrypt(text) {
      ensureKey();
      return seal(text, [...ring, ...file.keys][0]!);
    },
    decrypt(sealed) {
      const { name, open } = unseal(sealed);
      const key = [...ring, ...file.keys].find((one) => nameOf(one) === name);
      if (key) return open(key);
      if (ring.length === 0 && file.inKeyring.includes(name)) throw new SilentKeyringError();
      throw new OtherComputerError();
    },
  };
}

/** A damaged file is put aside. What its keys sealed then counts as sealed on another computer. */
function readKeyFile(path: string): KeyFile {
  if (existsSync(path)) {
    const { keys, inKeyring } = asObject(parseJson(readFileSync(path, 'utf8')));
    if (isTexts(keys) && isTexts(inKeyring)) return { keys, inKeyring };
    console.error(`[vuzo] ${path} is damaged and was put aside`);
    renameSync(path, `${path}.${Date.now()}.damaged`);
  }
  return { keys: [], inKeyring: [] };
}

const isTexts = (value: unknown): value is string[] =>
  Array.isArray(value) && value.every((each) => typeof each === 'string');

const version = 1;
const damaged = 'the encrypted text is damaged';

/** Version (1 byte), key id (8), nonce (12), ciphertext, authentication tag (16), and a checksum (4) over all that. */
function seal(text: string, key: string): string {
  const nonce = randomBytes(12);
  const cipher = createCipheriv('aes-256-gcm', Buffer.from(key, 'base64'), nonce);
  const body = Buffer.concat([
    Buffer.of(version),
    Buffer.from(nameOf(key), 'hex'),
    nonce,
    cipher.update(text, 'utf8'),
    cipher.final(),
    cipher.getAuthTag(),
  ]);
  return Buffer.concat([body, checksum(body)]).toString('base64');
}

/** The checksum tells a damaged text from one whose key is on another computer. */
function unseal(sealed: string) {
  const bytes = Buffer.from(sealed, 'base64');
  const body = bytes.subarray(0, -4);
  if (body.length < 37 || body[0] !== version || !checksum(body).equals(bytes.subarray(-4))) {
    throw new Error(damaged);
  }
  return {
    name: body.toString('hex', 1, 9),
    open(key: string): string {
      const decipher = createDecipheriv('aes-256-gcm', Buffer.from(key, 'base64'), body.subarray(9, 21));
      decipher.setAuthTag(body.subarray(-16));
      return decipher.update(body.subarray(21, -16), undefined, 'utf8') + decipher.final('utf8');
    },
  };
}

const newKey = () => randomBytes(32).toString('base64');
const keysIn = (text: string) => text.split(' ').filter(Boolean);
const checksum = (bytes: Buffer) => createHash('sha256').update(bytes).digest().subarray(0, 4);
const nameOf = (key: string) => createHash('sha256').update(key).digest('hex').slice(0, 16);

function writePrivately(path: string, text: string) {
  mkdirSync(dirname(path), { recursive: true });
  writeFileSync(`${path}.new`, text, { mode: 0o600, flush: true });
  renameSync(`${path}.new`, path);
}
