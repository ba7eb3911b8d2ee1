import type { ImportedInvoice } from '../billing/billing.ts';
import type { Database, DoctorData } from '../core/database.ts';
import type { DoctorCard } from '../doctors/doctors.ts';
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
  /**
   * Runs once, in the worker, when all tables are in: adds indexes, and tables of its own whose names begin with "own_".
   * It yields after each step.
   */
  prepare?(staged: Staged): AsyncIterable<void>;
  /**
   * The tables' files often name a wrong code page. The user judges that by the accents in these columns of this table,
   * and can choose another.
   */
  names?: { table: string; columns: readonly string[] };
  /** What only this program's import offers: a switch with its default, or answers of which the first is the default. */
  ownChoices: Readonly<Record<string, boolean | readonly string[]>>;
  /** Tables of the layout, by the own choice that is only offered if one of them has rows. */
  choiceTables?: Readonly<Record<string, readonly string[]>>;
  /** The doctors whose records the export holds. */
  owners(staged: Staged): SourceOwner[];
  /**
   * The files that any record names, whosever it is and whether he is chosen or not. By them, each file goes to its own
   * patient.
   */
  namedFiles(staged: Staged): Iterable<NamedFile>;
  /** Runs once the documents are listed, for records that only a look into them gives to somebody. */
  readDocuments?(staged: Staged): Promise<void>;
  /** What the layout doesn't know, and records of nobody. The report lists them. */
  problems(staged: Staged): SourceProblem[];
  /** Each person of whom the chosen owners have something, once. */
  people(staged: Staged, choices: ImportChoices): Iterable<SourcePerson>;
  /** Everything of one person that isn't an invoice, in the order of its dates. */
  records(staged: Staged, person: SourcePerson, choices: ImportChoices): Iterable<ImportRecord | LeftOut>;
  invoices?(staged: Staged, person: SourcePerson, choices: ImportChoices): Iterable<ImportInvoice | LeftOut>;
  /**
   * Writes what belongs to the doctor and to no patient, such as his templates. It runs once for each doctor, in a
   * transaction of the run, and adds only what is missing.
   */
  ofDoctor?(staged: Staged, choices: ImportChoices, here: DoctorData): void;
}

export interface SourceProblem {
  /**
   * A missing table may have been forgotten when the export was copied. "missing-heading": one of the invoices' tables
   * doesn't name its columns, so that no invoice can be read.
   */
  kind:
    | 'unknown-table'
    | 'unknown-column'
    | 'missing-table'
    | 'missing-heading'
    | 'unreadable-file'
    | 'record-of-nobody'
    | 'stray-quote';
  table: string;
  column?: string;
  /** The first ones, as an editor counts them. */
  lines?: readonly number[];
  rows: number;
}

/** The files that a record of the export names. */
export interface NamedFile {
  /** Null if nothing says whose it is. */
  patient: string | null;
  /** As they are written, with the folders of the other program's computer. The name in its storage comes first. */
  names: readonly (string | null | undefined)[];
  /** It counts only where its path agrees better: who files a misfiled scan again deletes the first record. */
  isDeleted?: boolean;
  /** What the record calls the file, and its day: they tell a leaflet from scans that overwrote each other. */
  title?: string | null | undefined;
  day?: string | null | undefined;
  /** The name, without its ending, of a ZIP file that holds this patient's documents and nobody else's. */
  archive?: string;
}

/** A record that stays behind. The report names it with its person. */
export interface LeftOut {
  kind: 'left-out';
  because: LeftOutReason;
  /** What it is, as the export has it: "Certificat 12/03/2019", a file's name. */
  what: string;
}

export type LeftOutReason =
  | 'undated'
  /** A row without any text or file. */
  | 'empty'
  /** A deleted card of which nothing else is left. */
  | 'deleted-card'
  /** The other program lists the case to which it belongs as deleted. */
  | 'deleted-case'
  | 'unfilled-template'
  | 'implausible-measure'
  | 'file-missing'
  /** Several files of the folder have the name, with different contents. */
  | 'file-ambiguous'
  /** Records of several patients name it, and nothing tells whose it is. */
  | 'file-of-others'
  | 'unreadable'
  | 'other-person'
  | 'credit-note'
  | 'draft-invoice';

/** What comes, but not as it was in the other program. */
export type InvoiceNote = 'partly-paid' | 'payer-paid-partly' | 'written-off' | 'unknown-payment';

export interface FoundExport {
  path: string;
  /** What the user has chosen, if that is a ZIP file, from which it was unpacked, or a running database. */
  chosen?: string;
  /** The form in which the program wrote it: "xlsx", "csv", "xml", "dump". */
  form: string;
  /** Where the tables are, if the path is a folder around theirs. */
  tablesFolder?: string;
  /** Where the scanned documents are, if not below the path. */
  documentsFolder?: string;
  /** Documents lie there even if the user names another folder, which has only some of them. */
  hasDocuments?: boolean;
  /** Tables and columns that the layout requires and the export lacks. With any, the import refuses to run. */
  missing: string[];
  /** In which the tables' texts are decoded, where the user has chosen another than their files name. */
  codePage?: number;
}

export interface SourceTable {
  name: string;
  columns: readonly string[];
  /** Texts as they stand in the export. NUL characters are taken out when they are staged. */
  rows: AsyncIterable<readonly (string | number | Uint8Array | null)[]>;
  /** If it can't be read, the import goes on without it and lists it with the problems. */
  isOptional?: boolean;
  /** By column, how many cells name a content that the export doesn't have. Complete when all rows are read. */
  lostCells?: ReadonlyMap<string, number>;
  /** The lines in which a quotation mark lacks its counterpart. Complete when all rows are read. */
  strayQuotes?: readonly number[];
}

