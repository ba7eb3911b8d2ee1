import { extensionPoint } from '#shared/extension-point.ts';

/**
 * Every table of a doctor's database, as its owner declares it for the file that a colleague gets: what it belongs to,
 * or why it stays here.
 */
export const exchangeTables = extensionPoint<ExchangeTable>();

export type ExchangeTable = ExchangedTable | { table: string; leftOut: LeftOut };

/** "secrets" and "devices" belong to this practice alone; "copies" are made again from other rows; "traffic" was sent or waits to be. */
type LeftOut = 'secrets' | 'devices' | 'copies' | 'traffic' | 'practice' | 'unused';

export const exchangeCategories = [
  'patients',
  'invoices',
  'prescriptions',
  'consultations',
  'files',
  'fixedData',
  'chronicTreatmentLists',
  'documents',
  'memos',
  'other',
  'settings',
] as const;

export interface ExchangedTable {
  table: string;
  category: (typeof exchangeCategories)[number];
  /** Column to the table whose row it names. Foreign keys of the schema needn't be repeated. */
  refs?: Readonly<Record<string, string>>;
  /** The columns that say when a row last changed, and whether they hold local time instead of UTC. */
  stamps?: readonly { column: string; isLocal?: true }[];
  /** A row is the same as one with equal values here, where no identity is known. */
  naturalKey?: readonly string[];
}
