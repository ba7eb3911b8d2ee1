import { hash } from 'node:crypto';
import { asObject, isObject, parseJson } from '#shared/json.ts';
import { type Database, type Sql, sql } from '../core/database.ts';
import { medicineName, registryJoins } from '../reference/reference.ts';
import { type Author, findAuthors } from './authors.ts';
import type { ExchangeCatalog, ExchangeTableSpec } from './catalogue.ts';
import { stampOf } from './catalogue.ts';
import { encodeValue } from './content.ts';
import { type ExchangeIdResolver, identityOf } from './identities.ts';
import { findAsReceived, type RowOrigin } from './received-rows.ts';

/** One row, as a line of a table's entry. */
export interface ExchangeRecord {
  rid: string;
  stamp: string | null;
  uuid?: string;
  /** The id of a named type, or of a row whose id is printed; see `standardIds` and `printedIds`. */
  number?: number;
  /** The row came by an import, and nobody changed it since. */
  received?: RowOrigin;
  /** Another doctor than the sender wrote it. */
  author?: Author;
  /** The values, with bytes as `encodeValue` gives them. */
  columns: Record<string, unknown>;
  /** The identities of the rows that the columns name. */
  refs?: Record<string, string | null>;
  instruction?: MedicationInstruction | null;
  /** What the product of the instruction is called there. Another list may not have it. */
  product?: string;
  /** JSON values with identities in place of ids. */
  jsonRefs?: Record<string, unknown>;
}

export interface MedicationInstruction {
  esante_id: number | null;
  cns_id: number | null;
  extra_name: string | null;
  instructions: string | null;
  num: number | null;
}

export interface SerializedRow {
  /** The row's id here, which means nothing elsewhere. */
  id: number;
  rid: string;
  /** The record as JSON. */
  line: string;
  /** Half the digest of what the row says. Its identity and its time of change are no part of that. */
  hash: string;
}

/** Some hold the text of a whole document. */
const ROWS_AT_ONCE = 250;

/** Yields the records of the given rows piece by piece, each after those of the same table that it points to. */
export function* serializeExchangeTable(
  db: Database,
  catalog: ExchangeCatalog,
  spec: ExchangeTableSpec,
  ids: readonly number[],
  resolver: ExchangeIdResolver,
): Generator<SerializedRow[]> {
  const select = selectOf(db, catalog, spec, resolver);
  const serialize = rowSerializer(db, catalog, spec, resolver);
  const ordered = inOrderOfSelfReferences(db, spec, ids);
  for (let at = 0; at < ordered.length; at += ROWS_AT_ONCE) {
    const wanted = ordered.slice(at, at + ROWS_AT_ONCE);
    const rows = db.all<Row>`${select} WHERE source.id IN ${sql.list(wanted)} ORDER BY source.id`;
    const byId = new Map(rows.map((row) => [row.exchange_id, row]));
    const asReceived = findAsReceived(
      db,
      catalog,
      spec,
      rows.map(({ exchange_id: id, exchange_rid: rid }) => ({ id, rid })),
    );
    const authors = findAuthors(db, spec.name, wanted);
    yield wanted
      .flatMap((id) => byId.get(id) ?? [])
      .map((row) => serialize(row, asReceived.get(row.exchange_id), authors.get(row.exchange_id)));
  }
}

type Row = Record<string, unknown> & {
  exchange_id: number;
  exchange_rid: string;
  exchange_stamp: string | null;
  exchange_uuid?: string;
};

/** Those that hold no ids, which each database has of its own. */
export function plainColumns(spec: ExchangeTableSpec): string[] {
  const other = new Set([
    ...spec.skipColumns,
    ...spec.doctorColumns,
    ...spec.refs.map(({ column }) => column),
    spec.instructionColumn,
    spec.jsonRefKeys?.column,
    spec.jsonRefList?.column,
    spec.uuidColumn && 'uuid',
  ]);
  return spec.allColumns.filter((column) => !other.has(column));
}

function selectOf(
  db: Database,
  catalog: ExchangeCatalog,
  spec: ExchangeTableSpec,
  resolver: ExchangeIdResolver,
): Sql {
  const raw = [spec.instructionColumn, spec.jsonRefKeys?.column, spec.jsonRefList?.column];
  const columns = [
    sql`source.id AS exchange_id`,
    sql`${identityOf(db, spec, sql`source.id`)} AS exchange_rid`,
    sql`${stampOf(spec)} AS exchange_stamp`,
    ...(spec.uuidColumn ? [sql`lower(hex(uuid)) AS exchange_uuid`] : []),
    ...[...plainColumns(spec), ...raw.filter((column) => column !== undefined)].map(sql.named),
    ...spec.refs.map(({ column, table }) => {
      const target = catalog.find(({ name }) => name === table)!;
      return sql`${resolver.ofSelected(target, sql`source.${sql.named(column)}`)} AS ${sql.named(column)}`;
    }),
  ];
  return sql`SELECT ${sql.join(columns, ', ')} FROM ${sql.named(spec.name)} AS source`;
}

