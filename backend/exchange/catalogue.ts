import { type Database, Sql, sql } from '../core/database.ts';
import { extensionsOf } from '../core/feature.ts';
import { type ExchangedTable, type ExchangeTable, exchangeTables } from '../db/exchange-tables.ts';

/** What the manifests and the schema say about one table. Plain data, which a worker can be given. */
export interface ExchangeTableSpec
  extends Omit<ExchangedTable, 'table' | 'refs' | 'ownedBy' | 'followParent'> {
  name: string;
  /** "config" goes along only with the category "settings", and whole. */
  kind: 'data' | 'config';
  /** Every column of the table but `id`. */
  allColumns: readonly string[];
  /** Columns that need a value. */
  required: readonly string[];
  refs: readonly Reference[];
  /** The table holds the lines of a document of `table`. */
  ownedBy?: Reference;
  followParent?: Reference;
  /** A row with a value there is deleted. */
  deletedColumns: readonly string[];
  stampColumns: readonly string[];
  skipColumns: readonly string[];
  /** `uuid` holds the 16 bytes that identify a row in every database. */
  uuidColumn: boolean;
  /** `uuid` is a document's own, as text, and stays with it. */
  documentUuidColumn: boolean;
  requiresUuid: boolean;
  /** They hold the id of the database's own doctor. */
  doctorColumns: readonly string[];
  /** It holds a line of the list of medicines, which travels with its texts. */
  instructionColumn?: string;
}

interface Reference {
  column: string;
  table: string;
}

/** The exchanged tables, each after those that it points to. */
export type ExchangeCatalog = readonly ExchangeTableSpec[];

export const declaredTables = (): ExchangeTable[] => extensionsOf(exchangeTables);

/** Tables that this database doesn't have are left out. */
export function readCatalog(db: Database, declared: readonly ExchangeTable[]): ExchangeCatalog {
  const specs = declared.flatMap((table) => ('leftOut' in table ? [] : (specOf(db, table) ?? [])));
  return inOrderOfReferences(specs);
}

/** An import's group of rows, and how a document went to the CNS from here. */
const isOwnAffair = (column: string) => column === 'batch_id' || column.startsWith('cns_send_');

function specOf(db: Database, declared: ExchangedTable): ExchangeTableSpec | undefined {
  const { table: name, refs = {}, ownedBy, followParent, skipColumns = [], where, ...rest } = declared;
  const columns = db.all<{ name: string; type: string; isRequired: number }>`
    SELECT name, type, "notnull" AND dflt_value IS NULL AS isRequired FROM pragma_table_info(${name}, 'main')`;
  if (!columns.length) return undefined;
  const all = columns.map((column) => column.name).filter((column) => column !== 'id');
  const present = (names: readonly string[]) => names.filter((column) => all.includes(column));
  const uuidType = columns.find((column) => column.name === 'uuid')?.type;
  const references = Object.entries({
    ...(all.includes('patient_id') && { patient_id: 'patients' }),
    ...Object.fromEntries(foreignKeys(db, name).map(({ column, table }) => [column, table])),
    ...refs,
  }).map(([column, table]) => ({ column, table }));
  const referenceOf = (column: string | undefined) => references.find((ref) => ref.column === column);
  return {
    ...rest,
    name,
    // Without its class, as it is after its way to a worker.
    where: where && new Sql(where.text, where.values),
    kind: rest.category === 'settings' ? 'config' : 'data',
    allColumns: all,
    required: columns.filter(({ isRequired }) => isRequired).map((column) => column.name),
    refs: references,
    ownedBy: referenceOf(ownedBy),
    followParent: referenceOf(followParent),
    deletedColumns: present(['deleted_at', 'fully_deleted_at']),
    stampColumns: present(rest.stampColumns ?? ['updated_at', 'deleted_at', 'created_at']),
    skipColumns: all.filter((column) => skipColumns.includes(column) || isOwnAffair(column)),
    uuidColumn: uuidType === 'BLOB',
    documentUuidColumn: uuidType === 'TEXT',
    requiresUuid: name === 'files',
    doctorColumns: present(['doctor_id']),
    instructionColumn: present(['medication_instruction_id'])[0],
  };
}

