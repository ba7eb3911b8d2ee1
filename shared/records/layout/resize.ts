import { flexShare, type LayoutColumn, type LayoutSize, type PatientLayout } from './layout.ts';

/** A new height for one block, or for a group of blocks that share it. */
export interface BlockResize {
  items: number[];
  size: LayoutSize;
}

export interface ColumnResize {
  column: number;
  size: LayoutSize;
}

export function resizeColumns(layout: PatientLayout, changes: readonly ColumnResize[]): PatientLayout {
  const columns = layout.columns.map((column, index) => {
    const size = changes.find((change) => change.column === index)?.size;
    return size ? { ...column, width: size.value, unit: size.unit } : column;
  });
  return { ...layout, columns };
}

/** A share given to a group is split among its blocks in proportion to their previous shares. */
export function resizeColumnBlocks(
  layout: PatientLayout,
  columnIndex: number,
  changes: readonly BlockResize[],
): PatientLayout {
  const columns = layout.columns.map((column, index) =>
    index === columnIndex ? changes.reduce(resizeBlocks, column) : column,
  );
  return { ...layout, columns };
}

function resizeBlocks(column: LayoutColumn, { items: listed, size }: BlockResize): LayoutColumn {
  const total = column.items.reduce((sum, item, at) => sum + (listed.includes(at) ? flexShare(item) : 0), 0);
  const items = column.items.map((item, index) => {
    if (!listed.includes(index)) return item;
    if (size.unit === 'px') return { ...item, height: size.value, unit: size.unit };
    const share = flexShare(item);
    return share > 0 ? { ...item, height: roundShare((share * size.value) / total) } : item;
  });
  return { ...column, items };
}

/** One decimal, so that repeated drags don't pile up fractions. Never 0: such a block would be dropped. */
export const roundShare = (share: number): number => Math.max(0.1, Math.round(share * 10) / 10);
