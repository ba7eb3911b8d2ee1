/*
 * Draws a list as a sortable grid while keeping only the rows near the visible part in the DOM.
 * `DataTable` leaves the states of the request to `Answered` and passes the loaded rows to `Rows`,
 * which holds the sort order and the key of the chosen row. The rows go through `sort` to the
 * virtualizer, so every index here refers to the sorted array, not to the given one. Headings
 * change the order; keys and clicks move the choice.
 */
import { Paper } from '@mantine/core';
import { IconArrowDown, IconArrowUp } from '@tabler/icons-react';
import { useVirtualizer } from '@tanstack/react-virtual';
import { type KeyboardEvent, type MouseEvent, type ReactNode, useId, useMemo, useRef, useState } from 'react';
import { useTranslation } from 'react-i18next';
import classes from './data-table.module.css';
import { Answered, type Asked, Empty } from './states.tsx';

/**
 * Titles also serve as React keys, so they must differ within one table.
 */
export interface Column<Row> {
  title: string;
  /** What the column is sorted by, and what it shows unless `show` is given. Amounts are numbers. */
  value(row: Row): string | number | null | undefined;
  show?(row: Row): ReactNode;
  /** A CSS length; columns without one share the rest. */
  width?: string;
  /** "end" for amounts and counts. */
  align?: 'end';
}

interface Props<Row> {
  /** What the table lists, for those who hear it. */
  label: string;
  rows: Asked<readonly Row[]>;
  columns: readonly Column<Row>[];
  /**
   * Has to be unique and stable: it is the React key, and the chosen row is found again by it.
   */
  keyOf(row: Row): string | number;
  /** By a click or Enter. */
  onOpen?(row: Row): void;
  /** What stands in place of an empty list. */
  empty?: ReactNode;
}

/** A long list in columns. The arrow keys move through it, Enter opens a row, a column's title sorts by it. */
export function DataTable<Row>({ rows, empty, ...table }: Props<Row>) {
  const { t } = useTranslation();
  return (
    <Answered by={rows} empty={empty ?? <Empty>{t('ui.nothing', 'Rien à afficher.')}</Empty>}>
      {(data) => <Rows data={data} {...table} />}
    </Answered>
  );
}

/**
 * In pixels. Rows aren't measured, so the stylesheet has to give them this height, or the spacer
 * rows and the scroll position drift.
 */
const ROW_HEIGHT = 34;

interface Order {
  column: number;
  descending: boolean;
}

