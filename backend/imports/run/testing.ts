/*
 * Stands in for a real export in tests of the import. A list of persons becomes a plan whose
 * source finds records and invoices in that same list by reference; staging happens in memory, and
 * the tools let a run go on without pause. Afterwards the tables can be dumped as sorted text and
 * compared.
 */
import { tmpdir } from 'node:os';
import { normalizeMatricule } from '#shared/patients/matricule.ts';
import type { DoctorCode } from '../../core/data/doctor-code.ts';
import { Database } from '../../core/database.ts';
import { databaseOf } from '../../db/doctor-databases.ts';
import { cardOfMatricule, type PatientCard } from '../../patients/patients.ts';
import { tablesOf } from '../journal/tables.ts';
import { type ImportPlan, type PlannedPerson, seenCard } from '../plan.ts';
import type { ImportInvoice, ImportRecord, ImportSource, LeftOut } from '../source.ts';
import { everything } from '../testing.ts';
import type { RunTools } from './run.ts';

/**
 * References must be unique within a list, because planOf takes the first person that matches.
 * Records and invoices that are left out count as none.
 */
export interface TestPerson {
  reference: string;
  card: PatientCard;
  records?: readonly (ImportRecord | LeftOut)[];
  invoices?: readonly ImportInvoice[];
  isDeleted?: boolean;
  /** By default he gets a new card, unless his number has one. */
  decision?: PlannedPerson['decision'];
}

/** A plan as the review makes it, for an export that consists of these persons. */
export function planOf(
  doctor: DoctorCode,
  people: readonly TestPerson[],
  options: Partial<ImportPlan> = {},
): ImportPlan {
  // A reference that is not in the list gives undefined in spite of the assertion, and reading its
  // records then throws.
  const find = (reference: string) => people.find((person) => person.reference === reference)!;
  const source: ImportSource = {
    key: 'test',
    ownChoices: {},
    recognise: async () => null,
    async *tables() {},
    owners: () => [],
    namedFiles: () => [],
    problems: () => [],
    people: () => [],
    records: (_, { reference }) => find(reference).records ?? [],
    invoices: (_, { reference }) => find(reference).invoices ?? [],
  };
  // The options are spread last and replace what stands here. Staged asks for them first, so that
  // no database is opened in vain when the caller brings one.
  return {
    id: 'plan',
    source,
    staged: options.staged ?? stagedIn(tmpdir()),
    mode: 'add',
    completesCards: false,
    doctors: [doctor],
    newDoctors: [],
    invoiceStartNumber: null,
    choices: () => everything,
    *people(of) {
      for (const { reference, card, isDeleted = false, invoices = [], ...person } of people) {
        // Looked up while somebody walks through the plan, not when the plan is made: a card that
        // was written in between is found.
        const known = cardOfMatricule(databaseOf(of), normalizeMatricule(card.matricule));
        // A decision of the test goes before this one. Without a known card there is nothing to
        // attach to, and the person becomes new.
        const attach = known && {
          kind: 'attach' as const,
          patientId: known.id,
          seen: seenCard(known),
          changes: {},
        };
        // Entries that were left out are counted too, as they stand in the same list.
        const counts = { records: person.records?.length ?? 0, documents: 0, invoices: invoices.length };
        yield {
          person: {
            ...{ reference, card, isDeleted, counts, ownerId: null, isOwn: true, lastRecordAt: null },
            writtenBirthDate: null,
          },
          decision: person.decision ?? attach ?? { kind: 'new', card },
        };
      }
    },
    ...options,
  };
}

export const stagedIn = (path: string): ImportPlan['staged'] => ({
  db: new Database(':memory:'),
  found: { path, form: 'test', missing: [] },
});

/**
 * The signal belongs to a controller that nobody keeps, so it is not aborted. A test that wants to
 * stop or delay a run passes its own tools, which replace these.
 */
export const testTools = (own: Partial<RunTools> = {}): RunTools => ({
  progress: () => {},
  signal: new AbortController().signal,
  mayWriteAt: () => true,
  ...own,
});

/** Every row that the journal answers for, by table. Lists that everybody shares keep what an import has added. */
export function contentOf(db: Database): Record<string, string[]> {
  // The table fixed_data itself is compared, only fixed_data_types is not. Below, quote() keeps
  // NULL apart from an empty text, and sorting makes the result independent of the order in which
  // rows were written.
  const shared = /^(medications|medication_instructions|fixed_data_types|same_person)/;
  return Object.fromEntries(
    tablesOf(db)
      .filter(({ name }) => !shared.test(name))
      .map(({ name, columns }) => [
        name,
        db.connection
          .prepare(
            `SELECT ${columns.map((column) => `quote("${column}")`).join("||','||")} AS row FROM "${name}"`,
          )
          .all()
          .map((row) => String((row as { row: string }).row))
          .sort(),
      ]),
  );
}
