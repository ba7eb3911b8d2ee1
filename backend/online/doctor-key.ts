import { hkdfSync } from 'node:crypto';
import { OtherComputerError } from '#desktop/desktop.ts';
import type { Database, DoctorData } from '../core/database.ts';
import { desktop } from '../core/desktop.ts';
import { readSetting, writeSetting } from '../db/settings.ts';
import { keyPairFrom } from './cipher.ts';

export const SEED = 'onlineBackendSeed';

/** The secret from which a doctor's keys at the online backend derive. It is stored sealed. */
export function getDoctorSeed(db: Database): string | null {
  const sealed = readSetting(db, SEED);
  return sealed && desktop().secure.decrypt(sealed);
}

/** False too if it was sealed on another computer: the doctor must then activate the online agenda again. */
export function hasDoctorSeed(db: Database): boolean {
  try {
    return getDoctorSeed(db) !== null;
  } catch (error) {
    // A keyring that doesn't answer right now still holds its key.
    return !(error instanceof OtherComputerError);
  }
}

export const saveDoctorSeed = ({ db, doctor }: DoctorData, seed: string): void =>
  writeSetting(db, doctor, SEED, desktop().secure.encrypt(seed));

/** Despite its name, this key is a credential: never log it or send it to a window. */
export function extractSecretPublicKeyFromSeed(db: Database): string | null {
  const seed = getDoctorSeed(db);
  return seed && secretPublicKeyOf(seed);
}

/** Returns the key pair with which patients' texts and files are sealed for the doctor. Never log the private key. */
export function getDoctorKeyPair(db: Database): { publicKey: string; privateKey: string } | null {
  const seed = getDoctorSeed(db);
  return seed ? keyPairOf(seed) : null;
}

/** For the registration of a seed that isn't stored yet. */
export const secretPublicKeyOf = (seed: string): string => derive(seed, 'doctor key').toString('hex');
export const keyPairOf = (seed: string) => keyPairFrom(derive(seed, 'doctor key pair'));

const derive = (seed: string, purpose: string) =>
  Buffer.from(hkdfSync('sha256', seed, '', `online backend: ${purpose}`, 32));
