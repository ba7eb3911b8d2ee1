import { parseJson } from '#shared/json.ts';
import type { DoctorCode } from '../../core/data/doctor-code.ts';
import { type Database, insert, sql } from '../../core/database.ts';
import type { ImportCategory } from '../categories.ts';
import type { ImportPlan } from '../plan.ts';

/** A run as one doctor's database has it. The key is the same in all of them. */
export interface Run {
  id: number;
  key: string;
  source: string;
  mode: ImportPlan['mode'];
  state: 'running' | 'done' | 'undoing' | 'undone';
  hasJournal: 0 | 1;
  startedAt: string;
  details: RunDetails;
}

export interface RunDetails {
  /** By which plan it goes on after a crash. */
  plan?: string;
  /** The run has created this doctor. */
  isNewDoctor?: boolean;
  /** The checked copy from before "replace everything". */
  copy?: string;
  /** How many persons the plan has for this doctor. */
  people?: number;
  /** The ids of the export's invoices, which lie apart from those of the practice. */
  invoiceIds?: [first: number, last: number];
  /** A synchronisation with another program, which an undo switches off. */
  isSync?: true;
  /** What concerns nobody in particular. */
  notes?: RunNote[];
}

/** Something that the report names: as the export has it, or by its kind and day. */
export interface RunNote {
  because: string;
  what?: string;
  category?: ImportCategory;
  day?: string;
}

export function openRun(
  db: Database,
  { key, source, mode }: Pick<Run, 'key' | 'source' | 'mode'>,
  details: RunDetails,
): Run {
  const known = findRun(db, key);
  if (known) return known;
  insert(db, 'import_runs', { key, source, mode, state: 'running', details: JSON.stringify(details) });
  return findRun(db, key)!;
}

const columns = sql`id, key, source, mode, state, has_journal AS hasJournal, started_at AS startedAt, details`;

const parsed = (row: Omit<Run, 'details'> & { details: string }): Run => ({
  ...row,
  details: JSON.parse(row.details),
});

export function findRun(db: Database, key: string): Run | undefined {
  const row = db.get<Run & { details: string }>`SELECT ${columns} FROM import_runs WHERE key = ${key}`;
  return row && parsed(row);
}

export const listRuns = (db: Database): Run[] =>
  db.all<Run & { details: string }>`SELECT ${columns} FROM import_runs ORDER BY id DESC`.map(parsed);

export function saveRun(db: Database, { id, state, hasJournal, details }: Run): void {
  db.run`UPDATE import_runs SET state = ${state}, has_journal = ${hasJournal}, details = ${JSON.stringify(details)}
    WHERE id = ${id}`;
}

/** What has become of a person of the export. */
export interface RunPerson {
  id: number;
  reference: string;
  name: string;
  patientId: number | null;
  /**
   * "partial" until all his records are in: such a person is taken back and written again. "elsewhere" for the fixed texts
   * of a colleague's patient, whose home is here. After an undo, "kept" says that something of his had to stay.
   */
  outcome: 'partial' | 'new' | 'added' | 'left' | 'failed' | 'elsewhere' | 'undone' | 'kept';
  details: PersonDetails;
}

export interface PersonDetails {
  /** His card was here and has changed. */
  isCardChanged?: boolean;
  /** Why he was left out, or has failed. */
  because?: string;
  counts: Partial<Record<ImportCategory, number>>;
  /** To which his invoices were paid. */
  bankAccounts?: string[];
  /** Records that were here already. */
  known: number;
  notes: RunNote[];
  /** The number that he has here, if the export's was another one. */
  renumbered?: { from: string; to: string };
  /** While an undo goes on: the fixed texts that a colleague reads here, and gets with the patient's last card. */
  keptTexts?: { reader: DoctorCode; texts: { type: number; text: string }[] };
}

export function findPerson(db: Database, run: Run, reference: string): RunPerson | undefined {
  const row = db.get<Omit<RunPerson, 'details'> & { details: string }>`
    SELECT ${personColumns} FROM import_people WHERE run_id = ${run.id} AND reference = ${reference}`;
  return row && { ...row, details: parseJson(row.details) as PersonDetails };
}

/** In the order in which they were written, or the last one first. */
export const listPeople = (db: Database, run: Run, order: 'ASC' | 'DESC' = 'ASC'): RunPerson[] =>
  db.all<Omit<RunPerson, 'details'> & { details: string }>`
    SELECT ${personColumns} FROM import_people WHERE run_id = ${run.id}
    ORDER BY ${order === 'ASC' ? sql`id` : sql`id DESC`}`.map((row) => ({
    ...row,
    details: parseJson(row.details) as PersonDetails,
  }));

const personColumns = sql`id, reference, name, patient_id AS patientId, outcome, details`;

export const addPerson = (
  db: Database,
  run: Run,
  { reference, name, patientId, outcome, details }: Omit<RunPerson, 'id'>,
): number =>
  insert(db, 'import_people', {
    run_id: run.id,
    reference,
    name,
    patient_id: patientId,
    outcome,
    details: JSON.stringify(details),
  });

export function savePerson(
  db: Database,
  { id, patientId, outcome, details }: Omit<RunPerson, 'name' | 'reference'>,
): void {
  db.run`UPDATE import_people SET patient_id = ${patientId}, outcome = ${outcome}, details = ${JSON.stringify(details)}
    WHERE id = ${id}`;
}
