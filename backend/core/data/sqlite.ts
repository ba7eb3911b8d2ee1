import { existsSync } from 'node:fs';
import { backup, constants, DatabaseSync, type SQLInputValue, type StatementSync } from 'node:sqlite';
import { pathToFileURL } from 'node:url';

export interface ConnectionOptions {
  readonly?: boolean;
  /** Reads the file alone, without its write-ahead log. Nobody may write to it meanwhile. */
  immutable?: boolean;
  /** Creates a missing file. Without it, a missing file is an error. */
  create?: boolean;
  /** How long a statement waits for the lock of another connection, in milliseconds. */
  timeout?: number;
  /** Permits `PRAGMA journal_mode = OFF`, with which a crash can damage the file. */
  unsafe?: boolean;
}

/** The SQLite driver. Nothing else in the application touches the one that comes with Node.js. */
export class Connection {
  readonly #db: DatabaseSync;

  /** `source` is a file, ":memory:", or the serialised bytes of an in-memory database. */
  constructor(source: string | Uint8Array, options: ConnectionOptions = {}) {
    const { readonly = false, immutable = false, create = false, timeout = 5000, unsafe = false } = options;
    const isFile = typeof source === 'string' && source !== ':memory:';
    if (isFile && !create && !existsSync(source))
      throw Object.assign(new Error(`there is no database ${source}`), { code: 'SQLITE_CANTOPEN' });
    this.#db = checked(
      () =>
        new DatabaseSync(isFile ? (immutable ? immutableAddress(source) : source) : ':memory:', {
          readOnly: readonly || immutable,
          timeout,
          defensive: !unsafe,
        }),
    );
    if (typeof source !== 'string') checked(() => this.#db.deserialize(source));
  }

  get inTransaction(): boolean {
    return this.#db.isTransaction;
  }

