import { readFileSync, type Stats } from 'node:fs';
import { opendir, readFile, stat } from 'node:fs/promises';
import { basename, dirname, isAbsolute, join, relative, sep } from 'node:path';
import { buffer } from 'node:stream/consumers';
import { crc32 } from 'node:zlib';
import type { Database } from '../core/database.ts';
import { Refusal } from '../core/refusal.ts';
import { askWorker } from '../core/worker.ts';
import type { tasks } from './pictures.worker.ts';
import type { ImportFile, ImportRecord, LeftOut } from './source.ts';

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
 * Lists the files of these folders and everything below them, also those in ZIP files, in the staging file. An export's
 * records find their documents there by name alone. Links aren't followed.
 */
export async function indexDocuments(db: Database, ...folders: readonly string[]): Promise<void> {
  db.script(`DROP TABLE IF EXISTS own_documents;
    CREATE TABLE own_documents (lower_name TEXT, name TEXT, path TEXT, entry TEXT, size INTEGER, crc32 INTEGER)`);
  let batch: Document[] = [];
  const write = () => {
    db.transaction(() => {
      for (const { name, path, entry, size, crc32: crc } of batch)
        db.run`INSERT INTO own_documents VALUES (${name.toLowerCase()}, ${name}, ${path}, ${entry}, ${size}, ${crc})`;
    });
    batch = [];
  };
  const roots = new Set(await Promise.all(folders.map(documentsBeside)));
  const isBelow = (folder: string) => [...roots].some((root) => root !== folder && isInside(root, folder));
  for (const root of roots)
    if (!isBelow(root))
      for await (const document of listDocuments(root)) if (batch.push(document) === 1000) write();
  write();
  db.script('CREATE INDEX own_documents_name ON own_documents (lower_name)');
}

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

export type FoundDocument = { file: ImportFile } | 'file-missing' | 'file-ambiguous';

/**
 * The document that has one of these names, the first name first. Copies with the same content count as one. One in the
 * ZIP file of the given name, without its ending, comes before the others.
 */
export function findDocument(db: Database, names: readonly string[], archive?: string): FoundDocument {
  for (const name of names) {
    const found = hasIndex(db)
      ? db.all<Document>`SELECT * FROM own_documents WHERE lower_name = ${name.toLowerCase()}`
      : [];
    const isInArchive = ({ path, entry }: Document) =>
      entry !== null && basename(path).replace(/\.\w+$/, '') === archive;
    const [first, ...copies] = found.some(isInArchive) ? found.filter(isInArchive) : found;
    if (!first) continue;
    if (!copies.every((copy) => isSame(db, first, copy))) return 'file-ambiguous';
    const { path, entry, size } = first;
    return { file: { name: first.name, path, size, ...(entry !== null && { entry }) } };
  }
  return 'file-missing';
}

type FileRecord = Extract<ImportRecord, { kind: 'file' }>;

/**
 * The record of a document that has one of these names. It stays behind without a date, or if nobody can tell which file
 * is meant. `what` is its name in the report.
 */
export function fileRecord(
  db: Database,
  { names, archive, what = names[0] ?? '' }: { names: readonly string[]; archive?: string; what?: string },
  { at, ...record }: Omit<FileRecord, 'kind' | 'at' | 'file'> & { at: string | null },
): FileRecord | LeftOut {
  if (!at) return { kind: 'left-out', because: 'undated', what };
  const found = findDocument(db, names, archive);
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
function checksumOf(db: Database, { name, path, crc32: known }: Document): number {
  if (known !== null) return known;
  const found = crc32(readFileSync(path));
  db.run`UPDATE own_documents SET crc32 = ${found} WHERE lower_name = ${name.toLowerCase()} AND path = ${path}`;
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
