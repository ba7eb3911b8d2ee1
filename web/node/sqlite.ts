import sqlite3InitModule, {
  type Database,
  type PreparedStatement,
  type SqlValue,
} from '@sqlite.org/sqlite-wasm';
import { existsSync, readFileSync, statSync, writeFileSync } from './fs.ts';

const { capi, oo1, SQLite3Error } = await sqlite3InitModule();

export const constants = capi;

/** SQLite in the page. Its files live in SQLite's own memory, where the connections share them. */
export class DatabaseSync {
  readonly #db: Database;
  /** Where a closed database is kept for whoever opens it next. */
  readonly #file: string | null;

  constructor(source: string | URL, { readOnly = false } = {}) {
    const path = source instanceof URL ? decodeURIComponent(source.pathname) : source;
    const isFile = path !== ':memory:';
    this.#file = isFile && !readOnly ? path : null;
    this.#db = checked(
      () => new oo1.DB({ filename: isFile ? sharedFile(path) : path, flags: readOnly ? 'r' : 'c' }),
    );
    this.#db.exec('PRAGMA foreign_keys = ON');
  }

  get isOpen(): boolean {
    return this.#db.isOpen();
  }

  get isTransaction(): boolean {
    return capi.sqlite3_get_autocommit(this.#db) === 0;
  }

  prepare(text: string): StatementSync {
    return new StatementSync(
      this.#db,
      checked(() => this.#db.prepare(text)),
    );
  }

  exec(text: string): void {
    checked(() => this.#db.exec(text));
  }

  function(
    name: string,
    { deterministic = false }: { deterministic?: boolean },
    work: (...values: SqlValue[]) => SqlValue,
  ): void {
    this.#db.createFunction({ name, deterministic, arity: -1, xFunc: (_, ...values) => work(...values) });
  }

  setAuthorizer(allows: ((action: number) => number) | null): void {
    capi.sqlite3_set_authorizer(this.#db, allows ? (_, action) => allows(action) : (0 as never), 0);
  }

  serialize(): Uint8Array {
    return capi.sqlite3_js_db_export(this.#db);
  }

  close(): void {
    if (this.#file) writeFileSync(this.#file, this.serialize());
    this.#db.close();
  }
}

/** A file is brought into SQLite's memory when it is first opened, and again once it was replaced. */
function sharedFile(path: string): string {
  if (!existsSync(path)) writeFileSync(path, '');
  const { ino, mtimeMs } = statSync(path);
  const name = `/${ino}-${mtimeMs}.db`;
  if (!shared.has(name))
    capi.sqlite3_js_posix_create_file(name, new Uint8Array(readFileSync(path) as Buffer));
  shared.add(name);
  return name;
}
const shared = new Set<string>();

/** A statement has no end of its own, and its memory isn't the page's. */
const forgotten = new FinalizationRegistry<PreparedStatement>((statement) => statement.finalize());

export class StatementSync {
  readonly #db: Database;
  readonly #statement: PreparedStatement;

  constructor(db: Database, statement: PreparedStatement) {
    this.#db = db;
    this.#statement = statement;
    forgotten.register(this, statement);
  }

  get sourceSQL(): string {
    return capi.sqlite3_sql(this.#statement);
  }

  /** Whole numbers that a `number` can't hold are always read as `bigint`. */
  setReadBigInts(): void {}

  all(...values: SqlValue[]): Record<string, SqlValue>[] {
    const rows: Record<string, SqlValue>[] = [];
    this.#run(values, () => {
      while (this.#statement.step()) rows.push(this.#row());
    });
    return rows;
  }

  get(...values: SqlValue[]): Record<string, SqlValue> | undefined {
    return this.#run(values, () => (this.#statement.step() ? this.#row() : undefined));
  }

  run(...values: SqlValue[]): { changes: number; lastInsertRowid: number | bigint } {
    return this.#run(values, () => {
      while (this.#statement.step());
      return {
        changes: capi.sqlite3_changes(this.#db),
        lastInsertRowid: capi.sqlite3_last_insert_rowid(this.#db),
      };
    });
  }

  #row = () => this.#statement.get({}) as Record<string, SqlValue>;

  #run<Result>(values: SqlValue[], work: () => Result): Result {
    return checked(() => {
      values.forEach((value, index) => {
        // As Node.js does it: a whole number in a text column reads "5.0", whoever wrote it.
        if (typeof value === 'number') capi.sqlite3_bind_double(this.#statement, index + 1, value);
        else this.#statement.bind(index + 1, value);
      });
      try {
        return work();
      } finally {
        this.#statement.resetNoThrow();
        if (values.length) this.#statement.clearBindings();
      }
    });
  }
}

export async function backup(db: DatabaseSync, file: string): Promise<void> {
  writeFileSync(file, db.serialize());
}

function checked<Result>(call: () => Result): Result {
  try {
    return call();
  } catch (error) {
    if (error instanceof SQLite3Error) Object.assign(error, { errcode: error.resultCode });
    throw error;
  }
}
