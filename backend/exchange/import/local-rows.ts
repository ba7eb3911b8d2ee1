import { utcMoment } from '#shared/dates.ts';
import type { Statement } from '../../core/data/sqlite.ts';
import { type Database, sql } from '../../core/database.ts';
import type { ExchangeTableSpec } from '../catalogue.ts';
import { contentHash } from '../content.ts';
import { findByIdentity, type LocalRow } from '../identities.ts';
import { type RowOrigin, recordIdentity } from '../received-rows.ts';

export type Values = Record<string, string | number | Buffer | null>;

/** Finds and writes the rows of the database that takes a package in. */
export class LocalRows {
  readonly #statements = new Map<string, Statement>();
  /** By table, the rows that identities name, where many others point to them. */
  readonly #resolved = new Map<string, Map<string, number>>();
  readonly #ownInstalls: ReadonlySet<string>;
  readonly #now = utcMoment();

  constructor(
    readonly db: Database,
    readonly catalog: readonly ExchangeTableSpec[],
  ) {
    this.#ownInstalls = new Set(
      db.all<{ id: string }>`SELECT install_id AS id FROM exchange_install
        UNION SELECT install_id FROM exchange_former_installs`.map(({ id }) => id),
    );
    // Where few rows point to, a search costs less than keeping every row in mind.
    for (const { refs, required, ownedBy, jsonRefKeys, jsonRefList } of catalog)
      for (const { table } of [
        ...refs.filter(({ column }) => required.includes(column)),
        ...[ownedBy ?? [], jsonRefKeys ?? [], jsonRefList ?? []].flat(),
      ])
        this.#resolved.set(table, new Map());
  }

  /** By its uuid, as it came before, or as one of this database's own. */
  find(spec: ExchangeTableSpec, identity: string): LocalRow | undefined {
    const mayBeKnown =
      spec.uuidColumn ||
      this.#ownInstalls.has(identity.slice(0, 16)) ||
      this.#prepare('SELECT 1 FROM exchange_ids WHERE table_name = ? AND foreign_id = ?').get(
        spec.name,
        identity,
      );
    return mayBeKnown ? findByIdentity(this.db, spec, identity) : undefined;
  }

  /** The id of the row that a reference names. */
  resolve(table: string, identity: string): number | undefined {
    const known = this.#resolved.get(table)?.get(identity);
    if (known !== undefined) return known;
    // Whose card an incoming one is was decided when it came; see `People`.
    const spec = table !== 'patients' && this.catalog.find(({ name }) => name === table);
    const id = spec ? this.find(spec, identity)?.id : undefined;
    if (id !== undefined) this.note(table, identity, id);
    return id;
  }

  /** Keeps in mind which row an identity names. */
  note(table: string, identity: string, id: number): void {
    this.#resolved.get(table)?.set(identity, id);
  }

  /** Keeps it for later packages, with what the row says now and from which export, unless its version here stays. */
  record(table: string, identity: string, id: number, values: Values | null, origin: RowOrigin): void {
    this.note(table, identity, id);
    this.#prepare(recordIdentity).run(
      ...[table, identity, id, values && contentHash(values), this.#now],
      ...(values ? [origin.doctorCode, origin.exportedAt] : [null, null]),
    );
  }

  /** The row's present values of the same columns. */
  read(table: string, id: number, like: Values): Values {
    const columns = Object.keys(like);
    const statement = this.#prepare(
      `SELECT ${table} ${columns.join()}`,
      () => `SELECT ${columns.map(quoted).join(', ') || 'NULL'} FROM ${quoted(table)} WHERE id = ?`,
    );
    return statement.get(id) as Values;
  }

  insert(table: string, values: Values): number {
    const columns = Object.keys(values);
    const statement = this.#prepare(
      `INSERT ${table} ${columns.join()}`,
      () => `INSERT INTO ${quoted(table)} (${columns.map(quoted).join(', ')})
        VALUES (${columns.map(() => '?').join(', ')})`,
    );
    return statement.run(...Object.values(values)).lastInsertRowid;
  }

  update(table: string, id: number, { uuid: _, ...values }: Values): void {
    const columns = Object.keys(values).map((column) => `${quoted(column)} = ?`);
    if (columns.length)
      this.#prepare(`UPDATE ${quoted(table)} SET ${columns.join(', ')} WHERE id = ?`).run(
        ...Object.values(values),
        id,
      );
  }

  /** The first row with these values. */
  findEqual(table: string, values: Values): number | undefined {
    const conditions = Object.keys(values).map((column) => `${quoted(column)} IS ?`);
    const row = this.#prepare(
      `SELECT id FROM ${quoted(table)} WHERE ${conditions.join(' AND ')} ORDER BY id LIMIT 1`,
    ).get(...Object.values(values)) as { id: number } | undefined;
    return row?.id;
  }

  /** The name spares composing the statement's text for each row. */
  #prepare(name: string, textOf = () => name): Statement {
    const statement = this.#statements.get(name) ?? this.db.connection.prepare(textOf());
    this.#statements.set(name, statement);
    return statement;
  }
}

/** Only names of the catalogue get here, but a column of a package must never become SQL. */
const quoted = (name: string): string => sql.named(name).text;

export const isSameValue = (one: unknown, other: unknown): boolean =>
  one instanceof Uint8Array && other instanceof Uint8Array
    ? Buffer.compare(one, other) === 0
    : (one ?? null) === (other ?? null);

export const areSame = (one: Values, other: Values): boolean =>
  Object.keys(one).every((column) => isSameValue(one[column], other[column]));
