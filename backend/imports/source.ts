import type { ImportedInvoice } from '../billing/billing.ts';
import type { Database } from '../core/database.ts';
import type { PatientCard } from '../patients/patients.ts';

/**
 * One program from which a practice moves in. It reads the program's export and says what it holds; who becomes whom,
 * what is written and how it is taken back belongs to the run, which is the same for all.
 */
export interface ImportSource {
  /** "medipro", "gecamed". */
  key: string;
  /** Returns null for a folder or file that isn't an export of this program. */
  recognise(path: string): Promise<FoundExport | null>;
  /** Every table as it is. They are read once, into the staging file. */
  tables(found: FoundExport): AsyncIterable<SourceTable>;
  /** The doctors whose records the export holds. */
  owners(staged: Staged): SourceOwner[];
  people(staged: Staged, choices: ImportChoices): Iterable<SourcePerson>;
  /** Everything of one person that isn't an invoice, in the order of its dates. */
  records(staged: Staged, person: SourcePerson, choices: ImportChoices): Iterable<ImportRecord>;
  invoices?(staged: Staged, person: SourcePerson, choices: ImportChoices): Iterable<ImportInvoice>;
}

export interface FoundExport {
  path: string;
  /** The form in which the program wrote it: "xlsx", "csv", "xml", "dump". */
  form: string;
  /** Tables and columns that the layout requires and the export lacks. With any, the import refuses to run. */
  missing: string[];
}

export interface SourceTable {
  name: string;
  columns: readonly string[];
  /** Texts as they stand in the export. NUL characters are taken out when they are staged. */
  rows: AsyncIterable<readonly (string | number | Uint8Array | null)[]>;
}

/**
 * The export as a temporary SQLite file: each table under its own name, with its columns and the row's number in
 * `row_number`. Joins and indexes are SQL.
 */
export interface Staged {
  db: Database;
  found: FoundExport;
}

export interface SourceOwner {
  /** The doctor's id in the export. */
  id: string;
  name: string;
  providerCode: string | null;
  people: number;
}

export interface ImportChoices {
  /** Whose records are taken. */
  ownerIds: readonly string[];
  /** Of records and invoices, as YYYY-MM-DD; null for all. */
  from: string | null;
  until: string | null;
  withInvoices: boolean;
  /** The folder with the scans, where it isn't the export's own. */
  documentsFolder: string | null;
  /** What only one source offers, by the names of its own choices. */
  own: Readonly<Record<string, boolean | string>>;
}

export interface SourcePerson {
  /** The person's id in the export. */
  reference: string;
  ownerId: string;
  card: PatientCard;
  counts: { records: number; documents: number; invoices: number };
  lastRecordAt: string | null;
}

interface Referenced {
  /** Names the record in its export, so that a repeated run adds only what is new. */
  reference: string;
  /** Local time, "YYYY-MM-DD HH:MM:SS". */
  at: string;
}

export type ImportRecord = Referenced &
  (
    | { kind: 'visit'; texts: readonly { type: string; text: string }[]; accident?: Accident }
    | { kind: 'text'; text: string; isLetter?: boolean; isAnalysis?: boolean; accident?: Accident }
    | { kind: 'medicines'; lines: readonly { name: string; instructions: string; quantity: number }[] }
    /** A list of chronic treatments with its former states, the oldest first. */
    | {
        kind: 'chronic-list';
        name: string | null;
        versions: readonly { date: string; texts: readonly string[] }[];
      }
    /** Merged with what the patient has: the stored text first. */
    | { kind: 'fixed-text'; type: string; text: string }
    | { kind: 'memo'; text: string }
    | { kind: 'file'; file: ImportFile; title: string | null; description?: string | null }
    | { kind: 'lab-result'; file: ImportFile | null; xml: string; title: string | null }
  );

export interface Accident {
  number: string | null;
  date: string | null;
}

/** A file within the export's folder, by its entry in the folder's index, or bytes that stood in a table. */
export type ImportFile = { name: string } & ({ path: string } | { bytes: Uint8Array });

export interface ImportInvoice extends Referenced {
  invoice: Omit<ImportedInvoice, 'patientId'>;
  /** The number under which it was printed. */
  number: string | null;
}
