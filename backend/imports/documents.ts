import { readFileSync, type Stats } from 'node:fs';
import { opendir, readFile, stat } from 'node:fs/promises';
import { basename, dirname, isAbsolute, join, relative, sep } from 'node:path';
import { buffer } from 'node:stream/consumers';
import { crc32 } from 'node:zlib';
import { type Database, sql } from '../core/database.ts';
import { askWorker } from '../core/processes/worker.ts';
import { Refusal } from '../core/refusal.ts';
import {
  beginsWith,
  bestAgreement,
  comparableName,
  createNamedFiles,
  fileNameIn,
  isNamedByOthers,
  pathKey,
  startsOf,
  type Wanted,
} from './named-files.ts';
import type { tasks } from './pictures.worker.ts';
import type { ImportFile, ImportRecord, LeftOut, NamedFile } from './source.ts';

const openZip = async (path: string) => (await import('./readers/zip.ts')).openZip(path);
const pictures = askWorker<typeof tasks>('imports-pictures');

interface Document {
  name: string;
  path: string;
  /** The entry's name, if `path` is an archive. */
  entry: string | null;
  size: number;
  /** An archive's directory knows it. Of other files, only once two of them had to be compared. */
  crc32: number | null;
}

/**
 * Lists the files of these folders and everything below them, also those in ZIP files, in the staging file, where an
 * export's records find their documents. Links aren't followed.
 */
export async function indexDocuments(db: Database, ...folders: readonly string[]): Promise<void> {
  createNamedFiles(db);
  db.script(`DROP TABLE IF EXISTS own_documents;
    CREATE TABLE own_documents (key TEXT, lower_name TEXT, name TEXT, path TEXT, entry TEXT, size INTEGER, crc32 INTEGER,
      agreement INTEGER, holder TEXT, is_private INTEGER)`);
  let batch: Document[] = [];
  const write = () => {
    db.transaction(() => {
      for (const { name, path, entry, size, crc32: crc } of batch) {
        const archive = entry === null ? undefined : archiveOf(db, path);
        const key = pathKey(entry === null ? path : join(path.replace(/\.\w+$/, ''), entry));
        const { agreement, holder } = archive
          ? { agreement: 0, holder: archive.patient }
          : bestAgreement(db, key);
        db.run`INSERT INTO own_documents VALUES (${key}, ${comparableName(name)}, ${name}, ${path}, ${entry}, ${size},
          ${crc}, ${agreement}, ${holder}, ${!!archive})`;
      }
    });
    batch = [];
  };
  const roots = new Set(await Promise.all(folders.map(documentsBeside)));
  const isBelow = (folder: string) => [...roots].some((root) => root !== folder && isInside(root, folder));
  for (const root of roots)
    if (!isBelow(root))
      for await (const document of listDocuments(root)) if (batch.push(document) === 1000) write();
  write();
  db.script(`CREATE INDEX own_documents_key ON own_documents (key, agreement, is_private, lower_name);
    CREATE INDEX own_documents_holder ON own_documents (holder, key)`);
}

/** A ZIP file that holds the documents of one patient. */
const archiveOf = (db: Database, path: string) =>
  db.get<{ patient: string | null }>`SELECT patient FROM own_archives
    WHERE name = ${comparableName(basename(path).replace(/\.\w+$/, ''))}`;

const isInside = (root: string, folder: string): boolean => {
  const way = relative(root, folder);
  return !!way && !isAbsolute(way) && way.split(sep)[0] !== '..';
};

/** A database dump has its documents in its folder. */
const documentsBeside = async (path: string) =>
  !isArchive(path) && (await stat(path)).isFile() ? dirname(path) : path;

const isArchive = (name: string) => /\.(zip|fileszip)$/i.test(name);

async function* listDocuments(path: string): AsyncGenerator<Document> {
  const found = await stat(path);
  if (found.isFile()) {
    const { entries, close } = await openZip(path);
    close();
    for (const { name, size, crc32: crc } of entries)
      yield { name: name.split(/[\\/]/).at(-1)!, path, entry: name, size, crc32: crc };
    return;
  }
  for await (const entry of await opendir(path)) {
    const below = join(path, entry.name);
    if (entry.isDirectory()) yield* listDocuments(below);
    else if (entry.isFile() && isArchive(entry.name)) yield* listArchive(below);
    else if (entry.isFile())
      yield { name: entry.name, path: below, entry: null, size: await sizeOf(below), crc32: null };
  }
}

/** The documents of a damaged archive count as missing, each by its name. */
async function* listArchive(path: string): AsyncGenerator<Document> {
  try {
    yield* listDocuments(path);
  } catch (error) {
    if (!(error instanceof Refusal && error.code === 'import_damaged')) throw error;
  }
}

const sizeOf = (path: string) =>
  stat(path).then(
    ({ size }: Stats) => size,
    () => 0,
  );

export type FoundDocument = { file: ImportFile } | 'file-missing' | 'file-ambiguous' | 'file-of-others';

/**
 * The document that a record of this patient names, by the first of its names for which there is one. A file goes to the
 * record whose written path agrees with the file's over the most parts, counted from the end. Copies with the same content
 * count as one.
 */
