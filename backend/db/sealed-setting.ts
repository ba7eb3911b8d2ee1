import type { DoctorCode } from '../core/data/doctor-code.ts';
import { hasSecret, type SealedState, seal, sealedState, unseal } from '../core/data/sealed.ts';
import type { Database } from '../core/database.ts';
import { readSetting, writeSetting } from './settings.ts';

/** A doctor's setting that is stored encrypted, such as a password. */
export function sealedSetting(key: string) {
  return {
    /** Returns null if it isn't set. Refuses with "sealed_elsewhere" or "keyring_silent", see `unseal`. */
    read(db: Database): string | null {
      const sealed = readSetting(db, key);
      return sealed ? unseal(sealed) : null;
    },
    write: (db: Database, doctor: DoctorCode, secret: string | null): void =>
      writeSetting(db, doctor, key, secret && seal(secret)),
    has: (db: Database): boolean => hasSecret(readSetting(db, key)),
    state: (db: Database): SealedState => sealedState(readSetting(db, key)),
  };
}
