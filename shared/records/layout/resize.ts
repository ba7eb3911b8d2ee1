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
const roundShare = (share: number): number => Math.max(0.1, Math.round(share * 10) / 10);

/** A column or block as it is on screen, with its size in the layout. */
export interface Measured {
  pixels: number;
  size: LayoutSize;
}

/**
 * Moves the border between `all[first]` and the next element, and returns the new sizes by index. Neither goes below
 * `minimum`, or below its present size if that is already smaller.
 */
export function moveBorder(
  all: readonly Measured[],
  first: number,
  distance: number,
  minimum: number,
): Map<number, LayoutSize> {
  const [upper, lower] = [all[first], all[first + 1]];
  if (!upper || !lower) return new Map();
  const room = ({ pixels }: Measured) => Math.max(0, pixels - minimum);
  const moved = Math.min(Math.max(distance, -room(upper)), room(lower));
  if (upper.size.unit === '%' && lower.size.unit === '%') {
    const sum = upper.size.value + lower.size.value;
    const share = roundShare((sum * (upper.pixels + moved)) / (upper.pixels + lower.pixels));
    return new Map([
      [first, { value: share, unit: '%' }],
      [first + 1, { value: roundShare(sum - share), unit: '%' }],
    ]);
  }
  // A fixed size changes the room that all shares divide, so they are weighed anew to stay where they are.
  const pixels = all.map((each, at) => each.pixels + (at === first ? moved : at === first + 1 ? -moved : 0));
  const shared = all.filter(({ size }) => size.unit === '%');
  const sharePerPixel =
    sumOf(shared.map(({ size }) => size.value)) / sumOf(shared.map((each) => each.pixels));
  return new Map(
    all.flatMap(({ size: { unit } }, at): [number, LayoutSize][] => {
      const size = pixels[at] ?? 0;
      if (unit === '%') return [[at, { value: roundShare(size * sharePerPixel), unit }]];
      return at === first || at === first + 1 ? [[at, { value: Math.round(size), unit }]] : [];
    }),
  );
}

const sumOf = (numbers: number[]) => numbers.reduce((sum, number) => sum + number, 0);
