import { existsSync, mkdirSync, renameSync, rmSync } from 'node:fs';
import { join } from 'node:path';
import { userDataFile } from '../../core/data/installation.ts';
import { Database } from '../../core/database.ts';
import { askProcess } from '../../core/processes/process.ts';
import { refuse } from '../../core/refusal.ts';
import { registerFunctions } from '../../db/database-file.ts';
import type { PostgresServer } from '../gecamed/postgres.ts';
import { refuseUnreadable } from '../readers/unreadable.ts';
import type { Survey } from '../review/survey.ts';
import type { ImportChoices, ImportSource, SourceOwner, SourceProblem, Staged } from '../source.ts';
import { importSources } from '../sources.ts';
import type { tasks } from './staging.child.ts';
import { STAGED_FORMAT } from './staging-file.ts';

/** A drive that was pulled out, or a reader that got lost, says nothing any more. */
const SILENCE_MS = 5 * 60_000;
const HEAP_MB = 2048;

export interface StagedExport extends Staged {
  source: ImportSource;
  /** Worked out once, with the whole export in hand. */
  owners: SourceOwner[];
  problems: SourceProblem[];
}

const folder = () => userDataFile('imports');
const stagingFile = () => join(folder(), 'staged.db');
/** While an export is being read. */
const partFile = () => join(folder(), 'staged.part');
/** Where an export that came as one ZIP file is unpacked. Its documents are read from there during the run. */
const unpackedFolder = () => join(folder(), 'unpacked');
let open: StagedExport | null = null;

const readerProcess = (signal?: AbortSignal) =>
  askProcess<typeof tasks>('imports-staging', { silenceMs: SILENCE_MS, heapMb: HEAP_MB, signal });

/** Converts every record once, in a process of its own, to learn what would be written and what stays behind. */
export const surveyStagedExport = (
  doctors: readonly ImportChoices[],
  { signal, report }: { signal?: AbortSignal; report(people: number): void },
): Promise<Survey> =>
  readerProcess(signal)
    .survey(stagingFile(), doctors, { report: (_, people) => report(people) })
    .catch((error) =>
      refuseUnreadable(error, doctors[0]?.documentsFolder ?? stagedExport().found.path ?? ''),
    );

let isInUse = false;

/** Loading, reviewing and writing the export exclude each other, from whichever window they were begun. */
export async function withExportAlone<Result>(run: () => Promise<Result>): Promise<Result> {
  if (isInUse) refuse('import_running');
  isInUse = true;
  try {
    return await run();
  } finally {
    isInUse = false;
  }
}

interface Tools {
  progress?(part: null, step: string): void;
  signal?: AbortSignal;
}

/** Reads an export into the staging file, in place of the one before. That one stays if the new one can't be read. */
export async function stageExport(
  chosen: string,
  { progress, signal, codePage }: Tools & { codePage?: number } = {},
): Promise<StagedExport> {
  const reader = readerProcess(signal);
  const isZip = /\.zip$/i.test(chosen);
  const path = isZip ? unpackedFolder() : chosen;
  if (isZip) {
    discardStagedExport();
    await reader.unpack(chosen, path).catch((error) => refuseUnreadable(error, chosen));
  }
  const recognised = await reader.recognise(path).catch((error) => refuseUnreadable(error, path));
  if (!recognised) return refuse('import_not_recognised');
  const { source } = recognised;
  const found = {
    ...recognised.found,
    ...(isZip && { chosen }),
    ...(codePage && { codePage }),
  };
  if (found.missing.length) refuse('import_incomplete', { missing: found.missing.join(', ') });
  await replaceStaged(
    (part) =>
      reader.stage(source, found, part, reportTo(progress)).catch((error) => refuseUnreadable(error, path)),
    isZip,
  );
  return stagedExport();
}

/** Reads the running database of Gecamed in place of the export before. */
export function stageDatabase(server: PostgresServer, { progress, signal }: Tools): Promise<void> {
  const found = {
    path: null,
    form: 'database',
    missing: [],
    chosen: `${server.host}:${server.port}/${server.database}`,
  };
  return replaceStaged((part) =>
    readerProcess(signal)
      .stageDatabase(server, found, part, reportTo(progress))
      .catch((error) => refuseUnreadable(error, part)),
  );
}

const reportTo = (progress: Tools['progress']) => ({
  report: (table: string, rows: number) => progress?.(null, `${table} ${rows}`.trim()),
});

async function replaceStaged(write: (part: string) => Promise<void>, isUnpacked = false): Promise<void> {
  mkdirSync(folder(), { recursive: true });
  const part = partFile();
  removeDatabase(part);
  try {
    await write(part);
    closeStagedExport();
    removeDatabase(stagingFile());
    if (!isUnpacked) removeUnpacked();
    renameSync(part, stagingFile());
  } finally {
    removeDatabase(part);
  }
}

/** The export that is loaded, with the review's plan beside its tables. */
export function stagedExport(): StagedExport {
  if (open) return open;
  if (!existsSync(stagingFile())) refuse('import_not_loaded');
  const db = new Database(stagingFile());
  db.script('PRAGMA journal_mode = WAL; PRAGMA synchronous = NORMAL; PRAGMA cache_size = -32000');
  registerFunctions(db);
  const row = db.get<
    Record<'source' | 'found' | 'owners' | 'problems', string> & { format?: number }
  >`SELECT * FROM staged_export`;
  const source = importSources.find(({ key }) => key === row?.source);
  // After an update, a run that was cut off may find the file of the earlier version. It can still be undone.
  if (!row || !source || row.format !== STAGED_FORMAT) {
    db.close();
    removeDatabase(stagingFile());
    return refuse('import_not_loaded');
  }
  const [found, owners, problems] = [row.found, row.owners, row.problems].map((json) => JSON.parse(json));
  open = { db, source, found, owners, problems };
  return open;
}

export const hasStagedExport = (): boolean => existsSync(stagingFile());

export function discardStagedExport(): void {
  closeStagedExport();
  removeDatabase(stagingFile());
  // The application may have been killed while it read one.
  removeDatabase(partFile());
  removeUnpacked();
}

const removeUnpacked = () => rmSync(unpackedFolder(), { recursive: true, force: true });

export function closeStagedExport(): void {
  open?.db.close();
  open = null;
}

function removeDatabase(file: string): void {
  for (const end of ['', '-wal', '-shm', '-journal']) rmSync(file + end, { force: true });
}
