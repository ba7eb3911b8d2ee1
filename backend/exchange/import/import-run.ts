import type { DoctorCode } from '../../core/data/doctor-code.ts';
import type { Database } from '../../core/database.ts';
import type { ExchangeCatalog } from '../catalogue.ts';
import type { ExchangeManifest } from '../manifest.ts';
import type { LocalRows } from './local-rows.ts';
import type { RowVersions } from './row-versions.ts';

/** What the user decides before a package is taken in. */
export interface ImportOptions {
  /** Rows that are here stay as they are. */
  neverOverwrite: boolean;
  /** By the identity of a text: which one stays, and the colleague's text on which that was decided. */
  fixedDataChoices: Record<string, { choice: FixedDataChoice; colleagueText: string | null }>;
  /** By the identity of a card: the uuid of the same person's card here, or null if he has none. */
  people: Record<string, { card: string | null; seen: string }>;
}
export type FixedDataChoice = 'colleague' | 'package' | 'both';

export type WarningCode =
  | 'samePackageInstall'
  | 'unknownTable'
  | 'badRecord'
  | 'unresolvedParent'
  | 'unresolvedMetadataRef'
  | 'unresolvedJsonKey'
  | 'localConflict'
  | 'customInvoiceNumberConflict'
  | 'invoiceNumberDuplicate'
  | 'invoicesLeftOut'
  | 'matriculeConflict'
  | 'colleagueFixedDataChanged'
  | 'colleagueFixedDataUndecided'
  | 'colleagueNotWritable'
  | 'unknownTemplate';

export interface Warning {
  code: WarningCode;
  /** A table, a template or a name. */
  detail: string | null;
}

export type Outcome = 'inserted' | 'updated' | 'unchanged' | 'skipped';
export type Counts = Record<Outcome, number>;

/** What the parts of an import share. */
export interface ImportRun {
  db: Database;
  doctor: DoctorCode;
  folder: string;
  manifest: ExchangeManifest;
  options: ImportOptions;
  catalog: ExchangeCatalog;
  rows: LocalRows;
  versions: RowVersions;
  warn(code: WarningCode, detail?: string | null): void;
  count(table: string, outcome: Outcome): void;
}