  prepare(text: string): Statement {
    const statement = checked(() => this.#db.prepare(text));
    // SQLite compiles the first statement and ignores the rest.
    if (text.slice(statement.sourceSQL.length).trim())
      throw new Error(`more than one statement in one text: ${text}`);
    return new Statement(statement);
  }

  /**
   * The statements of a text that somebody typed, each to be run before the next is asked for. They can neither open
   * another file nor end the transaction in which they run.
   */
  *typed(text: string): Generator<Statement> {
    this.#db.setAuthorizer((action) =>
      refusedToTyped.has(action) ? constants.SQLITE_DENY : constants.SQLITE_OK,
    );
    try {
      for (let rest = text; hasStatement(rest); ) {
        const statement = checked(() => this.#db.prepare(rest));
        rest = rest.slice(statement.sourceSQL.length);
        yield new Statement(statement);
      }
    } finally {
      this.#db.setAuthorizer(null);
    }
  }

  /** Runs several statements without bound values. */
  exec(text: string): void {
    checked(() => this.#db.exec(text));
  }

  /** All or nothing. Inside another transaction it is a savepoint. */
  transaction<Result>(work: () => Result): Result {
    const [begin, commit, rollback] = this.inTransaction
      ? ['SAVEPOINT inner', 'RELEASE inner', 'ROLLBACK TO inner; RELEASE inner']
      : ['BEGIN IMMEDIATE', 'COMMIT', 'ROLLBACK'];
    this.exec(begin);
    try {
      const result = work();
      if (result instanceof Promise) throw new TypeError('a transaction must be synchronous');
      this.exec(commit);
      return result;
    } catch (error) {
      // After some errors, such as a full disk, SQLite has already rolled back everything.
      if (this.inTransaction) this.exec(rollback);
      throw error;
    }
  }

  /** Adds an SQL function, which gets whole numbers as `bigint`. A deterministic one may be used in an index. */
  function(
    name: string,
    work: (...values: unknown[]) => SQLInputValue,
    { deterministic = false } = {},
  ): void {
    const options = { deterministic, varargs: true, useBigIntArguments: true };
    this.#db.function(name, options, (...values) => work(...values.map(asBuffer)));
  }

  serialize(): Buffer {
    return asBuffer(this.#db.serialize()) as Buffer;
  }

  /** Copies the database to a file in one step: a copy in several starts again after another connection's write. */
  async backup(file: string): Promise<void> {
    await backup(this.#db, file, { rate: 0x7fffffff }).catch(rename);
  }

  close(): void {
    if (this.#db.isOpen) this.#db.close();
  }
}

const refusedToTyped = new Set([
  constants.SQLITE_ATTACH,
  constants.SQLITE_DETACH,
  constants.SQLITE_SAVEPOINT,
  constants.SQLITE_TRANSACTION,
]);

/** False if nothing is left but comments. */
function hasStatement(text: string): boolean {
  for (let rest = text; ; ) {
    const comment = /^(?:[\s;]+|--[^\n]*|\/\*[\s\S]*?(?:\*\/|$))/.exec(rest);
    if (!comment) return rest !== '';
    rest = rest.slice(comment[0].length);
  }
}

function immutableAddress(file: string): URL {
  const address = pathToFileURL(file);
  address.searchParams.set('immutable', '1');
  return address;
}

export class Statement {
  readonly #statement: StatementSync;

  constructor(statement: StatementSync) {
    this.#statement = statement;
    // An integer beyond 2^53 would otherwise make its whole row unreadable.
    statement.setReadBigInts(true);
  }

  all(...values: SQLInputValue[]): unknown[] {
    return checked(() => this.#statement.all(...values)).map(plain);
  }

  get(...values: SQLInputValue[]): unknown {
    const row = checked(() => this.#statement.get(...values));
    return row && plain(row);
  }

  run(...values: SQLInputValue[]): { changes: number; lastInsertRowid: number } {
    const { changes, lastInsertRowid } = checked(() => this.#statement.run(...values));
    return { changes: Number(changes), lastInsertRowid: Number(lastInsertRowid) };
  }
}

/** Runs a call to SQLite. Its error gets the usual name as its code, such as "SQLITE_FULL". */
function checked<Result>(call: () => Result): Result {
  try {
    return call();
  } catch (error) {
    return rename(error);
  }
}

function rename(error: unknown): never {
  const { errcode } = error as { errcode?: number };
  if (errcode) Object.assign(error as Error, { code: errorName(errcode) });
  throw error;
}

/** The low byte of a result code says what failed, and the next one how. */
function errorName(code: number): string {
  const name = errors[code & 0xff] ?? `ERROR_${code}`;
  const detail = code >> 8 && (details[name]?.split(' ')[(code >> 8) - 1] ?? code >> 8);
  return `SQLITE_${name}${detail ? `_${detail}` : ''}`;
}

const errors =
  'OK ERROR INTERNAL PERM ABORT BUSY LOCKED NOMEM READONLY INTERRUPT IOERR CORRUPT NOTFOUND FULL CANTOPEN PROTOCOL EMPTY SCHEMA TOOBIG CONSTRAINT MISMATCH MISUSE NOLFS AUTH FORMAT RANGE NOTADB'.split(
    ' ',
  );
const details: Record<string, string> = {
  BUSY: 'RECOVERY SNAPSHOT TIMEOUT',
  CONSTRAINT: 'CHECK COMMITHOOK FOREIGNKEY FUNCTION NOTNULL PRIMARYKEY TRIGGER UNIQUE VTAB ROWID',
  IOERR:
    'READ SHORT_READ WRITE FSYNC DIR_FSYNC TRUNCATE FSTAT UNLOCK RDLOCK DELETE BLOCKED NOMEM ACCESS CHECKRESERVEDLOCK LOCK CLOSE DIR_CLOSE SHMOPEN SHMSIZE SHMLOCK SHMMAP SEEK',
  READONLY: 'RECOVERY CANTLOCK ROLLBACK DBMOVED CANTINIT DIRECTORY',
};

/**
 * Copies a row into an ordinary object, with bytes as a `Buffer` and whole numbers as `number`. The driver's own objects
 * have no prototype, and take three times as long to become JSON.
 */
function plain(row: Record<string, unknown>): Record<string, unknown> {
  const copy: Record<string, unknown> = {};
  for (const column in row) {
    const value = row[column];
    copy[column] =
      typeof value === 'bigint' ? Number(value) : typeof value === 'object' ? asBuffer(value) : value;
  }
  return copy;
}

const asBuffer = (value: unknown) =>
  value instanceof Uint8Array ? Buffer.from(value.buffer, value.byteOffset, value.byteLength) : value;
