import { type CSSProperties, type PointerEvent, useLayoutEffect, useRef, useState } from 'react';
import { useTranslation } from 'react-i18next';
import { flexShare, type LayoutColumn, type PatientLayout } from '#shared/records/layout/layout.ts';
import {
  type Measured,
  moveBorder,
  resizeColumnBlocks,
  resizeColumns,
} from '#shared/records/layout/resize.ts';
import { useInstallation } from '../../shell/context.ts';
import { canAccess } from '../../shell/page.ts';
import { trackPointerDrag } from './pointer-drag.ts';
import { useLayoutChange } from './record-layout.ts';
import classes from './resize-handles.module.css';

const MIN_COLUMN_WIDTH = 240;
const MIN_BLOCK_HEIGHT = 80;

/**
 * The handles go inside a positioned element with `data-layout-column={column}`, whose blocks carry their index as
 * `data-layout-items`. They redraw the page during a drag and store the layout at its end.
 */
interface Props {
  layout: PatientLayout;
  /** The column's index in the layout. */
  column: number;
}

/** Drags the border between a column and the next one on screen. */
export function ColumnResizeHandle({ layout, column }: Props) {
  const { t } = useTranslation();
  const start = (handle: HTMLElement) => {
    const row = handle.closest('[data-layout-column]')?.parentElement;
    const columns = [...(row?.querySelectorAll<HTMLElement>('[data-layout-column]') ?? [])].flatMap(
      (element) => {
        const index = Number(element.dataset.layoutColumn);
        const stored = layout.columns[index];
        return stored
          ? { index, pixels: element.offsetWidth, size: { value: stored.width, unit: stored.unit } }
          : [];
      },
    );
    const first = columns.findIndex(({ index }) => index === column);
    return (distance: number) => {
      const sizes = [...moveBorder(columns, first, distance, MIN_COLUMN_WIDTH)];
      return resizeColumns(
        layout,
        sizes.map(([at, size]) => ({ column: columns[at]?.index ?? -1, size })),
      );
    };
  };
  const title = t('patientLayoutBuilder.column.resizeHint', 'Glisser pour changer la largeur des colonnes');
  return <Handle axis="x" title={title} start={start} />;
}

/** Drags the borders between the blocks of a column. */
export function BlockResizeHandles({ layout, column }: Props) {
  const { t } = useTranslation();
  const anchor = useRef<HTMLSpanElement>(null);
  const [tops, setTops] = useState<string[]>([]);
  const stored = layout.columns[column];
  const measure = () => measureBlocks(anchor.current?.parentElement, stored);

  useLayoutEffect(() => {
    const element = anchor.current?.parentElement;
    if (!element) return;
    const sizes = new ResizeObserver(() => {
      const found = measureBlocks(element, stored).map(({ handle }) => handle);
      found.pop();
      setTops((before) => (before.join() === found.join() ? before : found));
    });
    for (const each of [element, ...element.querySelectorAll('[data-layout-items]')]) sizes.observe(each);
    return () => sizes.disconnect();
  }, [stored]);

  const start = (first: number) => {
    const blocks = measure();
    return (distance: number) => {
      const sizes = [...moveBorder(blocks, first, distance, MIN_BLOCK_HEIGHT)];
      return resizeColumnBlocks(
        layout,
        column,
        sizes.map(([at, size]) => ({ items: [blocks[at]?.index ?? -1], size })),
      );
    };
  };
  const title = t(
    'patientLayoutBuilder.column.resizeBlocksHint',
    'Glisser pour changer la hauteur des blocs',
  );
  return (
    <span ref={anchor} className={classes.anchor}>
      {tops.map((top, first) => (
        <Handle key={first} axis="y" title={title} style={{ top }} start={() => start(first)} />
      ))}
    </span>
  );
}

/** The blocks that can be resized, from top to bottom. Those that take their content's height are left out. */
function measureBlocks(
  element: HTMLElement | null | undefined,
  column: LayoutColumn | undefined,
): (Measured & { index: number; handle: string })[] {
  if (!element || !column) return [];
  const origin = element.getBoundingClientRect().top - element.scrollTop;
  return [...element.querySelectorAll<HTMLElement>('[data-layout-items]')].flatMap((block) => {
    const index = Number(block.dataset.layoutItems);
    const item = column.items[index];
    const { height } = block.getBoundingClientRect();
    const isGroup = block.querySelector('[data-layout-items]') !== null;
    if (block.querySelector(':scope > [data-fits-content]')) return [];
    if (!item || isGroup || height === 0 || (item.unit === '%' && flexShare(item) === 0)) return [];
    // A pinned block would cover the handle on its upper border.
    const lift = block.nextElementSibling?.matches('[data-pinned][data-joined]') ? 'var(--size)' : '0px';
    return {
      index,
      pixels: height,
      handle: `calc(${bottomOf(block) - origin}px - ${lift})`,
      size: { value: item.height, unit: item.unit },
    };
  });
}

/** A pinned block's own place may lie below the one where it is seen. */
function bottomOf(block: HTMLElement): number {
  const { height, bottom } = block.getBoundingClientRect();
  const above = block.dataset.pinned === undefined ? null : block.previousElementSibling;
  if (!above) return bottom;
  return above.getBoundingClientRect().bottom + Number.parseFloat(getComputedStyle(block).marginTop) + height;
}

/** Pointer only: a tab stop between every two fields would be in the way, and the builder sets sizes by keyboard. */
function Handle({
  axis,
  start,
  ...look
}: {
  axis: 'x' | 'y';
  title: string;
  style?: CSSProperties;
  /** Measures the page and returns the layout for each distance of the drag. */
  start(handle: HTMLElement): (distance: number) => PatientLayout;
}) {
  const { show, save } = useLayoutChange();
  const [isDragging, setIsDragging] = useState(false);
  if (!canAccess({ needs: 'settings.access' }, useInstallation())) return null;
  const drag = (event: PointerEvent<HTMLElement>) => {
    // A finger scrolls the page.
    if (event.button !== 0 || event.pointerType === 'touch') return;
    event.preventDefault();
    const layoutAt = start(event.currentTarget);
    let result: PatientLayout | undefined;
    setIsDragging(true);
    const move = (distance: number) => {
      if (!result && distance === 0) return;
      result = layoutAt(distance);
      show(result);
    };
    trackPointerDrag(event.currentTarget, event, axis, move, () => {
      setIsDragging(false);
      if (result) save(result);
    });
  };
  return (
    <span
      {...look}
      aria-hidden
      className={classes.handle}
      data-axis={axis}
      data-dragging={isDragging}
      onPointerDown={drag}
    />
  );
}