export function findDocument(db: Database, names: NamedFile['names'], patient: string | null): FoundDocument {
  if (!hasIndex(db)) return 'file-missing';
  let because: Exclude<FoundDocument, object> = 'file-missing';
  for (const [place, name] of names.entries()) {
    const found = name && fileNameIn(name) ? findByName(db, { name, place, patient }) : 'file-missing';
    if (typeof found !== 'string') return found;
    if (because === 'file-missing') because = found;
  }
  return because;
}

interface IndexedDocument extends Document {
  lower_name: string;
  /** How many parts of its path the best record writes, and whose that is. */
  agreement: number;
  is_private: number;
}

function findByName(db: Database, wanted: Wanted): FoundDocument {
  const starts = startsOf(pathKey(wanted.name));
  const exact = comparableName(fileNameIn(wanted.name));
  // "scan.jpeg" is taken for "scan.jpg" only where that isn't there.
  for (const isName of [sql`lower_name = ${exact}`, sql`lower_name <> ${exact}`])
    for (let agreed = starts.length; agreed > 0; agreed--) {
      const start = starts[agreed - 1]!;
      const isNamed = sql`${beginsWith(start)} AND ${isName}`;
      // Another record of hers may write more of the path.
      const own = db.all<IndexedDocument>`SELECT * FROM own_documents WHERE holder = ${wanted.patient} AND ${isNamed}
        AND (is_private OR (agreement > ${agreed} AND ${agreed === starts.length}))`;
      const isFree = sql`${isNamed} AND NOT is_private AND agreement <= ${agreed}`;
      const [one] = own.length
        ? own
        : db.all<IndexedDocument>`SELECT * FROM own_documents WHERE ${isFree} LIMIT 1`;
      if (!one) continue;
      if (!own.length && isNamedByOthers(db, start, wanted, one.lower_name)) return 'file-of-others';
      const [first = one, ...copies] = own.length
        ? own
        : db.all<IndexedDocument>`SELECT * FROM own_documents WHERE ${isFree}`;
      if (!copies.every((copy) => isSame(db, first, copy))) return 'file-ambiguous';
      const { name, path, entry, size } = first;
      return { file: { name, path, size, ...(entry !== null && { entry }) } };
    }
  return 'file-missing';
}

type FileRecord = Extract<ImportRecord, { kind: 'file' }>;

/**
 * The record of a document of this patient. It stays behind without a date, or if nobody can tell which file is meant.
 * `what` is its name in the report.
 */
export function fileRecord(
  db: Database,
  { names, patient, what }: Pick<NamedFile, 'names' | 'patient'> & { what: string },
  { at, ...record }: Omit<FileRecord, 'kind' | 'at' | 'file'> & { at: string | null },
): FileRecord | LeftOut {
  if (!at) return { kind: 'left-out', because: 'undated', what };
  const found = findDocument(db, names, patient);
  if (typeof found === 'string') return { kind: 'left-out', because: found, what };
  return { kind: 'file', at, file: found.file, ...record };
}

const hasIndex = (db: Database) => !!db.value`SELECT 1 FROM sqlite_master WHERE name = 'own_documents'`;

function isSame(db: Database, one: Document, other: Document): boolean {
  try {
    return one.size === other.size && checksumOf(db, one) === checksumOf(db, other);
  } catch {
    return false;
  }
}

/** Kept by the review, so that the run, beside which others work, needn't read the files for it again. */
function checksumOf(db: Database, { path, crc32: known }: Document): number {
  if (known !== null) return known;
  const found = crc32(readFileSync(path));
  db.run`UPDATE own_documents SET crc32 = ${found} WHERE key = ${pathKey(path)} AND path = ${path}`;
  return found;
}

/** Reads a document as the record keeps it: a bitmap picture becomes a JPEG, unless it can't be read. */
export async function readImportFile(file: ImportFile): Promise<{ name: string; bytes: Uint8Array }> {
  const bytes = await readBytes(file);
  const picture = /\.bmp$/i.test(file.name) ? await pictures.convertBmpToJpeg(bytes) : null;
  return picture
    ? { name: file.name.replace(/\.bmp$/i, '.jpg'), bytes: picture }
    : { name: file.name, bytes };
}

async function readBytes(file: ImportFile): Promise<Uint8Array> {
  if ('bytes' in file) return file.bytes;
  if (file.entry === undefined) return (await readFile(file.path)).subarray(file.start);
  const entry = (await entriesOf(file.path)).get(file.entry);
  if (!entry) throw Object.assign(new Error(`no ${file.entry} in ${file.path}`), { code: 'ENOENT' });
  return await buffer(await entry.open());
}

const IDLE_MS = 10_000;
type Zip = Awaited<ReturnType<typeof openZip>>;
let last: { path: string; zip: Promise<Zip>; entries: Promise<Map<string, Zip['entries'][number]>> } | null =
  null;
let idle: NodeJS.Timeout | undefined;

/** Listing a practice's archive takes a second, so it stays open for the next document. */
function entriesOf(path: string): NonNullable<typeof last>['entries'] {
  clearTimeout(idle);
  idle = setTimeout(closeLast, IDLE_MS).unref();
  if (last?.path !== path) {
    closeLast();
    const zip = openZip(path);
    last = {
      path,
      zip,
      entries: zip.then(({ entries }) => new Map(entries.map((entry) => [entry.name, entry]))),
    };
    // A drive that was pulled out may come back.
    zip.catch(closeLast);
  }
  return last!.entries;
}

function closeLast(): void {
  last?.zip.then(
    (zip) => zip.close(),
    () => {},
  );
  last = null;
}
