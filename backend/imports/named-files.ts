import { foldName } from '#shared/patients/names.ts';
import { compareCards } from '#shared/patients/same-person.ts';
import { type Database, type Sql, sql } from '../core/database.ts';
import type { PatientCard } from '../patients/patients.ts';
import type { NamedFile, SourcePerson } from './source.ts';

/** File systems and programs write accents in two ways. */
export const comparableName = (name: string): string => name.normalize('NFC').toLowerCase();

/**
 * "C:\DOCS\1\Scan.jpeg" becomes "scan.jpg/1/docs/c:/". Paths that agree from the end begin alike, and those of one name
 * stand together in an index.
 */
export function pathKey(path: string): string {
  const [name = '', ...folders] = partsOf(comparableName(path)).reverse();
  const known = name.replace(/\.jpeg$/, '.jpg').replace(/\.tiff$/, '.tif');
  return [known, ...folders].map((part) => `${part}/`).join('');
}

const partsOf = (path: string) => path.split(/[\\/]+/).filter((part) => part && part !== '.');
export const fileNameIn = (path: string): string => partsOf(path).at(-1) ?? '';

/** The beginnings of a key, the name alone first. */
export const startsOf = (key: string): string[] =>
  Array.from(key.matchAll(/\//g), ({ index }) => key.slice(0, index + 1));

/** The keys that begin so, by their index: "0" comes right after "/". */
export const beginsWith = (start: string): Sql => sql`key >= ${start} AND key < ${`${start.slice(0, -1)}0`}`;

export function createNamedFiles(db: Database): void {
  db.script(`CREATE TABLE IF NOT EXISTS own_named_files (key TEXT, name TEXT, place INTEGER, patient TEXT, is_deleted INTEGER,
      title TEXT, day TEXT);
    CREATE INDEX IF NOT EXISTS own_named_files_key ON own_named_files (key);
    CREATE TABLE IF NOT EXISTS own_overwritten_files (key TEXT PRIMARY KEY);
    CREATE TABLE IF NOT EXISTS own_archives (name TEXT PRIMARY KEY, patient TEXT);
    CREATE TABLE IF NOT EXISTS own_named_people (patient TEXT PRIMARY KEY, card TEXT)`);
}

/** Keeps which patient's records name which files, so that nobody gets another one's. */
export function listNamedFiles(
  db: Database,
  files: Iterable<NamedFile>,
  people: () => Iterable<SourcePerson>,
): void {
  createNamedFiles(db);
  db.transaction(() => {
    for (const { patient, names, isDeleted, title, day, archive } of files) {
      if (archive) db.run`INSERT OR IGNORE INTO own_archives VALUES (${comparableName(archive)}, ${patient})`;
      for (const [place, name] of names.entries())
        if (name && fileNameIn(name))
          db.run`INSERT INTO own_named_files VALUES (${pathKey(name)}, ${comparableName(fileNameIn(name))}, ${place},
            ${patient}, ${isDeleted}, ${foldName(title) || null}, ${day})`;
    }
    listOverwrittenFiles(db);
    if (!db.value`SELECT 1 FROM own_named_files`) return;
    for (const { reference, card } of people())
      db.run`INSERT OR IGNORE INTO own_named_people VALUES (${reference}, ${JSON.stringify(card)})`;
  });
}

/**
 * A scanner often writes each page to the same path, so that the last patient's is the only one left. Then its records call
 * it by different titles, some patients have it of several days, or it has no name of its own. A leaflet is none of that.
 */
function listOverwrittenFiles(db: Database): void {
  const shared = db.all<{ key: string; name: string; titles: number; patients: number; days: number }>`
    SELECT key, name, count(DISTINCT title) AS titles, count(DISTINCT patient) AS patients,
      count(DISTINCT patient || ' ' || coalesce(day, '')) AS days
    FROM own_named_files WHERE NOT coalesce(is_deleted, 0) GROUP BY key HAVING patients > 1`;
  for (const { key, name, titles, patients, days } of shared)
    if (titles > 1 || days > patients * 1.1 || SCANNERS_NAME.test(foldName(name.replace(/\.\w+$/, ''))))
      db.run`INSERT OR IGNORE INTO own_overwritten_files VALUES (${key})`;
}

/** "scan.pdf", "Image 12.jpg". More digits are a date and time, which no other file has. */
const SCANNERS_NAME =
  /^(scan(ner|ned)?|numerisation|image|img|bild|photo|picture|page|doc(ument)?|dokument|fax|file|fichier|datei|sans titre|unbenannt|untitled|te?mp|output)[^a-z\d]*\d{0,4}[^a-z\d]*$/;

/** How many parts of a file's path, from its end, any record writes, and the patient if they are all of one. */
export function bestAgreement(db: Database, key: string): { agreement: number; holder: string | null } {
  let best = { agreement: 0, holder: null as string | null };
  let agreed = '';
  for (const start of startsOf(key)) {
    const named = db.get<{
      patient: string | null;
    }>`SELECT patient FROM own_named_files WHERE ${beginsWith(start)}`;
    if (!named) break;
    best = { agreement: best.agreement + 1, holder: named.patient };
    agreed = start;
  }
  const other =
    agreed &&
    db.value`SELECT 1 FROM own_named_files WHERE ${beginsWith(agreed)}
    AND patient IS NOT ${best.holder}`;
  return other ? { ...best, holder: null } : best;
}

export interface Wanted {
  name: string;
  /** Among the names that the record gives: another one's first name counts for more than this one's second. */
  place: number;
  patient: string | null;
}

/**
 * Whether another patient's record names a file as well as this one, by the part of the path with which the key starts.
 * Whoever writes the same path with its folder means the same file, such as a leaflet, unless it was overwritten.
 */
export function isNamedByOthers(
  db: Database,
  start: string,
  { name, place, patient }: Wanted,
  fileName: string,
): boolean {
  const key = pathKey(name);
  const isShared =
    startsOf(key).length > 1 && !db.value`SELECT 1 FROM own_overwritten_files WHERE key = ${key}`;
  const samePath = isShared ? sql`key = ${key}` : sql`0`;
  const isOtherName = comparableName(fileNameIn(name)) !== fileName;
  const others = db.all<{ patient: string | null }>`SELECT DISTINCT patient FROM own_named_files
    WHERE ${beginsWith(start)} AND NOT coalesce(is_deleted, 0) AND patient IS NOT ${patient} AND NOT (${samePath})
      AND (place, name <> ${fileName}) <= (${place}, ${isOtherName}) LIMIT 20`;
  if (!others.length) return false;
  const own = cardOf(db, patient);
  return !others.every((other) => {
    const card = cardOf(db, other.patient);
    return own && card && compareCards(own, card) === 'same';
  });
}

const cardOf = (db: Database, patient: string | null): PatientCard | null =>
  JSON.parse(db.value<string>`SELECT card FROM own_named_people WHERE patient = ${patient}` ?? 'null');
