/*
 * Writes the deciphered backup to `staged`, then opens it and checks its integrity, schema step
 * and owner in that order, since the later queries need a readable database. The database is
 * closed whatever the outcome, but the file itself stays at `staged`.
 */
import { Database, listTableColumns } from '../core/database.ts';
import { refuse } from '../core/refusal.ts';
import { decipherToFile } from './decipher-to-file.ts';
import { openSpace } from './destinations/destinations.ts';
import type { BackupKeys } from './keys.ts';
import { DATABASE } from './payload.ts';

export interface FetchOrder {
  doctor: string;
  root: string | null;
  id: string;
  keys: BackupKeys;
  staged: string;
  /** The last schema step that this version knows. */
  lastStep: number;
}

/** Downloads and deciphers a backup, and refuses it unless it is a sound database of this doctor. */
export async function fetchDatabase({ doctor, root, id, keys, staged, lastStep }: FetchOrder): Promise<void> {
  const payload = (await openSpace(root, keys.secretPublicKey).getBackup(id)) ?? refuse('backup_missing');
  await decipherToFile(payload, keys, DATABASE, staged);
  const db = new Database(staged);
  try {
    if (!isSound(db)) refuse('backup_damaged');
    if (db.value<number>`SELECT max(id) FROM migrations`! > lastStep) refuse('database_newer');
    const owner = db.value<string>`SELECT code_prestataire FROM doctors WHERE deleted_at IS NULL ORDER BY id DESC`;
    // Only digits are compared, so a stored "12-345" matches doctor "12345". Without an undeleted
    // doctor no digits remain, and the backup is refused.
    if (String(owner).replace(/\D/g, '') !== doctor) refuse('backup_of_other_doctor', { owner });
  } finally {
    db.close();
  }
}

function isSound(db: Database): boolean {
  try {
    // An intact database without a `migrations` table fails here, before the query for its highest
    // step could throw.
    return db.value`PRAGMA integrity_check(1)` === 'ok' && listTableColumns(db, 'migrations').length > 0;
  } catch {
    return false;
  }
}
