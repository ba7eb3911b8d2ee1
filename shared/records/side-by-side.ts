import { alignLines } from './align-lines.ts';

export interface DiffCell {
  text: string;
  kind: 'unchanged' | 'removed' | 'added' | 'empty';
}

const empty: DiffCell = { text: '', kind: 'empty' };

/** Lays a line diff out in two columns. Removed lines face the lines that replaced them. */
export function pairDiffRows(before: readonly string[], after: readonly string[]): [DiffCell, DiffCell][] {
  const rows: [DiffCell, DiffCell][] = [];
  // The next row whose right side is still free.
  let open = 0;
  for (const pair of alignLines(before, after)) {
    if (pair.after === null) rows.push([{ text: before[pair.before]!, kind: 'removed' }, empty]);
    else if (pair.before === null) {
      rows[open] = [rows[open]?.[0] ?? empty, { text: after[pair.after]!, kind: 'added' }];
      open++;
    } else {
      const cell: DiffCell = { text: after[pair.after]!, kind: 'unchanged' };
      open = rows.push([cell, cell]);
    }
  }
  return rows;
}
