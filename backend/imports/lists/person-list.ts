import type { ColumnMapping } from '#shared/imports/lists/columns.ts';
import type { ListPerson } from '#shared/imports/lists/person.ts';

/** An uploaded file, with the name that the user knows it by. */
export interface ListFile {
  name: string;
  path: string;
}

export interface ListOptions {
  /** Which column holds what, where the user has a say. */
  columns: ColumnMapping;
  flags: Readonly<Record<string, boolean>>;
  /** Of a dBase or Paradox table, where the accents come out wrong. */
  codePage?: number;
}

export interface ReadList {
  persons: ListPerson[];
  /** How many entries are no persons to import, by reason. */
  leftOut: Record<string, number>;
  /** The lines of a text file in which a quotation mark lacks its counterpart. */
  strayQuotes?: readonly number[];
}

/** One kind of list of patients. What becomes of its persons is the same for all kinds. */
export interface PersonList {
  /** Runs in a process of its own. */
  read(files: readonly ListFile[], options: ListOptions): Promise<ReadList>;
}
