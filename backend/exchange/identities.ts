import { fold } from '#shared/text.ts';
import { type Database, listTableColumns, type Sql, sql } from '../core/database.ts';
import { normalizeUuidHex } from '../core/uuid.ts';
import { type ExchangeTableSpec, stampOf } from './catalogue.ts';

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
    /** Whether a row goes along. */
    readonly isSelected: (table: string, id: number) => boolean,
  ) {}

  /** Returns null for what is no row that goes along. */
  get(spec: Identified, id: unknown): string | null {
    if (!Number.isSafeInteger(id)) return null;
    const localId = id as number;
    const known = this.#known.get(spec.name) ?? new Map<number, string | null>();
    this.#known.set(spec.name, known);
    let identity = known.get(localId);
    if (identity === undefined) {
      if (!this.isSelected(spec.name, localId)) return null;
      identity = this.compute(spec, localId);
      known.set(localId, identity);
    }
    return identity;
  }

  /** The same without the check. */
  compute(spec: Identified, id: number): string | null {
    return (
      this.db.value<string>`
        SELECT ${identityOf(this.db, spec, sql`id`)} FROM (SELECT ${id} AS id)` ?? null
    );
  }
}

/** The identity of a row, whose id is given as an expression. */
export function identityOf(db: Database, { name, uuidColumn }: Identified, id: Sql): Sql {
  const recorded = sql`(SELECT foreign_id FROM exchange_ids
    WHERE table_name = ${name} AND local_id = ${id} ORDER BY exchange_ids.created_at, foreign_id LIMIT 1)`;
  const uuid = uuidColumn
    ? sql`(SELECT lower(hex(uuid)) FROM ${sql.named(name)} AS identified
        WHERE identified.id = ${id} AND length(uuid) = 16),`
    : sql.none;
  return sql`coalesce(${recorded}, ${uuid} ${derivedIdentity(db, name, id)})`;
}

function derivedIdentity(db: Database, table: string, id: Sql): Sql {
  const [present, ...former] = installsOf(db, table).reverse();
  const earlier = former
    .reverse()
    .map(({ installId, lastId }) => sql`WHEN ${id} <= ${lastId} THEN ${installId}`);
  const installId = earlier.length
    ? sql`CASE ${sql.join(earlier, ' ')} ELSE ${present!.installId} END`
    : sql`${present!.installId}`;
  return sql`${installId} || printf('%x', ${id})`;
}

interface Install {
  installId: string;
  /** The last row that was written under it. */
  lastId: number;
}

/** The install ids under which a table's rows were written, the present one last. */
function installsOf(db: Database, table: string): Install[] {
  const former = listTableColumns(db, 'exchange_former_installs').length
    ? db.all<Install>`SELECT install_id AS installId, last_id AS lastId FROM exchange_former_installs
        WHERE table_name = ${table} ORDER BY last_id, id`
    : [];
  return [...former, { installId: readInstallId(db), lastId: Number.MAX_SAFE_INTEGER }];
}

export const readInstallId = (db: Database): string =>
  db.value<string>`SELECT install_id FROM exchange_install`!;

const INSTALL_ID_DIGITS = 16;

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
  const installId = identity.slice(0, INSTALL_ID_DIGITS);
  const id = Number.parseInt(identity.slice(INSTALL_ID_DIGITS), 16);
  if (!Number.isSafeInteger(id) || id < 1) return null;
  return installsOf(db, table).find(({ lastId }) => id <= lastId)?.installId === installId ? id : null;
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
