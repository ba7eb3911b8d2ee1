import { hkdfSync } from 'node:crypto';
import type { Database, DoctorData } from '../core/database.ts';
import { desktop } from '../core/desktop.ts';
import { readSetting, writeSetting } from '../db/settings.ts';

const SEED = 'onlineBackendSeed';

/** The secret from which a doctor's keys at the online backend derive. It is stored sealed. */
export function getDoctorSeed(db: Database): string | null {
  const sealed = readSetting(db, SEED);
  return sealed && desktop().secure.decrypt(sealed);
}

export const saveDoctorSeed = ({ db, doctor }: DoctorData, seed: string): void =>
  writeSetting(db, doctor, SEED, desktop().secure.encrypt(seed));

/** Despite its name, this key is a credential: never log it or send it to a window. */
export function extractSecretPublicKeyFromSeed(db: Database): string | null {
  const seed = getDoctorSeed(db);
  return seed && Buffer.from(hkdfSync('sha256', seed, '', 'online backend: doctor key', 32)).toString('hex');
}
