import { scrypt } from 'node:crypto';
import { promisify } from 'node:util';
import { refuse } from '../core/refusal.ts';

/** Both as 64 hexadecimal digits. */
export interface BackupKeys {
  /** Names the doctor's space at a destination. */
  secretPublicKey: string;
  encryptionKey: string;
}

/** Derives the keys from a normalised recovery phrase or a backup password. Never change how: old backups depend on it. */
export async function deriveBackupKeys(secret: string): Promise<BackupKeys> {
  const bytes = await promisify<string, string, number, Buffer>(scrypt)(secret, 'vuzo backup keys', 64);
  return { secretPublicKey: bytes.toString('hex', 0, 32), encryptionKey: bytes.toString('hex', 32) };
}

const loadBip39 = () => Promise.all([import('@scure/bip39'), import('@scure/bip39/wordlists/english.js')]);

export async function newRecoveryPhrase(): Promise<string> {
  const [{ generateMnemonic }, { wordlist }] = await loadBip39();
  return generateMnemonic(wordlist);
}

/** A phrase carries a checksum, so most typing errors are told apart from "no backups". */
export async function checkRecoveryPhrase(phrase: string): Promise<void> {
  const [{ validateMnemonic }, { wordlist }] = await loadBip39();
  if (!validateMnemonic(phrase, wordlist)) refuse('recovery_phrase_invalid');
}

export const isPhrase = (secret: string): boolean => secret.includes(' ');
