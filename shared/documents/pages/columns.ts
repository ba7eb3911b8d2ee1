import type { PrintedPatient } from '../people.ts';

/** How the body of an add or update becomes a kind's own columns. A field that is left out clears its column. */
export interface Layout {
  columns: Readonly<Record<string, ColumnType>>;
  /** The body's fields that aren't named as their column in camel case. */
  fields?: Readonly<Record<string, string>>;
  /** The body may also use the columns' names, which win unless they are empty. */
  acceptsColumnNames?: true;
  /** The body's fields without a column of their own, and the columns that are built from them. */
  packed?: {
    fields: Readonly<Record<string, ColumnType>>;
    pack(body: Readonly<Record<string, unknown>>): object;
    /** By column of JSON: what an update keeps beside the keys that it writes. */
    rest: Readonly<Record<string, (stored: Record<string, unknown>) => Record<string, unknown>>>;
  };
  /** For a prescription: other programs read the answer of its add under this key. Without a date, it is dated now. */
  answerKey?: string;
  /** Derives columns from the others and from the patient's card. */
  complete?(row: never, patient?: PrintedPatient): object;
}

interface ColumnTypes {
  flag: { body: boolean | 0 | 1; stored: 0 | 1 };
  /** Yes, no, or null for no answer. */
  answer: { body: boolean | 0 | 1; stored: 0 | 1 | null };
  /** Null when empty. */
  text: { body: string; stored: string | null };
  /** The empty text when missing. Older rows may hold null. */
  textOrEmpty: { body: string; stored: string | null };
  day: { body: string; stored: string | null };
  /** JSON text, stored unchecked. */
  json: { body: string; stored: string | null };
  /** Only for a `packed` field. */
  list: { body: object[]; stored: string };
  /** A whole number or a matricule, which may come as typed. */
  digits: { body: string | number; stored: number | null };
}
export type ColumnType = keyof ColumnTypes;

export type Columns<Types extends Layout['columns']> = {
  -readonly [Column in keyof Types]: ColumnTypes[Types[Column]]['stored'];
};

/** What a page reads of a row that is stored in these columns. `created_at` is local time. */
export type LayoutRow<Of extends Layout> = Columns<Of['columns']> & {
  created_at: string | null;
} & (Of extends { packed: { pack(body: never): infer Packed } } ? Packed : unknown);

/** What a page reads of a row that is stored as JSON. `data` is missing if the JSON can't be read. */
export interface JsonRow {
  created_at: string | null;
  data?: Record<string, unknown>;
  /** The type, of the two kinds that have several. */
  protocole?: string;
  form_type?: string;
}

export type LayoutBody<Of extends Layout> = {
  -readonly [Column in keyof Of['columns'] & string as FieldOf<Of, Column>]?:
    | ColumnTypes[Of['columns'][Column]]['body']
    | null;
} & (Of extends { packed: { fields: infer Fields extends Layout['columns'] } }
  ? { -readonly [Field in keyof Fields]?: ColumnTypes[Fields[Field]]['body'] | null }
  : unknown);

type FieldOf<Of, Column extends string> = Of extends { fields: Record<Column, infer Field extends string> }
  ? Field
  : CamelCase<Column>;
type CamelCase<Name extends string> = Name extends `${infer Head}_${infer Rest}`
  ? `${Head}${Capitalize<CamelCase<Rest>>}`
  : Name;

/** Returns the body's field that fills a column. */
export const fieldOf = ({ fields }: Layout, column: string): string =>
  fields?.[column] ?? column.replace(/_(.)/g, (_, letter: string) => letter.toUpperCase());

export const storedValue: { [Type in ColumnType]: (value: unknown) => ColumnTypes[Type]['stored'] } = {
  flag: (value) => (value ? 1 : 0),
  answer: (value) => (value === null || value === undefined ? null : value ? 1 : 0),
  text: (value) => (value ? String(value) : null),
  textOrEmpty: (value) => String(value ?? ''),
  json: (value) => (value ? String(value) : null),
  list: (value) => JSON.stringify(value ?? []),
  day: (value) => (value ? String(value) : null),
  digits(value) {
    const digits = String(value ?? '').replace(/\s/g, '');
    return /^\d+$/.test(digits) ? Number(digits) : null;
  },
};
