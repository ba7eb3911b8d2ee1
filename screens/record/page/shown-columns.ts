import type { LayoutColumn } from '#shared/records/layout/layout.ts';

interface Sized {
  column: Pick<LayoutColumn, 'width' | 'unit'>;
}

/** In pixels. A narrower column cuts its labels and the axes of its charts. */
const LEAST_WIDTH = 240;

/**
 * Returns the columns that stay readable beside the open forms. The last ones give their place first, but never one that
 * `isNeeded`.
 */
export function columnsBesideForms<Column extends Sized>(
  columns: readonly Column[],
  room: number,
  isNeeded: (column: Column) => boolean,
): readonly Column[] {
  const leaving = narrowest(columns, room) < LEAST_WIDTH ? columns.findLast((each) => !isNeeded(each)) : null;
  if (!leaving) return columns;
  return columnsBesideForms(
    columns.filter((each) => each !== leaving),
    room,
    isNeeded,
  );
}

function narrowest(columns: readonly Sized[], room: number): number {
  const [pixels = 0, shares = 0] = (['px', '%'] as const).map((unit) =>
    columns.reduce((sum, { column }) => sum + (column.unit === unit ? column.width : 0), 0),
  );
  // Columns in pixels keep their width while there is room.
  if (!shares) return pixels <= room ? Infinity : room / columns.length;
  const least = Math.min(...columns.flatMap(({ column: { unit, width } }) => (unit === '%' ? width : [])));
  return ((room - pixels) * least) / shares;
}
