import type { ExchangeCategory } from '#shared/exchange.ts';
import { type Extension, extensionPoint } from '#shared/extension-point.ts';
import type { Sql } from '../core/database.ts';

/**
 * Every table of a doctor's database, as its owner declares it for the file that a colleague gets: what it belongs to,
 * or why it stays here. The columns, the foreign keys and whose patient a row is about come from the schema.
 */
export const exchangeTables = extensionPoint<ExchangeTable>();

export type ExchangeTable = ExchangedTable | { table: string; leftOut: LeftOut };

/**
 * "secrets" and "practice" belong to this practice alone; "copies" are made again from other rows or lists; "traffic"
 * was sent or waits to be. "apart" travels in another form than its rows.
 */
type LeftOut = 'secrets' | 'practice' | 'copies' | 'traffic' | 'apart' | 'unused';

/** For the `extensions` of a manifest. */
export const leaveOut = (leftOut: LeftOut, ...tables: string[]): Extension[] =>
  tables.map((table) => exchangeTables.add({ table, leftOut }));

export interface ExchangedTable {
  table: string;
  /** "invoices" pass only between databases of the same provider code. "settings" are taken whole, whatever the period. */
  category: ExchangeCategory;
  /** The rows that may leave. Deleted ones, and those of deleted patients, never do. */
  where?: Sql;
  /** Column to the table whose row it names, if that is no foreign key of the schema. */
  refs?: Readonly<Record<string, string>>;
  /** Columns that hold 0 where they name no row. */
  zeroRefs?: readonly string[];
  /** The column that names the document whose lines these are. They go with it, and an import replaces them together. */
  ownedBy?: string;
  /** The column that names the row with which these go along. */
  followParent?: string;
  /** These go along only with a row that points to them. */
  isPointedTo?: true;
  /** A JSON object whose keys are row ids. */
  jsonRefKeys?: { column: string; table: string };
  /**
   * A JSON array of row ids. One that `grows` tells what was made from a row: the row goes along with each of them, and an
   * import takes none out.
   */
  jsonRefList?: { column: string; table: string; grows?: true };
  /** Members of JSON objects that name another row of the same patient. */
  jsonRefFields?: readonly { column: string; key: string; table: string }[];
  /** What happens to a row once, such as a reminder. If two places have changed the row, what either notes there is kept. */
  steps?: readonly string[];
  /** Columns that mean something only here. */
  skipColumns?: readonly string[];
  /** The columns that say when a row last changed: by default `updated_at`, `deleted_at` and `created_at`. */
  stampColumns?: readonly string[];
  /** Those of them that hold local time instead of UTC. */
  localTimes?: readonly string[];
  /** A row is the same as one with equal values here, where no identity is known. */
  naturalKey?: readonly string[];
  /**
   * For named types: up to this id, a row means the same in every database, whatever it is called. Others are the same
   * if they have the same name.
   */
  standardIds?: number;
  /** The ids stand on papers, so an import keeps them where it can. They are counted under this name. */
  printedIds?: 'invoices' | 'dent_estimations' | 'cns statements';
  /** The column tells whose turn it is, which an import must not double. */
  turn?: {
    column: string;
    /** What goes on by itself where it was started, and the value with which it waits for a click elsewhere. */
    startedThere: Readonly<Record<string, string>>;
    /** What another doctor's row says here. One that is here already keeps its value. */
    ofOthers: string;
  };
  /** Rows are never really deleted. Without it, a table must give no id twice. */
  keepsRows?: true;
}
