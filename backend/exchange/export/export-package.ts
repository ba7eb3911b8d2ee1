/*
 * Selects a doctor's rows and documents and writes them as a package. All database reading happens
 * in one synchronous pass, which leaves the tables compressed in memory and closes its
 * connections. Missing documents are then fetched if a restore is running, and the entries are
 * streamed into the file. Last, a new connection logs the export and stores the notes on the rows
 * sent, which were collected during reading. A preview makes the same selection and stops there.
 */
import { randomUUID } from 'node:crypto';
import { existsSync, statSync } from 'node:fs';
import { basename, join } from 'node:path';
import { deflateRawSync, inflateRawSync } from 'node:zlib';
import { utcMoment } from '#shared/dates.ts';
import type { ExchangeOptions, ExchangePeriod, ExportSummary } from '#shared/exchange.ts';
import type { DoctorCode } from '../../core/data/doctor-code.ts';
import { getDbPath } from '../../core/data/installation.ts';
import { Database, type DoctorData } from '../../core/database.ts';
import { reportAlive } from '../../core/processes/process.ts';
import { version } from '../../core/processes/version.ts';
import { enlargeCache, openToRead, registerFunctions } from '../../db/database-file.ts';
import type { ExchangeTable } from '../../db/exchange-tables.ts';
import { recordedStep } from '../../db/migrations.ts';
import { type ExchangeCatalog, readCatalog } from '../catalogue.ts';
import { readInstallId } from '../identities.ts';
import { listReceivedPackages, readExchangeDoctor, writeExchangeLog } from '../log.ts';
import {
  type ExchangeManifest,
  FORMAT_VERSION,
  fileEntry,
  MANIFEST,
  SETTINGS,
  TEMPLATES,
  tableEntry,
} from '../manifest.ts';
import { readNumbering } from '../numbering.ts';
import { type ExchangeEntry, writeExchangePackage } from '../package.ts';
import { serializeExchangeTable } from '../records.ts';
import { SentNotes } from '../sent-rows.ts';
import { listSettings } from '../settings.ts';
import { copyColleagueFixedData } from './colleague-view.ts';
import { type ExchangeSelection, type StoredFile, selectExportRows, sizesOf } from './selection.ts';

export interface ExportOrder {
  doctor: DoctorCode;
  /** The doctor's database. */
  file: string;
  declared: readonly ExchangeTable[];
  options: ExchangeOptions;
  period: ExchangePeriod;
  /** A restore is bringing back documents, which can be had before their turn. */
  isRestoring: boolean;
}

export interface PackageOrder extends ExportOrder {
  path: string;
  password: string;
  machineHash: string;
  userId: number | null;
}

/**
 * A part runs from 0 to 1, and null means that it isn't known. fetchFile has to give the
 * document's path: anything but a string counts as not found.
 */
export interface ExportProgress {
  progress(part: number | null, step: 'rows' | 'restore' | 'files'): unknown;
  /** Brings a missing document back. Returns whether it could. */
  fetchFile(file: { uuid: string; type: string }): unknown;
}

/**
 * The preview is made after missing documents were fetched, so it describes what was written
 * rather than what was first selected.
 */
export interface ExportResult {
  fileBytes: number;
  exportedAt: string;
  preview: ExportSummary;
}

/** What an export would take along. */
export const previewExport = (order: ExportOrder): ExportSummary =>
  readAtOneMoment(order, (own, catalog) => summaryOf(select(own, catalog, order)));

