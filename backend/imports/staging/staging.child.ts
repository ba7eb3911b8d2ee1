import { Database } from '../../core/database.ts';
import { reportAlive, serveProcess } from '../../core/processes/process.ts';
import { refuse } from '../../core/refusal.ts';
import { registerFunctions } from '../../db/database-file.ts';
import { indexDocuments } from '../documents.ts';
import { type PostgresServer, readDatabase } from '../gecamed/postgres.ts';
import { gecamed } from '../gecamed/source.ts';
import { type Survey, surveyExport } from '../review/survey.ts';
import type { FoundExport, ImportChoices, Staged } from '../source.ts';
import { importSources } from '../sources.ts';
import { writeStagedTables, writeStagingFile } from './staging-file.ts';
import { unpackExport } from './unpack.ts';

interface Callbacks {
  report(table: string, rows: number): void;
}

/** Returns null for a folder or file that no program's export looks like. */
async function recognise(path: string): Promise<{ source: string; found: FoundExport } | null> {
  for (const source of importSources) {
    const found = await source.recognise(path);
    if (found) return { source: source.key, found };
  }
  return null;
}

const reportTo =
  ({ report }: Callbacks) =>
  (table: string, rows: number) => {
    reportAlive();
    report(table, rows);
  };

async function stage(key: string, found: FoundExport, file: string, callbacks: Callbacks): Promise<void> {
  const source = importSources.find((each) => each.key === key) ?? refuse('import_not_recognised');
  await writeStagingFile(file, source, found, reportTo(callbacks));
}

/** Reads the running database of Gecamed as if it were a dump. */
const stageDatabase = (
  server: PostgresServer,
  found: Staged['found'],
  file: string,
  callbacks: Callbacks,
): Promise<void> => writeStagedTables(file, gecamed, found, readDatabase(server), reportTo(callbacks));

async function survey(
  file: string,
  doctors: readonly ImportChoices[],
  { report }: Callbacks,
): Promise<Survey> {
  const db = new Database(file);
  registerFunctions(db);
  // A lost survey is made again.
  db.script('PRAGMA synchronous = NORMAL');
  const staged = db.get<{ source: string; found: string }>`SELECT * FROM staged_export`!;
  const [key, found]: [string, Staged['found']] = [staged.source, JSON.parse(staged.found)];
  const source = importSources.find((each) => each.key === key) ?? refuse('import_not_recognised');
  const chosen = doctors[0]?.documentsFolder;
  const own = found.documentsFolder ?? found.path;
  await indexDocuments(
    db,
    ...(chosen ? [chosen] : []),
    ...(own && (!chosen || found.hasDocuments) ? [own] : []),
  );
  await source.readDocuments?.({ db, found });
  return surveyExport({ db, found }, source, doctors, (people) => {
    reportAlive();
    if (people % 100 === 0) report('', people);
  });
}

const unpack = (path: string, folder: string): Promise<void> => unpackExport(path, folder, reportAlive);

export const tasks = serveProcess({ recognise, stage, stageDatabase, survey, unpack });
