import { type Database, sql } from '../../core/database.ts';
import type { Sought } from '../../patients/patients.ts';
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
  return listSourcePaths(db).map((path) => keyOfPath(source, path));
}

const listSourcePaths = (db: Database): string[] =>
  db.all<{ path: string }>`SELECT source_path AS path FROM files
    WHERE source_path IS NOT NULL AND source <> 'regibox'`.map(({ path }) => path);

/**
 * The key of a device's image. Its identifier stays the same when the patient's name is corrected on the device, so the
 * person belongs to it. Keys from before that are the identifier alone, and count for any name.
 */
export const dicomKey = (id: string, { surname, name, birthDateIso }: Sought): string =>
  `${id} ${[surname, name, birthDateIso].join('^')}`;

/** The reports in which a device's image is stored under whatever name. */
export const listReportsOf = (db: Database, key: string): { id: number; patientId: number | null }[] => {
  const [id] = key.split(' ');
  return db.all`SELECT DISTINCT files.id, patient_id AS patientId FROM imaging_keys JOIN files ON files.id = file_id
    WHERE imaging_keys.source = 'dicom' AND key > ${`${id} `} AND key < ${`${id}!`} ORDER BY files.id`;
};

const SEGMENTS = { dbswin: 1, sidexis: 3 };

/** The last parts of an image's path, without its ending: as many as tell it apart. */
export const keyOfPath = (source: keyof typeof SEGMENTS, path: string): string =>
  path
    .split(/[\\/]/)
    .filter(Boolean)
    .slice(-SEGMENTS[source])
    .join('/')
    .replace(/\.[^./]*$/, '');

/**
 * A DBSWIN image's folder and number: two folders may each have an image of one number. The second one gets this as its
 * key.
 */
export const dbswinPlace = (path: string): string => {
  const [folder = '', name = ''] = path
    .replace(/\.[^./\\]*$/, '')
    .split(/[\\/]/)
    .slice(-2);
  return `${folder.toLowerCase()}/${name}`;
};

/** The place of the same number in the other one of DBSWIN's two folders, for X-rays and for camera pictures. */
export function dbswinSister(path: string): string | null {
  const [, kind, name] = /^(xray|vid)img\/(.*)$/.exec(dbswinPlace(path)) ?? [];
  return kind ? `${kind === 'vid' ? 'xray' : 'vid'}img/${name}` : null;
}

/** Where the DBSWIN images lay that are stored. */
export const listDbswinPlaces = (db: Database): Set<string> => new Set(listSourcePaths(db).map(dbswinPlace));

/** The places of those that are known by their number alone. */
export function listNumberedPlaces(db: Database): string[] {
  const known = listKnownKeys(db, 'dbswin');
  return [...listDbswinPlaces(db)].filter((place) => !known.has(place));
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
