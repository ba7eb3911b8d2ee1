import { groupBy } from '#shared/group-by.ts';
import { type Database, Sql, sql } from '../../core/database.ts';
import type { RowChange } from './changes.ts';
import { referencesOf } from './references.ts';
import { keyText, readRows, tablesOf } from './tables.ts';

/**
 * Of the rows that an import has written, those that must stay as they are: somebody has changed them since, a newer row
 * names them, or they belong together with such a row.
 */
export function findStaying(
  db: Database,
  changes: readonly RowChange[],
): Map<RowChange, 'changed' | 'in-use'> {
  const staying = new Map<RowChange, 'changed' | 'in-use'>();
  const present = new Set<RowChange>();
  for (const [table, ofTable] of groupBy(changes, (change) => change.table)) {
    const rows = readRows(
      db,
      table,
      ofTable.map(({ key }) => key),
    );
    for (const change of ofTable) {
      const text = rows.get(change.key) ?? null;
      if (text !== null) present.add(change);
      // A part of an undo that was cut off may have brought the row back already.
      if (text !== change.after && text !== change.before && (text !== null || change.before !== null))
        staying.set(change, 'changed');
    }
  }
  const added = changes.filter((change) => change.before === null && present.has(change));
  const keep = (change: RowChange) => {
    if (staying.has(change)) return;
    staying.set(change, 'in-use');
    for (const other of together.get(change) ?? []) keep(other);
  };
  const { together, named } = linksBetween(db, added);
  for (const change of [...staying.keys()]) for (const other of together.get(change) ?? []) keep(other);
  for (const change of named) keep(change);
  return staying;
}

/** Which of the rows stay together, and which are named by others. */
function linksBetween(db: Database, added: readonly RowChange[]) {
  const byTable = groupBy(added, ({ table }) => table.name);
  const find = (table: string) => new Map(byTable.get(table)?.map((change) => [change.key, change]));
  const tables = new Map(tablesOf(db).map((table) => [table.name, table]));
  const together = new Map<RowChange, RowChange[]>();
  const named = new Set<RowChange>();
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
  }
  return { together, named };
}
