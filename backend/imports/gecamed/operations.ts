/*
 * Defines what can be called around a move from Gecamed: staging a running database, examining
 * folders of XML exports, taking over templates and trying a connection. Comparison and template
 * reading work on whatever is staged at that moment, so a dump or database has to be loaded before
 * them; loadedDump refuses otherwise. Folders are read in a child process through scanProcess, and
 * the long scans run inside work, which supplies their progress and signal.
 */
import { basename } from 'node:path';
import { buffer } from 'node:stream/consumers';
import { z } from 'zod';
import { gecamedDefaults } from '#shared/external-systems.ts';
import { personKinds } from '#shared/imports/collisions.ts';
import { decodeText } from '#shared/text.ts';
import { count, filled, oneOf, shortText } from '../../core/calls/fields.ts';
import { announce } from '../../core/events.ts';
import { operation } from '../../core/operation.ts';
import { askProcess } from '../../core/processes/process.ts';
import { work } from '../../core/processes/work.ts';
import { refuse } from '../../core/refusal.ts';
import { databaseOf } from '../../db/doctor-databases.ts';
import { addTextTemplates } from '../../prescriptions/prescriptions.ts';
import { requireImportRights, requireRightsSomewhere } from '../rights.ts';
import { requireNoRun } from '../run/report.ts';
import { stageDatabase, stagedExport, withExportAlone } from '../staging/staging.ts';
import { getExternalSystemSettings } from '../sync/external-system.ts';
import { queryPostgres } from './postgres.ts';
import type { scanTasks } from './scan.child.ts';
import { readGecamedTemplates, writeGecamedTemplates } from './templates.ts';

/**
 * Every operation below asks for this permission; several check import rights on top of it.
 */
const needs = 'settings.access';
const TEMPLATES_BYTES = 20 * 1024 ** 2;

/**
 * The task type is imported as a type only, so the child's code isn't loaded into this process.
 */
const scanProcess = (signal?: AbortSignal) =>
  askProcess<typeof scanTasks>('imports-scan', { silenceMs: 60_000, heapMb: 1024, signal });

/** The database that is loaded on the import page. */
function loadedDump() {
  // Both an export of another program and a Gecamed export in XML form are refused, since the
  // callers need the tables of a dump.
  const staged = stagedExport();
  return staged.source.key === 'gecamed' && staged.found.form !== 'xml'
    ? staged.db
    : refuse('no_gecamed_dump');
}

/** The name of a file in a chosen folder, never a path out of it. */
const fileName = filled.refine((name) => basename(name) === name && !name.includes('\\'));

/** The tools beside the import, for whoever moves in from Gecamed. */
export const gecamedOperations = {
  /** Loads the running database that the doctor's settings name, in place of an export. */
  'load-gecamed-database': operation('computer', {
    needs,
    // Rights come before the settings are read, so a caller without them is refused whether or not
    // a connection is set up.
    async run(_, call) {
      await requireImportRights(call, [call.doctor]);
      requireNoRun();
      const { host, port, database, user, password } = getExternalSystemSettings(
        databaseOf(call.doctor),
        'gecamed',
      );
      // Only these three are required; port and database name have defaults.
      if (!host || !user || !password) return refuse('sync_not_set_up');
      // An empty port gives 0 and "abc" gives NaN, so both fall back to the default, while "5433"
      // is used. The password isn't trimmed, as spaces may belong to it.
      const server = {
        host: host.trim(),
        port: Number(port) || Number(gecamedDefaults.port),
        database: database?.trim() || gecamedDefaults.database,
        user,
        password,
      };
      // The announcement waits for the whole load. If it fails, the error leaves here and nothing
      // is announced.
      await withExportAlone(() => work('import-load', null, (tools) => stageDatabase(server, tools)));
      announce('imports', null);
    },
  }),
  /** People who share a matricule in a folder of XML exports. */
  'scan-gecamed-collisions': operation('computer', {
    needs,
    input: { folder: filled },
    paths: [['folder']],
    async run({ folder }, call) {
      await requireRightsSomewhere(call);
      return work(
        'gecamed-collisions',
        null,
        ({ progress, signal }) => scanProcess(signal).collisions(folder, { report: progress }),
        folder,
      );
    },
  }),
  'get-gecamed-person-records': operation('computer', {
    needs,
    input: { folder: filled, files: z.array(fileName).max(100), kind: oneOf(...personKinds) },
    paths: [['folder']],
    // At most 100 files are asked for at once, and the call runs directly, without progress or a
    // signal.
    async run({ folder, files, kind }, call) {
      await requireRightsSomewhere(call);
      return scanProcess().records(folder, files, kind);
    },
  }),
  /** What the loaded dump has of each patient, and his XML file lacks. */
  'compare-gecamed-exports': operation('computer', {
    needs,
    input: { folder: filled, direction: oneOf('xml-to-db', 'db-to-xml') },
    paths: [['folder']],
    // The dump is looked up before the work begins, so its absence is refused at once. The child
    // gets the database's file, not the open connection.
    async run({ folder, direction }, call) {
      await requireRightsSomewhere(call);
      const { file } = loadedDump();
      return work(
        'gecamed-comparison',
        null,
        ({ progress, signal }) => scanProcess(signal).compare(file, folder, direction, { report: progress }),
        `${direction} ${folder}`,
      );
    },
  }),
  'get-gecamed-templates': operation('computer', {
    needs,
    reads: 'imports',
    run: () => readGecamedTemplates(loadedDump(), []),
  }),
  'add-gecamed-templates': operation('computer', {
    needs,
    run: (_, call) => writeGecamedTemplates(loadedDump(), [], call),
  }),
  'add-gecamed-templates-file': operation('POST files/gecamed/csv', {
    needs,
    upload: { maxBytes: TEMPLATES_BYTES },
    async run(_, call) {
      const { readTemplatesFile } = await import('./templates-file.ts');
      const templates = readTemplatesFile(decodeText(await buffer(call.upload)));
      // A file that can't be read as templates and one without rows end the same way.
      if (!templates?.length) refuse('No data found in CSV file');
      const texts = addTextTemplates(call, templates!);
      // With 12 templates in the file and 9 added, skipped is 3.
      return { texts, skipped: templates!.length - texts };
    },
  }),
  /** For support: whether this computer reaches a PostgreSQL server, and what it answers. */
  'test-postgres-connection': operation('computer', {
    needs,
    seconds: 60,
    input: {
      host: shortText,
      port: count(5432, 65_535),
      database: shortText,
      user: shortText,
      password: shortText,
      query: z.string(),
    },
    // An empty field comes back as an error value in the shape that queryPostgres uses, not as a
    // refusal.
    run: ({ query, ...server }) =>
      query.trim() && Object.values(server).every(Boolean)
        ? queryPostgres(server, query)
        : { error: 'Missing required fields' },
  }),
};

/**
 * Adds these codes to the shared interface for the type checker alone; nothing happens at run
 * time.
 */
declare module '../../core/refusal.ts' {
  interface Refusals {
    gecamed: 'No data found in CSV file' | 'no_gecamed_dump';
  }
}
