import { groupBy } from '#shared/group-by.ts';
import type { DoctorCode } from '../../core/data/doctor-code.ts';
import { heldDoctors, isDoctorArchived } from '../../core/data/installation.ts';
import { sql } from '../../core/database.ts';
import { refuse } from '../../core/refusal.ts';
import { databaseOf } from '../../db/doctor-databases.ts';
import { type ImportCategory, importCategories } from '../categories.ts';
import type { ImportRun } from '../plan.ts';
import { listPeople, listRuns, type Run, type RunNote } from './books.ts';
import { runningImport, runsOf } from './run.ts';

/** All runs of this computer, the newest first. */
export function listImportRuns(): ImportRun[] {
  const runs = heldDoctors().flatMap((doctor) =>
    listRuns(databaseOf(doctor)).map((run) => ({ doctor, run })),
  );
  return [...groupBy(runs, ({ run }) => run.key).values()]
    .map(asImportRun)
    .sort((one, other) => other.startedAt.localeCompare(one.startedAt));
}

/** While a run goes on or waits to be continued, the export and its plan stay as they are. */
export function requireNoRun(): void {
  if (listImportRuns().some(({ state }) => state === 'running' || state === 'interrupted'))
    refuse('import_running');
}

function asImportRun(parts: readonly { doctor: DoctorCode; run: Run }[]): ImportRun {
  const { run } = parts[0]!;
  const states = parts.map((part) => part.run.state);
  const isWhole = states.every((state) => state === 'done' || state === 'undone');
  return {
    id: run.key,
    source: run.source,
    mode: run.mode,
    doctors: parts.map(({ doctor }) => doctor),
    startedAt: run.startedAt,
    state:
      run.key === runningImport()
        ? 'running'
        : !isWhole
          ? 'interrupted'
          : states.includes('done')
            ? 'done'
            : 'undone',
    canContinue: !isWhole && !states.includes('undoing') && !states.includes('undone'),
    canUndo:
      states.some((state) => state !== 'undone') &&
      parts.every((part) => part.run.state === 'undone' || part.run.hasJournal === 1),
  };
}

export interface ImportReport {
  run: ImportRun;
  doctors: {
    doctor: DoctorCode;
    isArchived: boolean;
    counts: Partial<Record<ImportCategory, number>>;
    /** Records that were here already. */
    known: number;
    people: { new: number; added: number };
    /** Who is not here, and why: "failed" with its message, or the reason why he was left out. */
    missing: { name: string; hasFailed: boolean; because: string }[];
    renumbered: { name: string; from: string; to: string }[];
    /** What has not come, or after an undo what has stayed. Notes without a name concern the doctor. */
    notes: (RunNote & { name: string })[];
    /** After "replace everything": what people have written since, and an undo would lose. */
    writtenSince: Partial<Record<(typeof contentTables)[number], number>> | null;
  }[];
}

export function readImportReport(id: string): ImportReport {
  const runs = runsOf(id);
  if (!runs.length) refuse('not_found');
  return {
    run: asImportRun(runs),
    doctors: runs.map(({ doctor, db, run }) => {
      const people = listPeople(db, run);
      const created = people.filter(({ outcome }) => outcome === 'new');
      // A new patient may have several cards in the export.
      const isCreated = new Set(created.map(({ patientId }) => patientId));
      const accounts = new Set(people.flatMap(({ details }) => details.bankAccounts ?? []));
      const sum = (category: ImportCategory) =>
        category === 'bankAccounts'
          ? accounts.size
          : people.reduce((total, { details }) => total + (details.counts[category] ?? 0), 0);
      return {
        doctor,
        isArchived: isDoctorArchived(doctor),
        counts: Object.fromEntries(
          importCategories.flatMap((category) => (sum(category) ? [[category, sum(category)]] : [])),
        ),
        known: people.reduce((total, { details }) => total + details.known, 0),
        people: {
          new: created.length,
          added: people.filter(
            ({ outcome, reference, patientId, details }) =>
              outcome === 'added' &&
              reference &&
              !isCreated.has(patientId) &&
              (details.isCardChanged || Object.keys(details.counts).length > 0),
          ).length,
        },
        missing: people
          .filter(({ outcome }) => outcome === 'left' || outcome === 'failed')
          .map(({ name, outcome, details }) => ({
            name,
            hasFailed: outcome === 'failed',
            because: details.because ?? '',
          })),
        renumbered: people.flatMap(({ name, details }) =>
          details.renumbered ? [{ name, ...details.renumbered }] : [],
        ),
        notes: [
          ...(run.details.notes ?? []).map((note) => ({ ...note, name: '' })),
          ...people.flatMap(({ name, details }) => details.notes.map((note) => ({ ...note, name }))),
        ],
        writtenSince: run.details.copy && run.hasJournal ? writtenSince(db) : null,
      };
    }),
  };
}

const contentTables = ['consultation_data', 'texts', 'medications_list', 'files', 'invoices'] as const;

/** The database was emptied before the run: whatever the journal doesn't know is newer. */
const writtenSince = (db: ReturnType<typeof databaseOf>) =>
  Object.fromEntries(
    contentTables.map((table) => [
      table,
      db.value<number>`SELECT count(*) FROM ${sql.named(table)} WHERE id NOT IN (
        SELECT row_key FROM import_journal JOIN import_journal_tables AS tables ON tables.id = table_id
        WHERE name = ${table})`!,
    ]),
  );
