import { isThere } from '../../core/files/disk-answers.ts';
import { Refusal } from '../../core/refusal.ts';
import { refusalDuringCall } from '../../db/database-file.ts';

/** Why a run must stop: its disks are full or gone, or the user has stopped it. Null for what concerns one person. */
export async function reasonToStop(
  error: unknown,
  folders: readonly (string | null)[],
): Promise<Refusal | null> {
  if (error instanceof Refusal && stopping.has(error.code)) return error;
  for (const folder of folders)
    if (folder && !(await isThere(folder))) return new Refusal('import_source_gone', { folder });
  return refusalDuringCall(error);
}

const stopping = new Set([
  'cancelled',
  'disk_full',
  'disk_silent',
  'database_replaced',
  'database_missing',
  'database_damaged',
]);
