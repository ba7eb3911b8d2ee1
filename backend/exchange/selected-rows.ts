import { type Database, type Sql, sql } from '../core/database.ts';
import { type ExchangeCatalog, type ExchangeTableSpec, liveRowConditions } from './catalogue.ts';
import { identityOf } from './identities.ts';

/** Tells of rows, whose id is given as an expression, whether they go along. */
export interface RowSet {
  includes(table: string, id: Sql): Sql;
}

/** Every row that may leave. */
export const liveRows = (catalog: ExchangeCatalog): RowSet => ({
  includes(table, id) {
    const spec = catalog.find(({ name }) => name === table)!;
    return sql`${id} IN (SELECT id FROM ${sql.named(table)} WHERE ${liveRowConditions(spec, catalog)})`;
  },
});

/** The chosen rows, in a temporary table: also a connection that only reads has those. */
export class SelectedRows implements RowSet {
  constructor(
    readonly db: Database,
    readonly catalog: ExchangeCatalog,
  ) {
    db.script(`
      DROP TABLE IF EXISTS temp.exchange_selected;
      CREATE TEMP TABLE exchange_selected (table_name TEXT, id INTEGER, round INTEGER, PRIMARY KEY (table_name, id))
        WITHOUT ROWID;`);
  }

  /** Adds the live rows that meet the condition. Returns how many are new. */
  add(spec: ExchangeTableSpec, condition: Sql, round = 0): number {
    return this.db.run`
      INSERT OR IGNORE INTO exchange_selected (table_name, id, round)
      SELECT ${spec.name}, id, ${round} FROM ${sql.named(spec.name)}
      WHERE ${condition} AND ${liveRowConditions(spec, this.catalog)}`.changes;
  }

  includes(table: string, id: Sql): Sql {
    return sql`EXISTS (SELECT 1 FROM exchange_selected AS chosen WHERE table_name = ${table} AND chosen.id = ${id})`;
  }

  ids({ name }: ExchangeTableSpec): number[] {
    return this.db.all<{ id: number }>`
      SELECT id FROM exchange_selected WHERE table_name = ${name} ORDER BY id`.map(({ id }) => id);
  }

  /** By what other databases know the chosen rows. */
  identities(spec: ExchangeTableSpec): string[] {
    return this.db.all<{ identity: string }>`
      SELECT ${identityOf(this.db, spec, sql`chosen.id`)} AS identity FROM exchange_selected AS chosen
      WHERE chosen.table_name = ${spec.name} ORDER BY chosen.id`.map(({ identity }) => identity);
  }

  /**
   * Adds all that the rows point to, and the lines of the documents among them, whatever their category and date.
   * Starts with the rows of a round, and returns the number of the next one.
   */
  addPointedTo(round: number): number {
    const specOf = (table: string) => this.catalog.find(({ name }) => name === table)!;
    const isNew = ({ name }: ExchangeTableSpec, id: Sql) =>
      sql`${id} IN (SELECT id FROM exchange_selected WHERE table_name = ${name} AND round = ${round})`;
    let added = 0;
    for (const spec of this.catalog) {
      for (const { table, ids } of pointersOf(spec, isNew(spec, sql`source.id`)))
        added += this.add(specOf(table), sql`id IN (${ids})`, round + 1);
      for (const lines of this.catalog.filter(({ ownedBy }) => ownedBy?.table === spec.name))
        added += this.add(lines, isNew(spec, sql.named(lines.ownedBy!.column)), round + 1);
    }
    return added ? this.addPointedTo(round + 1) : round + 1;
  }
}

/** The ids that rows of `source` hold, by the table that they name. */
function pointersOf(spec: ExchangeTableSpec, condition: Sql): { table: string; ids: Sql }[] {
  const { refs, jsonRefKeys, jsonRefList, jsonRefFields = [] } = spec;
  const source = sql`${sql.named(spec.name)} AS source`;
  const members = (column: string, type: 'object' | 'array') =>
    sql`json_each(${jsonIn(column, type)}) AS member`;
  return [
    ...refs.map(({ column, table }) => ({
      table,
      ids: sql`SELECT source.${sql.named(column)} FROM ${source} WHERE ${condition}`,
    })),
    ...(jsonRefKeys
      ? [
          {
            table: jsonRefKeys.table,
            ids: sql`SELECT CAST(member.key AS INTEGER) FROM ${source}, ${members(jsonRefKeys.column, 'object')}
              WHERE ${condition} AND member.key NOT GLOB '*[^0-9]*'`,
          },
        ]
      : []),
    ...(jsonRefList
      ? [
          {
            table: jsonRefList.table,
            ids: sql`SELECT member.value FROM ${source}, ${members(jsonRefList.column, 'array')}
              WHERE ${condition} AND member.type = 'integer'`,
          },
        ]
      : []),
    ...jsonRefFields.map(({ column, key, table }) => ({
      table,
      ids: sql`SELECT ${jsonIn(column, 'object')} ->> ${key} FROM ${source} WHERE ${condition}`,
    })),
  ];
}

/** The column's JSON, or NULL if it holds something else. */
const jsonIn = (name: string, type: 'object' | 'array'): Sql => {
  const column = sql`source.${sql.named(name)}`;
  return sql`CASE WHEN json_valid(${column}) THEN CASE json_type(${column}) WHEN ${type} THEN ${column} END END`;
};
