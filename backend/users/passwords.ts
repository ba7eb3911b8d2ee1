import { createHmac, randomBytes, scrypt } from 'node:crypto';
import { promisify } from 'node:util';

/**
 * In place of a password stands its verifier, "scrypt$N$r$p$salt$hash". All before the hash is how it was made: its
 * method. A practice shares one method: people sign in by password alone, so one slow hash has to be comparable with
 * every user of every doctor.
 */
const VERIFIER = /^(scrypt\$\d+\$\d+\$\d+\$[\w-]+)\$[\w-]+$/;

export const newMethod = (): string => `scrypt$${2 ** 14}$8$1$${randomBytes(16).toString('base64url')}`;

/** Returns null for a verifier that no password can match. */
export const methodOf = (verifier: string): string | null => VERIFIER.exec(verifier)?.[1] ?? null;

const made = new Map<string, Promise<string>>();
const MOST = 1000;

/**
 * Deliberately slow the first time. Recent results are cached, because workstations send the password with every
 * request.
 */
export function makeVerifier(password: string, method: string): Promise<string> {
  const key = `${passwordDigest(password)} ${method}`;
  const verifier = made.get(key) ?? hashWith(password, method);
  // Re-insert, so that the least recently used entry is evicted first.
  made.delete(key);
  made.set(key, verifier);
  verifier.catch(() => made.delete(key));
  if (made.size > MOST) made.delete(made.keys().next().value!);
  return verifier;
}

const slow = promisify<string, Buffer, number, object, Buffer>(scrypt);

async function hashWith(password: string, method: string): Promise<string> {
  const [, N, r, p, salt] = method.split('$');
  const cost = { N: Number(N), r: Number(r), p: Number(p) };
  const hash = await slow(password.normalize('NFC'), Buffer.from(salt!, 'base64url'), 32, cost);
  return `${method}$${hash.toString('base64url')}`;
}

const processKey = randomBytes(32);
/** Stands for a password in memory and in logs. Its key ends with the process, so a log can't be searched for one. */
export const passwordDigest = (password: string): string =>
  createHmac('sha256', processKey).update(password).digest('base64url');
