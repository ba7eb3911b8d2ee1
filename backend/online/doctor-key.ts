import { hkdfSync } from 'node:crypto';
import type { Database, DoctorData } from '../core/database.ts';
import { sealedSetting } from '../db/sealed-setting.ts';
import { keyPairFrom } from './cipher.ts';

export const SEED = 'onlineBackendSeed';
const seedSetting = sealedSetting(SEED);

/** The secret from which a doctor's keys at the online backend derive. */
export const getDoctorSeed = seedSetting.read;

/** False too if it was sealed on another computer: the doctor must then activate the online agenda again. */
export const hasDoctorSeed = seedSetting.has;

export const saveDoctorSeed = ({ db, doctor }: DoctorData, seed: string): void =>
  seedSetting.write(db, doctor, seed);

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
