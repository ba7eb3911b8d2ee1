import { type Database, sql } from '../core/database.ts';

/** A table of lines that each point to their parent and to one item. */
export interface LineTable {
  table: string;
  parentColumn: string;
  itemColumn: string;
}

/** Replaces a parent's lines with these items, in order, all or nothing. Empty ids are skipped. */
export function replaceLines(
  db: Database,
  { table, parentColumn, itemColumn }: LineTable,
  parentId: number,
  itemIds: readonly (number | null | undefined)[],
): void {
  const [lines, parent, item] = [table, parentColumn, itemColumn].map(sql.named);
  db.transaction(() => {
    db.run`DELETE FROM ${lines} WHERE ${parent} = ${parentId}`;
    for (const id of itemIds)
      if (id) db.run`INSERT INTO ${lines} (${parent}, ${item}) VALUES (${parentId}, ${id})`;
  });
}