/** Writes the package, then notes what it took along. */
export async function exportPackage(
  order: PackageOrder,
  { progress, fetchFile }: ExportProgress,
): Promise<ExportResult> {
  // Taken before reading begins: a change that comes too late for this package can't have an
  // earlier time.
  const exportedAt = utcMoment();
  const notes = new SentNotes();
  // Whatever the callback returns besides selection, tables and settings ends up in the manifest
  // by way of "source". A field added there is therefore written into the package.
  const { selection, tables, settings, ...source } = readAtOneMoment(order, (own, catalog) => {
    const selected = select(own, catalog, order);
    return {
      selection: selected,
      tables: writeTables(own.db, catalog, selected, notes, (part) => progress(part, 'rows')),
      settings: order.options.categories.includes('settings') ? listSettings(own.db) : [],
      numbering: order.options.categories.includes('invoices') ? readNumbering(own.db) : undefined,
      doctor: readExchangeDoctor(own.db),
      installId: readInstallId(own.db),
      migrationId: recordedStep(own.db),
      received: listReceivedPackages(own.db),
    };
  });
  // Waits until the transaction is over, as fetching may take long. It changes the selection in
  // place, so it has to come before the counts are copied out of it below.
  if (selection.filesRestoring) await restoreMissingExportFiles(selection, { progress, fetchFile });
  // Takes out what mustn't be in the manifest. All else in the selection, completeChildSets
  // included, goes into it with the summary.
  const { tableIds, identity, files, templates, ...summary } = selection;
  // The later fields win over the spread ones: "doctor" replaces the value in "source" and falls
  // back on the code in the order.
  const manifest: ExchangeManifest = {
    ...summary,
    ...source,
    formatVersion: FORMAT_VERSION,
    packageId: randomUUID(),
    appVersion: version,
    exportedAt,
    doctor: { code: source.doctor?.code ?? order.doctor, name: source.doctor?.name ?? null },
    machineHash: order.machineHash,
    categories: [...order.options.categories],
    includeFiles: order.options.includeFiles,
    tables: tables.map(({ name }) => name),
  };
  // The manifest comes first. Tables give their uncompressed size, which has to match what
  // unpacked() yields. Settings and templates get an entry only if they have lines.
  const entries: ExchangeEntry[] = [
    { name: MANIFEST, buffer: Buffer.from(JSON.stringify(manifest, null, 2)) },
    ...tables.map(({ name, size, pieces }) => ({ name: tableEntry(name), size, chunks: unpacked(pieces) })),
    ...[
      { name: SETTINGS, lines: settings },
      { name: TEMPLATES, lines: templates },
    ].flatMap(({ name, lines }) => (lines.length ? { name, buffer: Buffer.from(linesOf(lines)) } : [])),
  ];
  // Counts tables and documents before compression: with 2 MB of tables and 6 MB of documents, 4
  // MB written is 0.5. The 1 avoids dividing by zero when both are empty, and the minimum below is
  // needed because manifest, settings and templates aren't in the total.
  const total = tables.reduce((sum, { size }) => sum + size, summary.filesBytes) || 1;
  const { bytes } = await writeExchangePackage(
    order.path,
    order.password,
    withFiles(entries, files),
    (written) => progress(Math.min(written / total, 1), 'files'),
  );
  // Only once the package is written: if writing fails, nothing is noted as sent.
  await noteExport(order, manifest, notes, files);
  return { fileBytes: bytes, exportedAt, preview: summaryOf(selection) };
}

/** Reads in one transaction, so that everything is as it was at one moment. */
function readAtOneMoment<Result>(
  { doctor, file, declared }: ExportOrder,
  read: (own: DoctorData, catalog: ExchangeCatalog) => Result,
): Result {
  // One connection for each path, since the search for shared fixed data asks for the same
  // colleague's database repeatedly.
  const opened = new Map<string, Database>();
  const open = (path: string) => {
    const known = opened.get(path);
    if (known) return known;
    const db = openToRead(path);
    opened.set(path, db);
    registerFunctions(db);
    enlargeCache(db);
    // What is chosen must not lie readable in a temporary file.
    db.script('PRAGMA temp_store = MEMORY');
    return db;
  };
  try {
    const db = open(file);
    // The callback has to be synchronous and return finished data. The connections are closed
    // right after it, so a generator that still reads would fail.
    return db.transaction(() => {
      const catalog = readCatalog(db, declared);
      // Has to come before read(): its temporary views take the place of the fixed data tables,
      // and both selecting and writing rows must see them.
      copyColleagueFixedData({ doctor, db }, catalog, (colleague) =>
        open(join(getDbPath(colleague), 'db.db')),
      );
      return read({ doctor, db }, catalog);
    });
  } finally {
    for (const db of opened.values()) db.close();
  }
}

function select(own: DoctorData, catalog: ExchangeCatalog, { options, period, isRestoring }: ExportOrder) {
  const selection = selectExportRows(own, catalog, options, period);
  // Twelve missing documents count as 12 to restore while a restore runs, and otherwise as 0,
  // which makes exportPackage skip the fetching.
  return { ...selection, filesRestoring: isRestoring ? selection.filesMissing : 0 };
}

/** Without the rows and files themselves, which the user doesn't need to see. */
function summaryOf({
  tableIds,
  identity,
  completeChildSets,
  files,
  templates,
  ...summary
}: ExchangeSelection): ExportSummary {
  return { ...summary, ...sizesOf(files) };
}

