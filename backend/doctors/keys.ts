import { getMachineHash } from '../core/data/installation.ts';
import { seal, sealedState, unseal } from '../core/data/sealed.ts';
import type { Database } from '../core/database.ts';
import type { DoctorKeys } from './pkcs12.ts';

/** Encrypted for one computer and account: each computer with a copy of the database stores its own pair there. */
interface SealedKeys {
  doctor_id: number;
  machine_hash: string | null;
  private_key: string | null;
  cert: string | null;
}

/**
 * Returns the decrypted signing key and certificate, or null if this computer has none. They must never leave the
 * back end.
 */
export function getDoctorKeysAndCert(db: Database): DoctorKeys | null {
  const pairs = sealedKeys(db);
  // While the keyring is silent, one that could be this computer's refuses.
  const own =
    pairs.find(isReadable) ?? pairs.find(({ private_key }) => sealedState(private_key) === 'keyring_silent');
  return own ? { privateKey: unseal(own.private_key!), cert: unseal(own.cert!) } : null;
}

/** Replaces the pair of this computer, and leaves those of the others alone. */
export function saveMachineKeys(db: Database, { privateKey, cert }: DoctorKeys): void {
  db.transaction(() => {
    forgetMachineKeys(db);
    db.run`INSERT OR REPLACE INTO machine_keys (private_key, cert, doctor_id, machine_hash)
      SELECT ${seal(privateKey)}, ${seal(cert)}, max(id), ${getMachineHash()}
      FROM doctors WHERE deleted_at IS NULL`;
  });
}

export function forgetMachineKeys(db: Database): void {
  for (const sealed of sealedKeys(db).filter(isReadable)) {
    if (sealed.machine_hash) {
      db.run`DELETE FROM machine_keys
        WHERE doctor_id = ${sealed.doctor_id} AND machine_hash = ${sealed.machine_hash}`;
    } else {
      db.run`UPDATE doctors SET private_key = NULL, cert = NULL WHERE id = ${sealed.doctor_id}`;
    }
  }
}

/** Older databases store the first computer's pair in the doctor's own row. */
function sealedKeys(db: Database): SealedKeys[] {
  return db.all<SealedKeys>`
    SELECT doctor_id, machine_hash, private_key, cert FROM machine_keys
    UNION ALL
    SELECT id, NULL, private_key, cert FROM doctors WHERE deleted_at IS NULL AND private_key IS NOT NULL`;
}

const isReadable = ({ private_key, cert }: SealedKeys) =>
  [private_key, cert].every((sealed) => sealedState(sealed) === 'readable');
