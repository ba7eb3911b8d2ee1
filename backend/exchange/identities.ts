import { fold } from '#shared/text.ts';
import { normalizeUuidHex } from '../core/data/uuid.ts';
import { type Database, type Sql, sql } from '../core/database.ts';
import { type ExchangeTableSpec, stampOf } from './catalogue.ts';
import type { RowSet } from './selected-rows.ts';

/*
 * A row is known to other databases by an identity that stays the same however often it goes there and back: the one
 * with which it came here, else its uuid, else the install id of the database that wrote it and its number there.
 */

type Identified = Pick<ExchangeTableSpec, 'name' | 'uuidColumn'>;

/** The identities of the rows that go along. */
export class ExchangeIdResolver {
  readonly #known = new Map<string, Map<number, string | null>>();

  constructor(
    readonly db: Database,
    readonly selected: RowSet,
  ) {}

  /** Returns null for what is no row that goes along. */
  get(spec: Identified, id: unknown): string | null {
    if (!Number.isSafeInteger(id)) return null;
    const localId = id as number;
    const known = this.#known.get(spec.name) ?? new Map<number, string | null>();
    this.#known.set(spec.name, known);
    let identity = known.get(localId);
    if (identity === undefined) {
      identity = this.#read(localId, this.ofSelected(spec, sql`wanted.id`));
      known.set(localId, identity);
    }
    return identity;
  }

  /** The same without the check. */
  compute(spec: Identified, id: number): string | null {
    return this.#read(id, identityOf(this.db, spec, sql`wanted.id`));
  }

  /** The identity of a row whose id is given as an expression, or NULL if the row stays here. */
  ofSelected(spec: Identified, id: Sql): Sql {
    return sql`CASE WHEN ${this.selected.includes(spec.name, id)} THEN ${identityOf(this.db, spec, id)} END`;
  }

  #read(id: number, identity: Sql): string | null {
    return this.db.value<string | null>`SELECT ${identity} FROM (SELECT ${id} AS id) AS wanted` ?? null;
  }
}

/** The identity of a row, whose id is given as an expression. */
export function identityOf(db: Database, { name, uuidColumn }: Identified, id: Sql): Sql {
  const parts = [derivedIdentity(db, name, id)];
  if (uuidColumn)
    parts.unshift(sql`(SELECT lower(hex(uuid)) FROM ${sql.named(name)} AS identified
      WHERE identified.id = ${id} AND length(uuid) = 16)`);
  // Most tables never took anything in, which spares a search for each row.
  if (db.value`SELECT 1 FROM exchange_ids WHERE table_name = ${name} LIMIT 1`)
    parts.unshift(sql`(SELECT foreign_id FROM exchange_ids WHERE table_name = ${name} AND local_id = ${id}
      ORDER BY exchange_ids.created_at, foreign_id LIMIT 1)`);
  return parts.length > 1 ? sql`coalesce(${sql.join(parts, ', ')})` : parts[0]!;
}

/** Rows that were written before a restore keep the install id of then. */
function derivedIdentity(db: Database, table: string, id: Sql): Sql {
  const former = db.all<{ installId: string; lastId: number }>`
    SELECT install_id AS installId, last_id AS lastId FROM exchange_former_installs
    WHERE table_name = ${table} ORDER BY last_id, id`.map(
    ({ installId, lastId }) => sql`WHEN ${id} <= ${lastId} THEN ${installId}`,
  );
  const installId = sql`CASE ${sql.join(former, ' ')} WHEN true THEN ${readInstallId(db)} END`;
  return sql`${installId} || printf('%x', ${id})`;
}

/** The install id under which a row was written. */
export const installIdOfRow = (db: Database, table: string, id: number): string =>
  db.value<string>`SELECT coalesce(
    (SELECT install_id FROM exchange_former_installs WHERE table_name = ${table} AND last_id >= ${id}
      ORDER BY last_id, id LIMIT 1),
    (SELECT install_id FROM exchange_install))`!;

export const readInstallId = (db: Database): string =>
  db.value<string>`SELECT install_id FROM exchange_install`!;

const INSTALL_ID_DIGITS = 16;

/** The id that a row has in the database that wrote it. Undefined unless it came from one. */
export function originalIdOf(db: Database, table: string, id: number): number | undefined {
  const identity = db.value<string>`SELECT foreign_id FROM exchange_ids
    WHERE table_name = ${table} AND local_id = ${id} ORDER BY created_at, foreign_id LIMIT 1`;
  return identity ? Number.parseInt(identity.slice(INSTALL_ID_DIGITS), 16) : undefined;
}

export const isIdentity = (value: unknown): value is string =>
  typeof value === 'string' && /^[\da-f]{17,32}$/.test(value);

export interface LocalRow {
  id: number;
  stamp: string | null;
  matchedBy: 'uuid' | 'known' | 'own';
}

/**
 * Finds the row that an incoming identity names here, by its uuid, as it came before, or as one of this database's own.
 * With a natural key, an own row must still agree with it: see `lookupNaturalKey`.
 */
export function findByIdentity(
  db: Database,
  spec: ExchangeTableSpec,
  identity: string,
): LocalRow | undefined {
  const table = sql.named(spec.name);
  const find = (condition: Sql, matchedBy: LocalRow['matchedBy']): LocalRow | undefined => {
    const row = db.get<Omit<LocalRow, 'matchedBy'>>`
      SELECT id, ${stampOf(spec)} AS stamp FROM ${table} WHERE ${condition}`;
    return row && { ...row, matchedBy };
  };
  const uuid = spec.uuidColumn && normalizeUuidHex(identity);
  const ownId = ownRowId(db, spec.name, identity);
  return (
    (uuid ? find(sql`uuid = ${Buffer.from(uuid, 'hex')}`, 'uuid') : undefined) ??
    find(
      sql`id = (SELECT local_id FROM exchange_ids WHERE table_name = ${spec.name} AND foreign_id = ${identity})`,
      'known',
    ) ??
    (ownId ? find(sql`id = ${ownId}`, 'own') : undefined)
  );
}

/** A number that was given again after a restore belongs to the row that was written under the same install id. */
function ownRowId(db: Database, table: string, identity: string): number | null {
  const id = Number.parseInt(identity.slice(INSTALL_ID_DIGITS), 16);
  if (!Number.isSafeInteger(id) || id < 1) return null;
  return installIdOfRow(db, table, id) === identity.slice(0, INSTALL_ID_DIGITS) ? id : null;
}

/** Finds what a named type from elsewhere, with its id there, is called here. */
export function findSameType(
  db: Database,
  { name: table, standardIds = 0 }: ExchangeTableSpec,
  { id, name }: { id: number; name: string },
): number | undefined {
  const types = db.all<{ id: number; name: string }>`SELECT id, name FROM ${sql.named(table)} ORDER BY id`;
  if (id <= standardIds) return types.find((type) => type.id === id)?.id;
  const same = types.filter((type) => type.id > standardIds && fold(type.name).trim() === fold(name).trim());
  return (same.find((type) => type.id === id) ?? same[0])?.id;
}
