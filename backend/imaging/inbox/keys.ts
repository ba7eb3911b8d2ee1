import { type Database, sql } from '../../core/database.ts';
import type { ImageSource } from './arrival.ts';

/** Who sends a study again after its report was deleted wants it back. A folder sends the same files for ever. */
const counts = (source: ImageSource) =>
  source === 'dicom' ? sql`EXISTS (SELECT 1 FROM files WHERE id = file_id)` : sql`TRUE`;

/** The keys of the images that needn't come again. */
export function listKnownKeys(db: Database, source: ImageSource): Set<string> {
  const rows = db.all<{
    key: string;
  }>`SELECT key FROM imaging_keys WHERE source = ${source} AND ${counts(source)}`;
  return new Set(rows.map(({ key }) => key));
}

export const areKnown = (db: Database, source: ImageSource, keys: readonly string[]): boolean =>
  keys.every(
    (key) =>
      db.value`SELECT 1 FROM imaging_keys WHERE source = ${source} AND key = ${key} AND ${counts(source)}`,
  );

/** Without a file, the images were refused. */
export function rememberKeys(
  db: Database,
  source: ImageSource,
  keys: readonly string[],
  fileId: number | null,
): void {
  for (const key of keys)
    db.run`INSERT OR REPLACE INTO imaging_keys (source, key, file_id) VALUES (${source}, ${key}, ${fileId})`;
}
