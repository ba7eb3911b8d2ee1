import { existsSync } from 'node:fs';
import { Refusal } from '../../core/refusal.ts';
import { refusalDuringCall } from '../../db/database-file.ts';

/** Why a run must stop: its disks are full or gone, or the user has stopped it. Null for what concerns one person. */
export function reasonToStop(error: unknown, folders: readonly (string | null)[]): Refusal | null {
  if (error instanceof Refusal && stopping.has(error.code)) return error;
  const gone = folders.find((folder) => folder !== null && !existsSync(folder));
  if (gone) return new Refusal('import_source_gone', { folder: gone });
  return refusalDuringCall(error);
}

const stopping = new Set([
  'cancelled',
  'disk_full',
  'database_replaced',
  'database_missing',
  'database_damaged',
]);