interface TableEntry {
  name: string;
  /**
   * In bytes, before compression.
   */
  size: number;
  /** Compressed, since they wait in memory until all tables are read. */
  pieces: Buffer[];
}

const linesOf = (rows: readonly unknown[]): string => rows.map((row) => `${JSON.stringify(row)}\n`).join('');

function writeTables(
  db: Database,
  catalog: ExchangeCatalog,
  { tableIds, identity }: ExchangeSelection,
  notes: SentNotes,
  progress: (part: number) => void,
): TableEntry[] {
  return [...tableIds].map(([spec, ids], index) => {
    progress(index / tableIds.size);
    // Each batch of rows becomes a deflate stream of its own, so that unpacked() can inflate one
    // piece at a time. Level 1 favours speed.
    const entry: TableEntry = { name: spec.name, size: 0, pieces: [] };
    for (const rows of serializeExchangeTable(db, catalog, spec, ids, identity)) {
      const text = Buffer.from(rows.map(({ line }) => `${line}\n`).join(''));
      entry.size += text.length;
      entry.pieces.push(deflateRawSync(text, { level: 1 }));
      notes.add(spec.name, rows);
      // This loop never yields to the event loop, and the parent process allows only a limited
      // silence.
      reportAlive();
    }
    return entry;
  });
}

function* unpacked(pieces: readonly Buffer[]): Generator<Uint8Array> {
  for (const piece of pieces) yield inflateRawSync(piece);
}

/** A document that was deleted since is left out, as if it were missing. */
function* withFiles(
  entries: readonly ExchangeEntry[],
  files: readonly StoredFile[],
): Generator<ExchangeEntry> {
  yield* entries;
  for (const { uuidHex, extension, path, size } of files) {
    reportAlive();
    // Looked up only when the document's turn comes, which may be long after the selection.
    if (path && existsSync(path)) yield { name: fileEntry(uuidHex, extension), filePath: path, size };
  }
}

const FETCHED_AT_ONCE = 4;

/** A document that can't be fetched stays missing. */
async function restoreMissingExportFiles(
  selection: ExchangeSelection,
  { progress, fetchFile }: ExportProgress,
): Promise<void> {
  // Holds the same objects as selection.files, so a path assigned to one of them below also
  // reaches the selection.
  const missing = selection.files.filter(({ path }) => !path);
  // One iterator for all workers: each takes the next document from it, so none is fetched twice,
  // and a slow one holds up only its own worker.
  const queue = missing.values();
  let done = 0;
  const fetchEach = async () => {
    for (const file of queue) {
      const path = await Promise.resolve(fetchFile({ uuid: file.uuidHex, type: file.extension })).catch(
        (error) => {
          console.warn('data-exchange: on-demand restore failed', error);
        },
      );
      // After a failure the path is undefined and the document is left as it was. It still counts
      // as done, so the progress reaches 1.
      if (typeof path === 'string') Object.assign(file, { path, size: statSync(path).size });
      await progress(++done / missing.length, 'restore');
    }
  };
  await Promise.all(Array.from({ length: FETCHED_AT_ONCE }, fetchEach));
  Object.assign(selection, sizesOf(selection.files), { filesRestoring: 0 });
}

/** The package is complete by now. Without its notes, the next one only takes more along. */
async function noteExport(
  { file, path, userId, machineHash }: PackageOrder,
  manifest: ExchangeManifest,
  notes: SentNotes,
  files: readonly StoredFile[],
): Promise<void> {
  // The connections used for selecting only read and are closed by now, so noting needs one that
  // can write.
  const db = new Database(file);
  try {
    db.script('PRAGMA synchronous = NORMAL');
    const logId = writeExchangeLog(db, {
      direction: 'export',
      packageId: manifest.packageId,
      exportedAt: manifest.exportedAt,
      period: manifest.period,
      categories: manifest.categories,
      counts: { ...manifest.counts, advancesIncrementalBaseline: true },
      fileName: basename(path),
      sourceDoctorCode: manifest.doctor.code,
      sourceMachineHash: machineHash,
      userId,
    });
    // Documents that stayed missing have no path and aren't noted as sent.
    const sentFiles = files.flatMap(({ uuidHex, path: stored }) => (stored ? uuidHex : []));
    // The notes belong to an entry of the log. Without its id there is nothing to attach them to.
    if (logId !== null) await notes.store(db, logId, sentFiles);
  } catch (error) {
    console.error('data-exchange: the export was not noted', error);
  } finally {
    db.close();
  }
}
