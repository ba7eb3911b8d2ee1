import { mkdirSync, readFileSync, rmSync } from 'node:fs';
import { join } from 'node:path';
import type { DoctorCode } from '../../core/data/doctor-code.ts';
import { getDbPath } from '../../core/data/installation.ts';
import { Database } from '../../core/database.ts';
import { reportAlive } from '../../core/processes/process.ts';
import { refuse } from '../../core/refusal.ts';
import { enlargeCache, openToRead, registerFunctions } from '../../db/database-file.ts';
import type { ExchangeTable } from '../../db/exchange-tables.ts';
import { recordedStep } from '../../db/migrations.ts';
import { findStoredFile } from '../../files/files.ts';
import { readCatalog } from '../catalogue.ts';
import { readExchangeDoctor, writeExchangeLog } from '../log.ts';
import { type ExchangeManifest, MANIFEST } from '../manifest.ts';
import { openExchangePackage } from '../package.ts';
import type { ListedEntry } from '../package-reader.ts';
import {
  type Colleague,
  type ColleagueField,
  ColleagueFixedData,
  writeColleagueFixedData,
} from './colleague-fixed-data.ts';
import type { ImportOptions } from './import-run.ts';
import { previewFolderOf } from './import-sessions.ts';
import { type FileToCopy, type ImportResult, importRecords } from './importer.ts';
import { readManifest } from './read-manifest.ts';

export interface OpenedPackage {
  manifest: ExchangeManifest;
  entries: readonly ListedEntry[];
}

/** Extracts a package to a folder, which the caller removes after a failure. */
export async function openPackage(
  { path, password, folder, file }: { path: string; password: string; folder: string; file: string },
  { progress }: { progress(entry: string): unknown },
): Promise<OpenedPackage> {
  const entries = await openExchangePackage(path, password, folder, (name) => {
    reportAlive();
    if (!name.startsWith('files/')) progress(name);
  });
  if (!entries.some(({ name }) => name === MANIFEST)) refuse('notAPackage');
  const manifest = readManifest(readFileSync(join(folder, MANIFEST), 'utf8'));
  const db = openToRead(file);
  try {
    if (manifest.migrationId > recordedStep(db)) refuse('newerSchema', { version: manifest.appVersion });
  } finally {
    db.close();
  }
  return { manifest, entries };
}

export interface ImportOrder extends OpenedPackage {
  doctor: DoctorCode;
  /** The doctor's database. */
  file: string;
  /** Where the package was extracted. */
  folder: string;
  declared: readonly ExchangeTable[];
  colleagues: readonly Colleague[];
  options: ImportOptions;
  /** For the log. */
  fileName: string;
  userId: number | null;
}

/** Takes the package into a copy of the database, which the caller removes: this process may be ended before. */
export async function previewImport(order: ImportOrder): Promise<ImportResult> {
  const folder = previewFolderOf(order.folder);
  const file = join(folder, 'db.db');
  rmSync(folder, { recursive: true, force: true });
  mkdirSync(folder, { recursive: true, mode: 0o700 });
  const live = openToRead(order.file);
  await live.connection.backup(file).finally(() => live.close());
  const db = openToWrite(file);
  try {
    db.script('PRAGMA journal_mode = MEMORY; PRAGMA synchronous = OFF; BEGIN');
    return takeIn(db, order).result;
  } finally {
    db.close();
  }
}

/** Takes the package into the database: all or nothing. Also returns what is to be written to colleagues. */
export async function applyImport(
  order: ImportOrder,
  callbacks: {
    progress(part: number): unknown;
    /**
     * Copies the databases of the colleagues who will be written to, and the documents that aren't here yet. Returns
     * what the log counts of them.
     */
    beforeCommit(colleagues: DoctorCode[], files: FileToCopy[]): object;
  },
): Promise<{ result: ImportResult; fields: ColleagueField[] }> {
  const db = openToWrite(order.file);
  try {
    db.script('BEGIN IMMEDIATE');
    const { result, fields } = takeIn(db, order, callbacks.progress);
    const colleagues = [...new Set(fields.map(({ doctor }) => doctor))];
    const counts = await callbacks.beforeCommit(colleagues, result.filesToCopy);
    // With the rows: the way back, and later packages of the same colleague, go by it.
    logImport(db, order, { totals: result.totals, ...counts });
    db.script('COMMIT');
    return { result, fields };
  } finally {
    // Without the commit, this rolls everything back.
    db.close();
  }
}

function logImport(db: Database, { manifest, options, fileName, userId }: ImportOrder, counts: object): void {
  const { packageId, exportedAt, period, categories, doctor: source, machineHash } = manifest;
  writeExchangeLog(db, {
    ...{ direction: 'import', packageId, exportedAt, period, categories, fileName, userId },
    ...{ sourceDoctorCode: source.code, sourceMachineHash: machineHash },
    counts: { ...counts, neverOverwrite: options.neverOverwrite },
  });
}

/** Returns how many fields the colleague has changed meanwhile. They stay as they are. */
export function writeToColleague(file: string, fields: readonly ColleagueField[]): number {
  const db = openToWrite(file);
  try {
    return writeColleagueFixedData(db, fields);
  } finally {
    db.close();
  }
}

function openToWrite(file: string): Database {
  const db = new Database(file);
  registerFunctions(db);
  enlargeCache(db);
  db.script('PRAGMA synchronous = FULL');
  return db;
}

function takeIn(
  db: Database,
  { doctor, folder, manifest, entries, declared, colleagues, options }: ImportOrder,
  progress: (part: number) => unknown = () => {},
) {
  const opened = new Map<DoctorCode, Database>();
  const open = (colleague: DoctorCode) => {
    if (colleague === doctor) return db;
    const known = opened.get(colleague) ?? openToRead(join(getDbPath(colleague), 'db.db'));
    opened.set(colleague, known);
    return known;
  };
  const own = readExchangeDoctor(db) ?? refuse('no_doctor');
  const self = { doctor, name: own.name, isWritable: true };
  let fixedData: ColleagueFixedData;
  try {
    const result = importRecords(
      { db, doctor, folder, manifest, options, catalog: readCatalog(db, declared) },
      (run) => (fixedData = new ColleagueFixedData(run, [...colleagues, self], open)),
      {
        doctorId: own.id,
        providerCode: own.code,
        entrySizes: new Map(entries.map(({ name, size }) => [name, size])),
        hasFile: (file) => findStoredFile(doctor, file) !== null,
        progress(part) {
          reportAlive();
          progress(part);
        },
      },
    );
    return { result, fields: fixedData!.fields };
  } finally {
    for (const each of opened.values()) each.close();
  }
}
