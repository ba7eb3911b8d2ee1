import Sqlite from 'better-sqlite3';
import { withAfterCommit } from './after-commit.ts';
import type { DoctorCode } from './doctor-code.ts';

type Value = string | number | bigint | boolean | Uint8Array | null | undefined;
type Template = TemplateStringsArray;

/** A piece of SQL with its bound values, to be placed inside a larger statement. */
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
/** A table or column name that the program itself chose. Anything that isn't a plain name is refused. */
sql.named = (name: string): Sql => {
  if (!/^[A-Za-z_][A-Za-z0-9_]*$/.test(name)) throw new Error(`not a name of a table or column: ${name}`);
  return new Sql(`"${name}"`, []);
};
sql.join = (pieces: readonly Sql[], separator: string): Sql =>
  new Sql(
    pieces.map((piece) => piece.text).join(separator),
    pieces.flatMap((piece) => piece.values),
  );
/** ``IN ${sql.list(ids)}``: one bound value however long the list is, so that the statement is kept. */
sql.list = (values: readonly (string | number)[]): Sql =>
  new Sql('(SELECT value FROM json_each(?))', [JSON.stringify(values)]);

const CACHED_STATEMENTS = 500;

/** One open SQLite file. Every value in a statement is bound; statements are prepared once and kept. */
export class Database {
  readonly #connection: Sqlite.Database;
  readonly #statements = new Map<string, Sqlite.Statement<unknown[]>>();

  readonly file: string;

  /** `source` is a file, ":memory:", or the bytes of a database that is to live in memory. */
  constructor(source: string | Buffer, options: Sqlite.Options = {}) {
    this.#connection = new Sqlite(source, options);
    this.file = typeof source === 'string' ? source : ':memory:';
  }

  /** The driver's own connection, for backups and SQL functions. */
  get connection(): Sqlite.Database {
    return this.#connection;
  }

  all<Row>(strings: Template, ...parts: readonly (Value | Sql)[]): Row[] {
    const { text, values } = sql(strings, ...parts);
    return this.#prepare(text).all(values.map(bindable)) as Row[];
  }

  get<Row>(strings: Template, ...parts: readonly (Value | Sql)[]): Row | undefined {
    const { text, values } = sql(strings, ...parts);
    return this.#prepare(text).get(values.map(bindable)) as Row | undefined;
  }

  /** The first column of the first row. */
  value<Type>(strings: Template, ...parts: readonly (Value | Sql)[]): Type | undefined {
    const { text, values } = sql(strings, ...parts);
    const row = this.#prepare(text).get(values.map(bindable)) as Record<string, Type> | undefined;
    return row && Object.values(row)[0];
  }

  run(strings: Template, ...parts: readonly (Value | Sql)[]): { changes: number; id: number } {
    const { text, values } = sql(strings, ...parts);
    const { changes, lastInsertRowid } = this.#prepare(text).run(values.map(bindable));
    return { changes, id: Number(lastInsertRowid) };
  }

  /** Runs statements that the program ships, several at once, without values. */
  script(text: string): void {
    this.#connection.exec(text);
  }

  /** All or nothing. Calls nest: an inner transaction is a savepoint of the outer one. */
  transaction<Result>(work: () => Result): Result {
    return withAfterCommit(this.#connection.inTransaction, () =>
      this.#connection.transaction(work).immediate(),
    );
  }

  close(): void {
    this.#statements.clear();
    this.#connection.close();
  }

  #prepare(text: string): Sqlite.Statement<unknown[]> {
    let statement = this.#statements.get(text);
    if (!statement) {
      statement = this.#connection.prepare<unknown[]>(text);
      if (this.#statements.size >= CACHED_STATEMENTS)
        this.#statements.delete(this.#statements.keys().next().value!);
      this.#statements.set(text, statement);
    }
    return statement;
  }
}

/** A doctor and his open database: what a data function takes that looks at the colleagues as well. */
export interface DoctorData {
  readonly doctor: DoctorCode;
  readonly db: Database;
}

/** The table's column names; none when there is no such table. */
export function listTableColumns(db: Database, table: string): string[] {
  return db.all<{ name: string }>`SELECT name FROM pragma_table_info(${table})`.map(({ name }) => name);
}

function bindable(value: Value): unknown {
  if (typeof value === 'boolean') return value ? 1 : 0;
  return value === undefined ? null : value;
}
