import { groupBy, groupsOf } from '#shared/group-by.ts';
import { type Database, Sql, sql } from '../../core/database.ts';
import { bookedPatients } from './booked-patients.ts';
import { atOnce, type RowChange } from './changes.ts';
import { referencesOf } from './references.ts';
import { keyText, readRows, tablesOf } from './tables.ts';

/** The rows that must stay as they are, and why. */
export type Staying = Map<RowChange, 'changed' | 'in-use'>;

const PIECE = 500;

/**
 * Of the rows that an import has written, those that must stay as they are: somebody has changed them since, a newer row
 * names them, or they belong together with such a row.
 */
export function* searchStaying(db: Database, changes: readonly RowChange[]): Generator<undefined, Staying> {
  const staying: Staying = new Map();
  const present = new Set<RowChange>();
  for (let first = 0; first < changes.length; first += PIECE) {
    const piece = changes.slice(first, first + PIECE);
    for (const [change, text] of textsOf(db, piece)) {
      if (text !== null) present.add(change);
      if (isChanged(change, text)) staying.set(change, 'changed');
    }
    yield;
  }
  const added = changes.filter((change) => change.before === null && present.has(change));
  const { together, named } = yield* findLinks(db, added);
  const keep = (change: RowChange) => {
    if (staying.has(change)) return;
    staying.set(change, 'in-use');
    for (const other of together.get(change) ?? []) keep(other);
  };
  for (const change of [...staying.keys()]) for (const other of together.get(change) ?? []) keep(other);
  for (const change of named) keep(change);
  return staying;
}

/** The same at once, for a few rows. */
export const findStaying = (db: Database, changes: readonly RowChange[]): Staying =>
  atOnce(searchStaying(db, changes));

/** Those that somebody has changed since. */
export const findChanged = (db: Database, changes: readonly RowChange[]): RowChange[] =>
  textsOf(db, changes).flatMap(([change, text]) => (isChanged(change, text) ? [change] : []));

/** The rows as they are now; null for one that is gone. */
const textsOf = (db: Database, changes: readonly RowChange[]): [RowChange, string | null][] =>
  groupsOf(changes, ({ table }) => table).flatMap((ofTable) => {
    const keys = ofTable.map(({ key }) => key);
    const rows = readRows(db, ofTable[0].table, keys);
    return ofTable.map((change): [RowChange, string | null] => [change, rows.get(change.key) ?? null]);
  });

/** An undo that was cut off may have brought the row back already. */
const isChanged = ({ before, after }: RowChange, text: string | null): boolean =>
  text !== after && text !== before;

/** Which of the rows stay together, and which are named by others. */
function* findLinks(db: Database, added: readonly RowChange[]) {
  const byTable = groupBy(added, ({ table }) => table.name);
  const find = (table: string) => new Map(byTable.get(table)?.map((change) => [change.key, change]));
  const tables = new Map(tablesOf(db).map((table) => [table.name, table]));
  const together = new Map<RowChange, RowChange[]>();
  const named = new Set<RowChange>();
  const patients = find('patients');
  if (patients.size)
    for (const id of bookedPatients(db)) {
      const booked = patients.get(id);
      if (booked) named.add(booked);
    }
  const link = (one: RowChange, other: RowChange) => together.set(one, [...(together.get(one) ?? []), other]);
  for (const { from, column, to, isPart, where = sql.none } of referencesOf(db)) {
    const targets = find(to);
    const table = tables.get(from);
    if (!targets.size || !table) continue;
    const key = new Sql(keyText(table, 'stored'), []);
    const sources = find(from);
    const rows = db.all<{ key: string | number; target: number }>`
      SELECT ${key} AS key, ${sql.named(column)} AS target FROM ${sql.named(from)} AS stored
      WHERE ${sql.named(column)} IN ${sql.list([...targets.keys()])} ${where}`;
    for (const row of rows) {
      const [source, target] = [sources.get(row.key), targets.get(row.target)];
      if (!target) continue;
      if (!source) named.add(target);
      else {
        link(source, target);
        if (isPart) link(target, source);
      }
    }
    yield;
  }
  return { together, named };
}