const foreignKeys = (db: Database, name: string) =>
  db.all<Reference>`SELECT "from" AS "column", "table" FROM pragma_foreign_key_list(${name})`;

/** JSON fields may point in circles: an import fills them in at its end. */
function inOrderOfReferences(specs: readonly ExchangeTableSpec[]): ExchangeTableSpec[] {
  const ordered = new Set<ExchangeTableSpec>();
  const visit = (spec: ExchangeTableSpec, path: readonly ExchangeTableSpec[]) => {
    if (ordered.has(spec) || spec === path.at(-1)) return;
    if (path.includes(spec))
      throw new Error(`the exchanged table ${spec.name} points to itself by way of others`);
    for (const { table } of pointers(spec)) {
      const target = specs.find(({ name }) => name === table);
      if (!target) throw new Error(`${spec.name} points to ${table}, which isn't exchanged`);
      visit(target, [...path, spec]);
    }
    ordered.add(spec);
  };
  for (const spec of specs) visit(spec, []);
  return [...ordered];
}

const pointers = ({ refs, jsonRefKeys, jsonRefList }: ExchangeTableSpec) =>
  [...refs, jsonRefKeys, jsonRefList].filter((reference) => reference !== undefined);

/** The rows that may leave: live ones of live patients and documents. */
export function liveRowConditions(spec: ExchangeTableSpec, catalog: ExchangeCatalog): Sql {
  const conditions = spec.deletedColumns.map((column) => sql`${sql.named(column)} IS NULL`);
  if (spec.where) conditions.push(sql`(${spec.where})`);
  const parents = [
    spec.refs.find(({ table, column }) => column === 'patient_id' && table === 'patients'),
    spec.ownedBy,
  ];
  for (const { column, table } of parents.filter((parent) => parent !== undefined)) {
    const parent = catalog.find(({ name }) => name === table)!;
    const isLive = sql`${sql.named(column)} IN
      (SELECT id FROM ${sql.named(table)} WHERE ${liveRowConditions(parent, catalog)})`;
    const mayBeNobodys = table === 'patients' && !spec.required.includes(column);
    conditions.push(mayBeNobodys ? sql`(${sql.named(column)} IS NULL OR ${isLive})` : isLive);
  }
  if (spec.ownedBy) conditions.push(isWholeLine(spec));
  if (spec.requiresUuid) conditions.push(sql`length(uuid) = 16`);
  return conditions.length ? sql.join(conditions, ' AND ') : sql`1`;
}

/** A line whose medicine or analysis is gone can't be stored elsewhere, and would keep its whole document out. */
export function isWholeLine({ refs, required, instructionColumn }: ExchangeTableSpec): Sql {
  const medicine = instructionColumn && { column: instructionColumn, table: 'medication_instructions' };
  const needed = [...refs, ...(medicine ? [medicine] : [])].filter(({ column }) => required.includes(column));
  const conditions = needed.map(
    ({ column, table }) => sql`${sql.named(column)} IN (SELECT id FROM ${sql.named(table)})`,
  );
  return sql.join([sql`true`, ...conditions], ' AND ');
}

/** When a row last changed, as "YYYY-MM-DD HH:mm:ss" in UTC, or null: the latest of its columns. */
export function stampOf({ stampColumns, localTimes = [] }: ExchangeTableSpec): Sql {
  const times = stampColumns.map((column) =>
    localTimes.includes(column)
      ? sql`coalesce(datetime(${sql.named(column)}, 'utc'), '')`
      : sql`coalesce(datetime(${sql.named(column)}), '')`,
  );
  // With a single argument, max() would be the aggregate.
  return times.length ? sql`nullif(max(${sql.join(times, ', ')}, ''), '')` : sql`NULL`;
}