function rowSerializer(
  db: Database,
  catalog: ExchangeCatalog,
  spec: ExchangeTableSpec,
  resolver: ExchangeIdResolver,
): (row: Row, received?: RowOrigin, author?: Author) => SerializedRow {
  const plain = plainColumns(spec);
  const { refs, instructionColumn, jsonRefKeys, jsonRefList, jsonRefFields = [] } = spec;
  const specOf = (table: string) => catalog.find(({ name }) => name === table)!;
  const medicines = new Map<unknown, Pick<ExchangeRecord, 'instruction' | 'product'>>();
  const medicineOf = (id: unknown) => {
    const known = medicines.get(id);
    if (known) return known;
    const instruction = readMedicationInstruction(db, id);
    const product = instruction && !instruction.extra_name ? readProductName(db, instruction) : undefined;
    const medicine = { instruction, product: product ?? undefined };
    medicines.set(id, medicine);
    return medicine;
  };

  return (row, received, author) => {
    const columns = Object.fromEntries(plain.map((column) => [column, encodeValue(row[column])]));
    const jsonRefs: Record<string, unknown> = {};
    if (jsonRefKeys) {
      const { column, table } = jsonRefKeys;
      jsonRefs[column] = withIdentityKeys(row[column], (id) => resolver.get(specOf(table), id));
    }
    if (jsonRefList) {
      const list = parseJson(textOf(row[jsonRefList.column]));
      jsonRefs[jsonRefList.column] = Array.isArray(list)
        ? list.flatMap((id) => resolver.get(specOf(jsonRefList.table), id) ?? [])
        : null;
    }
    for (const { column, key, table } of jsonRefFields) {
      const value = parseJson(textOf(columns[column]));
      if (!isObject(value) || !(key in value)) continue;
      const { [key]: id, ...rest } = value;
      columns[column] = Object.keys(rest).length ? JSON.stringify(rest) : null;
      jsonRefs[column] = { ...asObject(jsonRefs[column]), [key]: resolver.get(specOf(table), id) };
    }
    const content: Omit<ExchangeRecord, 'rid' | 'stamp'> = { columns };
    if (refs.length)
      content.refs = Object.fromEntries(refs.map(({ column }) => [column, row[column] as string | null]));
    const { instruction, product } = instructionColumn ? medicineOf(row[instructionColumn]) : {};
    if (instructionColumn) content.instruction = instruction;
    if (Object.keys(jsonRefs).length) content.jsonRefs = jsonRefs;
    const said = JSON.stringify(content);
    const head: Omit<ExchangeRecord, 'columns'> = { rid: row.exchange_rid, stamp: row.exchange_stamp };
    if (row.exchange_uuid?.length === 32) head.uuid = row.exchange_uuid;
    if (spec.standardIds !== undefined || spec.printedIds) head.number = row.exchange_id;
    if (received) head.received = received;
    if (author) head.author = author;
    // A list that spells it otherwise makes no new version of the row.
    if (product) head.product = product;
    return {
      id: row.exchange_id,
      rid: row.exchange_rid,
      line: `${JSON.stringify(head).slice(0, -1)},${said.slice(1)}`,
      hash: hash('sha256', said).slice(0, 32),
    };
  };
}

const textOf = (value: unknown) => (typeof value === 'string' ? value : null);

/** Keys that name no row that goes along are marked, so that an import keeps them. What is no object stays as it is. */
function withIdentityKeys(stored: unknown, identityOf: (id: number) => string | null): unknown {
  const value = parseJson(textOf(stored));
  if (!isObject(value)) return encodeValue(stored);
  return Object.fromEntries(
    Object.entries(value).map(([key, member]) => [
      (/^\d+$/.test(key) && identityOf(Number(key))) || `$raw:${key}`,
      member,
    ]),
  );
}

/** A line of the list of medicines with its texts, since the list is each database's own. */
export const readMedicationInstruction = (db: Database, id: unknown): MedicationInstruction | null =>
  typeof id !== 'number'
    ? null
    : (db.get<MedicationInstruction>`
        SELECT medication.esante_id, medication.cns_id, extra.name AS extra_name, line.instructions, pair.num
        FROM medication_instructions AS pair
        LEFT JOIN medication_instructions_text AS line ON line.id = pair.instruction_text_id
        LEFT JOIN medications AS medication ON medication.id = pair.medication_id
        LEFT JOIN medications_extra_registry AS extra ON extra.id = medication.extra_id
        WHERE pair.id = ${id}` ?? null);

/** The name of a product and its package. Null if this database's list lacks one of them. */
export const readProductName = (
  db: Database,
  { esante_id, cns_id }: Pick<MedicationInstruction, 'esante_id' | 'cns_id'>,
): string | null =>
  db.value<string | null>`
    SELECT ${medicineName} FROM (SELECT ${esante_id} AS esante_id, ${cns_id} AS cns_id, NULL AS extra_id) AS medication
    ${registryJoins} WHERE medication.cns_id IS NULL OR pack.id IS NOT NULL` ?? null;

/** An import can only fill in a row of the same table that came before. */
function inOrderOfSelfReferences(
  db: Database,
  { name, refs }: ExchangeTableSpec,
  ids: readonly number[],
): readonly number[] {
  const own = refs.filter(({ table }) => table === name);
  if (!own.length) return ids;
  const columns = sql.join(
    own.map(({ column }) => sql.named(column)),
    ', ',
  );
  const isPointing = sql`coalesce(${columns}, NULL) IS NOT NULL`;
  const targets = new Map(
    db.all<{ id: number }>`SELECT id, ${columns} FROM ${sql.named(name)} WHERE ${isPointing}`.map((row) => [
      row.id,
      own.map(({ column }) => (row as Record<string, unknown>)[column] as number | null),
    ]),
  );
  const chosen = new Set(ids);
  const ordered = new Set<number>();
  const visit = (id: number, path: ReadonlySet<number>) => {
    if (ordered.has(id) || path.has(id) || !chosen.has(id)) return;
    for (const target of targets.get(id) ?? []) if (target !== null) visit(target, new Set([...path, id]));
    ordered.add(id);
  };
  for (const id of ids) visit(id, new Set());
  return [...ordered];
}