function Rows<Row>(props: Omit<Props<Row>, 'rows' | 'empty'> & { data: readonly Row[] }) {
  const { label, data, columns, keyOf, onOpen } = props;
  const { i18n } = useTranslation();
  const [order, setOrder] = useState<Order | null>(null);
  // A key rather than an index, so the same row stays chosen after sorting or reloading.
  const [chosen, setChosen] = useState<string | number | null>(null);
  const id = useId();
  const scroller = useRef<HTMLDivElement>(null);

  const sortedBy = order && columns[order.column];
  const sorted = useMemo(
    () => (sortedBy ? sort(data, sortedBy.value, order.descending, i18n.language) : data),
    [data, order, i18n.language],
  );
  // This is -1 while nothing is chosen or the chosen row has left the list.
  const index = sorted.findIndex((row) => keyOf(row) === chosen);
  const shown = useVirtualizer({
    count: sorted.length,
    getScrollElement: () => scroller.current,
    estimateSize: () => ROW_HEIGHT,
    scrollPaddingStart: ROW_HEIGHT,
    overscan: 12,
  });

  const choose = (wanted: number) => {
    // Steps past either end stop there: with 10 rows, 14 becomes 9 and -2 becomes 0. The list must
    // have at least one row.
    const next = Math.max(0, Math.min(sorted.length - 1, wanted));
    setChosen(keyOf(sorted[next]!));
    shown.scrollToIndex(next);
  };
  const onKeyDown = (event: KeyboardEvent) => {
    // Keys pressed on a heading's button bubble up to the table. They are left alone, so Enter
    // there sorts instead of opening the chosen row.
    if (event.target !== event.currentTarget) return;
    // One row less than fits, to allow for the heading: a height of 374 gives 11 - 1 = 10.
    const page = Math.floor((scroller.current?.clientHeight ?? 0) / ROW_HEIGHT) - 1;
    const step = { ArrowDown: 1, ArrowUp: -1, PageDown: page, PageUp: -page }[event.key];
    // `??` lets the 0 of Home through. Other keys leave `goal` undefined. With nothing chosen,
    // ArrowDown leads from -1 to 0.
    const goal = { Home: 0, End: sorted.length - 1 }[event.key] ?? (step && index + step);
    if (goal !== undefined) choose(goal);
    else if (event.key === 'Enter' && sorted[index]) onOpen?.(sorted[index]);
    else return;
    // Reached only by keys handled above, which would otherwise scroll the container as well; Tab
    // and the rest keep their usual effect.
    event.preventDefault();
  };
  const onClick = (event: MouseEvent, row: Row) => {
    setChosen(keyOf(row));
    // A control inside a cell has its own action, so clicking it chooses the row without opening
    // it.
    if (!(event.target as Element).closest('button, a, input, label')) onOpen?.(row);
  };

  const items = shown.getVirtualItems();
  // Two empty rows stand in for what isn't rendered, which keeps the scrollbar true. With 1000
  // rows of 34 pixels and rows 100 to 130 rendered, `above` is 3400 and `below` is 34000 - 4454 =
  // 29546.
  const above = items[0]?.start ?? 0;
  const below = shown.getTotalSize() - (items.at(-1)?.end ?? 0);
  return (
    <Paper ref={scroller} className={classes.scroller} data-fills-page>
      <table
        // biome-ignore lint/a11y/noNoninteractiveElementToInteractiveRole: a table with a chosen row is a grid
        role="grid"
        className={classes.table}
        aria-label={label}
        aria-rowcount={sorted.length + 1}
        aria-activedescendant={index >= 0 ? `${id}-${index}` : undefined}
        tabIndex={0}
        onKeyDown={onKeyDown}
      >
        <colgroup>
          {columns.map(({ title, width }) => (
            <col key={title} style={{ width }} />
          ))}
        </colgroup>
        <thead>
          <tr aria-rowindex={1}>
            {columns.map(({ title, align }, column) => (
              <Heading
                key={title}
                title={title}
                align={align}
                column={column}
                order={order}
                onOrder={setOrder}
              />
            ))}
          </tr>
        </thead>
        <tbody>
          <tr aria-hidden style={{ height: above }} />
          {items.map(({ index: at }) => {
            const row = sorted[at]!;
            // `aria-rowindex` counts from 1 and the heading is row 1, so index 0 becomes 2. The
            // `id` must match the table's `aria-activedescendant`.
            return (
              <tr
                key={keyOf(row)}
                id={`${id}-${at}`}
                aria-rowindex={at + 2}
                aria-selected={at === index}
                data-opens={onOpen !== undefined}
                onClick={(event) => onClick(event, row)}
              >
                {columns.map(({ title, value, show = value, align }) => (
                  <td key={title} data-align={align}>
                    {show(row)}
                  </td>
                ))}
              </tr>
            );
          })}
          <tr aria-hidden style={{ height: below }} />
        </tbody>
      </table>
    </Paper>
  );
}

interface HeadingProps {
  title: string;
  align: 'end' | undefined;
  column: number;
  order: Order | null;
  onOrder(order: Order | null): void;
}

function Heading({ title, align, column, order, onOrder }: HeadingProps) {
  const direction = order?.column !== column ? undefined : order.descending ? 'descending' : 'ascending';
  const Arrow = { ascending: IconArrowUp, descending: IconArrowDown, none: null }[direction ?? 'none'];
  return (
    <th scope="col" aria-sort={direction}>
      <button type="button" data-align={align} onClick={() => onOrder(nextOrder(order, column))}>
        <span>{title}</span>
        {Arrow && <Arrow size={14} />}
      </button>
    </th>
  );
}

/** A second click turns the order round, a third gives back the list's own. */
function nextOrder(order: Order | null, column: number): Order | null {
  // Another column always starts ascending, whatever the direction of the previous one.
  if (order?.column !== column) return { column, descending: false };
  return order.descending ? null : { column, descending: true };
}

/** What has no value comes last in both directions. */
function sort<Row>(
  rows: readonly Row[],
  value: Column<Row>['value'],
  descending: boolean,
  language: string,
): Row[] {
  // Numbers inside texts compare by value, so "Lot 2" comes before "Lot 10"; case and accents make
  // no difference.
  const { compare } = new Intl.Collator(language, { numeric: true, sensitivity: 'base' });
  const direction = descending ? -1 : 1;
  // The first `map` makes a new array, so sorting doesn't touch the caller's rows, and `value`
  // runs once per row.
  return rows
    .map((row) => ({ row, by: value(row) ?? '' }))
    .sort((one, other) => {
      // `direction` is left out on purpose of this comparison, which keeps empty values last when
      // descending too. A 0 isn't empty.
      if (one.by === '' || other.by === '') return Number(one.by === '') - Number(other.by === '');
      if (typeof one.by === 'number' && typeof other.by === 'number') return direction * (one.by - other.by);
      return direction * compare(String(one.by), String(other.by));
    })
    .map(({ row }) => row);
}
