import { withAfterCommit } from './data/after-commit.ts';
import type { DoctorCode } from './data/doctor-code.ts';
import { Connection, type ConnectionOptions, type Statement } from './data/sqlite.ts';
import { Refusal } from './refusal.ts';

type Value = string | number | bigint | boolean | Uint8Array | null | undefined;
type Template = TemplateStringsArray;

/** An SQL fragment with its bound values, to be placed inside a larger statement. */
export class Sql {
  constructor(
    readonly text: string,
    readonly values: readonly Value[],
  ) {}
}

/** ``sql`AND name = ${name}` `` binds its values; a name of a table or column comes from `sql.named`. */
export function sql(strings: Template, ...parts: readonly (Value | Sql)[]): Sql {
  let text = strings[0] ?? '';
  const values: Value[] = [];
  parts.forEach((part, index) => {
    if (part instanceof Sql) {
      text += part.text;
      values.push(...part.values);
    } else {
      text += '?';
      values.push(part);
    }
    text += strings[index + 1];
  });
  return new Sql(text, values);
}

sql.none = new Sql('', []);
/** Quotes a table or column name that the code chose. Throws for anything but a plain identifier. */
sql.named = (name: string): Sql => {
  if (!/^[A-Za-z_][A-Za-z0-9_]*$/.test(name)) throw new Error(`not a name of a table or column: ${name}`);
  return new Sql(`"${name}"`, []);
};
sql.join = (pieces: readonly Sql[], separator: string): Sql =>
  new Sql(
    pieces.map((piece) => piece.text).join(separator),
    pieces.flatMap((piece) => piece.values),
  );
/** ``IN ${sql.list(ids)}``: one bound value for a list of any length, so that the prepared statement is reused. */
sql.list = (values: readonly (string | number)[]): Sql =>
  new Sql('(SELECT value FROM json_each(?))', [JSON.stringify(values)]);

/** ``SET ${sql.set(values)}``: the columns with their new values. An undefined one stays as it is. */
sql.set = (values: Columns): Sql =>
  sql.join(
    written(values).map(([column, value]) => sql`${sql.named(column)} = ${value}`),
    ', ',
  );

/** Values by column. An undefined one isn't written. */
export type Columns = Readonly<Record<string, Value | Sql>>;
const written = (values: Columns) => Object.entries(values).filter(([, value]) => value !== undefined);

const CACHED_STATEMENTS = 500;

/** One open SQLite file. All values are bound, and prepared statements are cached. */
export class Database {
  readonly #connection: Connection;
  readonly #statements = new Map<string, Statement>();

  #readOnly: Refusal | null = null;
  #isDamaged = false;

  readonly file: string;

  /** `source` is a file, ":memory:", or the serialised bytes of an in-memory database. */
  constructor(source: string | Buffer, options?: ConnectionOptions) {
    this.#connection = new Connection(source, options);
    this.file = typeof source === 'string' ? source : ':memory:';
  }

  /** The driver's own connection, for backups and SQL functions. */
  get connection(): Connection {
    return this.#connection;
  }

  /** Why the database can only be read for now, or null. */
  get readOnly(): Refusal | null {
    return this.#readOnly;
  }

  /** What everybody who works with the database must know, or null. */
  get problem(): Refusal | null {
    return this.#readOnly ?? (this.#isDamaged ? new Refusal('database_damaged') : null);
  }

  /** For a check that found damage which no statement has met yet. */
  noticeDamage(): void {
    this.#isDamaged = true;
  }

  /** From now on, writes throw this refusal. Null permits them again. */
  setReadOnly(because: Refusal | null): void {
    this.#readOnly = because;
    this.script(`PRAGMA query_only = ${because ? 'ON' : 'OFF'}`);
  }

  all<Row>(strings: Template, ...parts: readonly (Value | Sql)[]): Row[] {
    const { text, values } = sql(strings, ...parts);
    return this.#execute(text, (statement) => statement.all(...values.map(bindable))) as Row[];
  }

  get<Row>(strings: Template, ...parts: readonly (Value | Sql)[]): Row | undefined {
    const { text, values } = sql(strings, ...parts);
    return this.#execute(text, (statement) => statement.get(...values.map(bindable))) as Row | undefined;
  }

  /** Returns the first column of the first row. */
  value<Type>(strings: Template, ...parts: readonly (Value | Sql)[]): Type | undefined {
    const { text, values } = sql(strings, ...parts);
    const row = this.#execute(text, (statement) => statement.get(...values.map(bindable))) as
      | Record<string, Type>
      | undefined;
    return row && Object.values(row)[0];
  }

  run(strings: Template, ...parts: readonly (Value | Sql)[]): { changes: number; id: number } {
    if (this.#readOnly) throw this.#readOnly;
    const { text, values } = sql(strings, ...parts);
    const { changes, lastInsertRowid } = this.#execute(text, (statement) =>
      statement.run(...values.map(bindable)),
    );
    return { changes, id: lastInsertRowid };
  }

  /** Runs several statements without bound values. Only for SQL that ships with the application. */
  script(text: string): void {
    this.#connection.exec(text);
  }

  /** All or nothing. Calls nest: an inner transaction is a savepoint of the outer one. */
  transaction<Result>(work: () => Result): Result {
    if (this.#readOnly) throw this.#readOnly;
    return withAfterCommit(this.#connection.inTransaction, () => this.#connection.transaction(work));
  }

  close(): void {
    this.#statements.clear();
    this.#connection.close();
  }

  #execute<Result>(text: string, run: (statement: Statement) => Result): Result {
    try {
      return run(this.#prepare(text));
    } catch (error) {
      this.#isDamaged ||= /^SQLITE_(CORRUPT|NOTADB)/.test(String(Object(error).code));
      throw error;
    }
  }

  #prepare(text: string): Statement {
    let statement = this.#statements.get(text);
    if (!statement) {
      statement = this.#connection.prepare(text);
      if (this.#statements.size >= CACHED_STATEMENTS)
        this.#statements.delete(this.#statements.keys().next().value!);
      this.#statements.set(text, statement);
    }
    return statement;
  }
}

/** A doctor with the open database. Data functions take it when they announce changes or read colleagues' data. */
export interface DoctorData {
  readonly doctor: DoctorCode;
  readonly db: Database;
}

/** Inserts a row, in which absent and undefined columns get their defaults. Returns its id. */
export function insert(db: Database, table: string, values: Columns): number {
  const row = written(values);
  const columns = row.map(([column]) => sql.named(column));
  const bound = row.map(([, value]) => sql`${value}`);
  return db.run`INSERT INTO ${sql.named(table)} (${sql.join(columns, ', ')}) VALUES (${sql.join(bound, ', ')})`
    .id;
}

/** Returns false if there is no such row. An edit that changes nothing holds no values. */
export function update(db: Database, table: string, id: number, values: Columns): boolean {
  if (!written(values).length) return !!db.value`SELECT 1 FROM ${sql.named(table)} WHERE id = ${id}`;
  return db.run`UPDATE ${sql.named(table)} SET ${sql.set(values)} WHERE id = ${id}`.changes > 0;
}

/** Returns the table's column names, or an empty list if there is no such table. */
export function listTableColumns(db: Database, table: string): string[] {
  return db.all<{ name: string }>`SELECT name FROM pragma_table_info(${table})`.map(({ name }) => name);
}

function bindable(value: Value): Exclude<Value, boolean | undefined> {
  if (typeof value === 'boolean') return value ? 1 : 0;
  return value === undefined ? null : value;
}
