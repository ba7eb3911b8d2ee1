import { createHmac, randomBytes, scrypt, timingSafeEqual } from 'node:crypto';
import { promisify } from 'node:util';

const slow = promisify<string, Buffer, number, object, Buffer>(scrypt);
const COST = { N: 2 ** 14, r: 8, p: 1 };
const LENGTH = 32;

/** The text kept in place of a password: "scrypt$N$r$p$salt$hash". */
export interface Verifier {
  salt: Buffer;
  hash: Buffer;
}

export function newSalt(): Buffer {
  return randomBytes(16);
}

export function readVerifier(text: string): Verifier | null {
  const [scheme, N, r, p, salt, hash] = text.split('$');
  if (scheme !== 'scrypt' || `${N}$${r}$${p}` !== `${COST.N}$${COST.r}$${COST.p}` || !salt || !hash)
    return null;
  return { salt: Buffer.from(salt, 'base64url'), hash: Buffer.from(hash, 'base64url') };
}

/**
 * A practice shares one salt: people sign in by password alone, so one slow hash has to be comparable with
 * every user of every doctor of the practice.
 */
export async function makeVerifier(password: string, salt: Buffer): Promise<string> {
  const hash = await slow(password.normalize('NFC'), salt, LENGTH, COST);
  return ['scrypt', COST.N, COST.r, COST.p, salt.toString('base64url'), hash.toString('base64url')].join('$');
}

export function sameVerifier(one: string, other: string): boolean {
  const [a, b] = [Buffer.from(one), Buffer.from(other)];
  return a.length === b.length && timingSafeEqual(a, b);
}

const processKey = randomBytes(32);
/** A key under which a password may be remembered in memory without being there. */
export const passwordDigest = (password: string): string =>
  createHmac('sha256', processKey).update(password).digest('base64url');