/**
 * The export as a temporary SQLite file: each table under its own name, with its columns and the row's number in
 * `row_number`. Joins and indexes are SQL.
 */
export interface Staged {
  db: Database;
  /** A running database has no path, so its documents are only found where the user says. */
  found: Omit<FoundExport, 'path'> & { path: string | null };
}

export interface SourceOwner {
  /** The doctor's id in the export. */
  id: string;
  name: string;
  providerCode: string | null;
  people: number;
  /** What he has written. */
  visits: number;
  documents: number;
  invoices: number;
  lastRecordAt: string | null;
  /** What the export knows of him, for a doctor whom the import creates. */
  card: DoctorCard;
}

export interface ImportChoices {
  /** Whose records are taken. Empty for everybody's. */
  ownerIds: readonly string[];
  /**
   * When a whole practice moves in: the owners' ids of each of its doctors, so that every record goes to one of them.
   * What belongs to none of them goes to the first. Else null.
   */
  practice: readonly (readonly string[])[] | null;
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
  ownerId: string | null;
  /**
   * False for another doctor's patient, of whom only the chosen owners' own records are taken: no fixed texts, memos or
   * chronic treatments.
   */
  isOwn: boolean;
  /** The program lists the card as deleted. Unless it joins a living one, it goes to the deleted patients. */
  isDeleted: boolean;
  card: PatientCard;
  /** As the export has it beside the number, which gives the card's. */
  writtenBirthDate: string | null;
  /** Fields of the card that the export doesn't say, and only a new card gets. */
  guessed?: readonly (keyof PatientCard)[];
  /** What stands in the place of his number and is none: the review offers to type the right one. */
  writtenNumber?: string;
  counts: { records: number; documents: number; invoices: number };
  lastRecordAt: string | null;
}

interface Referenced {
  /** Names the record in its export, so that a repeated run adds only what is new. */
  reference: string;
  /** Local time, "YYYY-MM-DD HH:MM:SS". */
  at: string;
  /** The export has no date for it: `at` is the day of the import. */
  isUndated?: boolean;
}

export type ImportRecord = Referenced &
  (
    | { kind: 'visit'; texts: readonly { type: VisitText; text: string }[]; accident?: Accident }
    | {
        kind: 'text';
        text: string;
        isLetter?: boolean;
        /** The heading under which it is counted, for what is more than a letter or a prescription. */
        countedAs?: 'certificates' | 'referrals' | 'scannedDocuments' | 'labResults';
        isAnalysis?: boolean;
        validUntil?: string | null;
        accident?: Accident;
      }
    | {
        kind: 'medicines';
        lines: readonly MedicineLine[];
        /** A text that belongs to the list, such as a remark. */
        attachedText?: string | null;
        validUntil?: string | null;
        accident?: Accident;
        /** The export has no date; `at` is a guess. */
        isDateUnknown?: boolean;
      }
    /** A list of chronic treatments with its former states, the oldest first. A state may be empty. */
    | {
        kind: 'chronic-list';
        name: string | null;
        versions: readonly { date: string; lines: readonly MedicineLine[] }[];
      }
    /** Merged with what the patient has: the stored text first. A number names a type of the doctor's own. */
    | { kind: 'fixed-text'; type: FixedText | number; text: string }
    | { kind: 'memo'; text: string }
    | {
        kind: 'file';
        file: ImportFile;
        title: string | null;
        description?: string | null;
        /** Written as a text if the file can't be read. */
        fallback?: string;
      }
    /** The laboratory's XML, as text or as the file that holds it, under the name by which it isn't stored twice. */
    | {
        kind: 'lab-result';
        name: string;
        xml: string | ImportFile;
        /** The report as it was printed. */
        pdf?: ImportFile;
        title: string | null;
        comments?: string;
      }
  );

/** "measures" is the JSON text of `Measurements`, "icd10" the codes with a blank between them. */
export type VisitText = 'reason' | 'examination' | 'diagnosis' | 'measures' | 'treatment' | 'icd10';
export type FixedText = 'problems' | 'allergies' | 'antecedents' | 'vaccinations';

export interface MedicineLine {
  name: string;
  instructions: string;
  quantity: number;
  /** The medicine's number at the CNS, where the export has it. */
  cnsId: string | null;
}

export interface Accident {
  number: string | null;
  date: string | null;
}

/**
 * A file that `indexDocuments` has found, alone or as an entry of a ZIP file, or bytes that stood in a table. Read it by
 * `readImportFile`.
 */
export type ImportFile = {
  name: string;
} /** `start` is where the document begins, if something else stands before it. */ & (
  | { path: string; entry?: string; size: number; start?: number }
  | { bytes: Uint8Array }
);

export interface ImportInvoice extends Referenced {
  kind: 'invoice';
  invoice: Omit<ImportedInvoice, 'patientId'>;
  /** The number under which it was printed. */
  number: string | null;
  /** Of the CNS's answers and its fee note. An invoice that is here with one of them isn't written again. */
  cnsIds?: readonly string[];
  /** Whoever pays instead of the patient, by the short name of the stored payer. */
  payer?: 'AAA' | 'Social' | 'R' | null;
  /** The doctor's account that it was paid to. */
  bankAccount?: { name: string; iban: string; bic: string } | null;
  /** What somebody should look at once it is here. */
  notes?: readonly { because: InvoiceNote; what: string }[];
}
