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
  return new Set([...rows.map(({ key }) => key), ...listOlderKeys(db, source)]);
}

/** Earlier versions remembered an image only by the path that its document keeps. */
function listOlderKeys(db: Database, source: ImageSource): string[] {
  if (source === 'dicom') return [];
  return db.all<{ path: string }>`SELECT source_path AS path FROM files
    WHERE source_path IS NOT NULL AND source <> 'regibox'`.map(({ path }) => keyOfPath(source, path));
}

const SEGMENTS = { dbswin: 1, sidexis: 3 };

/** The last parts of an image's path, without its ending: as many as tell it apart. */
export const keyOfPath = (source: keyof typeof SEGMENTS, path: string): string =>
  path
    .split(/[\\/]/)
    .filter(Boolean)
    .slice(-SEGMENTS[source])
    .join('/')
    .replace(/\.[^./]*$/, '');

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
