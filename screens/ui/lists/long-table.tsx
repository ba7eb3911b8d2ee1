import { Checkbox, Highlight, Paper } from '@mantine/core';
import { IconArrowDown, IconArrowUp } from '@tabler/icons-react';
import {
  type CSSProperties,
  type KeyboardEvent,
  type MouseEvent,
  type ReactNode,
  useId,
  useLayoutEffect,
  useRef,
} from 'react';
import { useTranslation } from 'react-i18next';
import { errorText } from '../../data/refusals.ts';
import { type ColumnFilter, ColumnFilterButton } from './column-filter.tsx';
import classes from './long-table.module.css';
import { useVisibleRows } from './visible-rows.ts';

export type Key = string | number;

export interface TableColumn<Row> {
  title: string;
  show(row: Row): ReactNode;
  /** A CSS length; columns without one share the rest. */
  width?: string;
  /** "end" for amounts and counts. */
  align?: 'end';
  /** The column's footer, such as its sum. */
  foot?: ReactNode;
  /** Hides the column when the table is too narrow; "widest" columns go first. */
  room?: 'some' | 'medium' | 'wide' | 'wider' | 'widest';
  /** Names the row to a screen reader, as in a list of people; otherwise the first column does. */
  isName?: true;
  /** Its heading doesn't sort. */
  isUnsorted?: true;
  /** Gives the heading a filter, and highlights its matches. The owner of the rows narrows them. */
  filter?: ColumnFilter;
}

export interface Order {
  column: number;
  descending: boolean;
}

interface Props<Row> {
  /** The table's accessible name. */
  label: string;
  columns: readonly TableColumn<Row>[];
  /** The buttons or the menu of a row, in the last column, which stays in view. A click on them doesn't open the row. */
  actions?(row: Row): ReactNode;
  /** A CSS length; room for one icon by default. */
  actionsWidth?: string;
  /** The keys of all rows, in order. */
  keys: readonly Key[];
  /** A hook that returns the row at an index, which may still be loading. */
  useRow(index: number): { data?: Row; error?: Error | null };
  order: Order | null;
  onOrder(order: Order | null): void;
  /** The selected row. */
  chosen: Key | null;
  onChoose(key: Key): void;
  /** Called on a click or Enter. */
  onOpen?(key: Key): void;
  /** The rows that are marked for a bulk action. */
  marked?: ReadonlySet<Key>;
  onMark?(marked: ReadonlySet<Key>): void;
  /** Called in place of `onMark` by the heading's box and Ctrl+A, for lists where these leave some rows out. */
  onMarkAll?(): void;
  /** Identifies the list: the table scrolls to its top when this changes. */
  list?: string;
  /** A CSS length. Below it, the table scrolls sideways. */
  minWidth?: string;
}

const ROW_HEIGHT = 34;

/** Rows are fetched in pages of a hundred, so that a row's neighbours are already cached. */
export function keysAround<Of extends Key>(keys: readonly Of[], index: number): Of[] {
  const start = index - (index % 100);
  return keys.slice(start, start + 100);
}

/**
 * A virtual table of any length, which fetches only the visible rows. The arrow keys move through it, Enter opens a
 * row, the space bar marks it, and a column's title sorts by it.
 */
export function LongTable<Row>(props: Props<Row>) {
  const { label, columns, actions, keys, useRow, order, onOrder, chosen, onChoose, onOpen, marked, onMark } =
    props;
  const id = useId();
  const scroller = useRef<HTMLDivElement>(null);
  /** Where a marked range begins. */
  const anchor = useRef(0);
  const index = chosen === null ? -1 : keys.indexOf(chosen);
  /** The selected row's last index: if it leaves the list, the arrow keys continue from there. */
  const place = useRef(-1);
  if (index >= 0) place.current = index;
  const hasFoot = columns.some(({ foot }) => foot !== undefined);
  const shown = useVisibleRows(scroller, keys.length, ROW_HEIGHT);
  useLayoutEffect(() => {
    // Coming back to the page scrolls to the row that was selected.
    scroller.current?.scrollTo({ top: Math.max(0, index - 5) * ROW_HEIGHT });
    if (index < 0) place.current = -1;
  }, [props.list]);

  /** Scrolls no further than to bring it between the headings and the footer, which stay in view. */
  const showRow = (at: number) => {
    const element = scroller.current!;
    const lowest = at * ROW_HEIGHT;
    const highest = lowest + ROW_HEIGHT * (hasFoot ? 3 : 2) - element.clientHeight;
    element.scrollTo({ top: Math.min(lowest, Math.max(highest, element.scrollTop)) });
  };
  const range = (to: number) => keys.slice(Math.min(anchor.current, to), Math.max(anchor.current, to) + 1);
  const choose = (wanted: number, extend: boolean) => {
    const next = Math.max(0, Math.min(keys.length - 1, wanted));
    if (extend) onMark?.(new Set(range(next)));
    else anchor.current = next;
    onChoose(keys[next]!);
    showRow(next);
  };
  const toggle = (at: number, extend = false) => {
    if (!marked || at < 0) return;
    const next = new Set(marked);
    if (extend) for (const key of range(at)) next.add(key);
    else if (!next.delete(keys[at]!)) next.add(keys[at]!);
    anchor.current = at;
    onMark?.(next);
  };
  const toggleAll = props.onMarkAll ?? (() => onMark?.(new Set(marked?.size === keys.length ? [] : keys)));

  const onKeyDown = (event: KeyboardEvent) => {
    if (event.target !== event.currentTarget || !keys.length) return;
    const page = Math.floor((scroller.current?.clientHeight ?? 0) / ROW_HEIGHT) - 2;
    const step = { ArrowDown: 1, ArrowUp: -1, PageDown: page, PageUp: -page }[event.key];
    const from = index >= 0 ? index : place.current - (step && step > 0 ? 1 : 0);
    const goal = { Home: 0, End: keys.length - 1 }[event.key] ?? (step && from + step);
    if (goal !== undefined) choose(goal, event.shiftKey);
    else if (event.key === 'Enter' && index >= 0) onOpen?.(keys[index]!);
    else if (event.key === ' ' && marked) toggle(index);
    else if (event.key === 'a' && (event.ctrlKey || event.metaKey) && marked) toggleAll();
    else if (event.key === 'Escape' && marked?.size) onMark?.(new Set());
    else return;
    event.preventDefault();
    event.stopPropagation();
  };
  const onClick = (event: MouseEvent, at: number) => {
    const target = event.target as Element;
    // Dialogs and menus of a row are elsewhere in the document, but their clicks bubble to it.
    if (!event.currentTarget.contains(target)) return;
    if (target.closest('[data-mark]')) return toggle(at, event.shiftKey);
    anchor.current = at;
    onChoose(keys[at]!);
    if (!target.closest('button, a, input, label, [data-actions]')) onOpen?.(keys[at]!);
  };

  const wholeHeight = ROW_HEIGHT * (keys.length + (hasFoot ? 2 : 1)) + 2;
  return (
    <Paper
      ref={scroller}
      className={classes.scroller}
      style={{ '--whole-height': `${wholeHeight}px` } as CSSProperties}
      data-fills-page
    >
      <table
        // biome-ignore lint/a11y/noNoninteractiveElementToInteractiveRole: a table with a chosen row is a grid
        role="grid"
        className={classes.table}
        style={{ minWidth: props.minWidth }}
        aria-label={label}
        aria-rowcount={keys.length + 1}
        aria-multiselectable={marked !== undefined}
        aria-activedescendant={index >= 0 ? `${id}-${index}` : undefined}
        tabIndex={0}
        onKeyDown={onKeyDown}
        onPointerOver={tellWhatIsCut}
      >
        <colgroup data-stretches={columns.filter(({ width }) => !width).length === 1 || undefined}>
          {marked && <col style={{ width: '2.5rem' }} />}
          {columns.map(({ title, width, room }) => (
            <col key={title} data-room={room} style={{ width }} />
          ))}
          {actions && <col style={{ width: props.actionsWidth ?? '3.5rem' }} />}
        </colgroup>
        <thead>
          <tr aria-rowindex={1}>
            {marked && <MarkAll marked={marked.size} all={keys.length} onToggle={toggleAll} />}
            {columns.map((column, at) => (
              <Heading key={column.title} {...{ column, at, order, onOrder }} />
            ))}
            {actions && <td data-actions />}
          </tr>
        </thead>
        <tbody>
          <tr aria-hidden style={{ height: shown.first * ROW_HEIGHT }} />
          {keys.slice(shown.first, shown.end).map((key, place) => {
            const at = shown.first + place;
            return (
              <TableRow
                key={key}
                id={`${id}-${at}`}
                {...{ at, columns, actions, useRow }}
                isChosen={at === index}
                isMarked={marked?.has(key)}
                opens={onOpen !== undefined}
                onClick={(event) => onClick(event, at)}
              />
            );
          })}
          <tr aria-hidden style={{ height: (keys.length - shown.end) * ROW_HEIGHT || undefined }} />
        </tbody>
        {hasFoot && (
          <tfoot>
            <tr>
              {marked && <td />}
              {columns.map(({ title, align, foot, room }) => (
                <td key={title} data-align={align} data-room={room}>
                  {foot}
                </td>
              ))}
              {actions && <td data-actions />}
            </tr>
          </tfoot>
        )}
      </table>
    </Paper>
  );
}

interface RowProps<Row> extends Pick<Props<Row>, 'columns' | 'actions' | 'useRow'> {
  id: string;
  at: number;
  isChosen: boolean;
  /** Undefined if rows can't be marked. */
  isMarked: boolean | undefined;
  opens: boolean;
  onClick(event: MouseEvent): void;
}

function TableRow<Row>(props: RowProps<Row>) {
  const { id, at, columns, actions, useRow, isChosen, isMarked, opens, onClick } = props;
  const { data, error } = useRow(at);
  const named = Math.max(
    0,
    columns.findIndex(({ isName }) => isName),
  );
  return (
    <tr
      id={id}
      aria-rowindex={at + 2}
      aria-selected={isMarked ?? isChosen}
      aria-busy={!data && !error}
      data-chosen={isChosen}
      data-opens={opens}
      onClick={onClick}
    >
      {isMarked !== undefined && (
        <td data-mark>
          <Checkbox.Indicator size="xs" checked={isMarked} />
        </td>
      )}
      {error && <td colSpan={columns.length}>{errorText(error)}</td>}
      {!error &&
        columns.map(({ title, show, align, room, filter }, at) => (
          <td key={title} role={at === named ? 'rowheader' : undefined} data-align={align} data-room={room}>
            {data && highlighted(show(data), filter?.value.trim())}
          </td>
        ))}
      {actions && <td data-actions>{data && actions(data)}</td>}
    </tr>
  );
}

/** The whole text of a cell or heading that is too narrow for it, under the pointer. */
function tellWhatIsCut({ target }: { target: EventTarget }): void {
  const cell = (target as Element).closest<HTMLElement>('td, th');
  if (!cell) return;
  const isCut = [cell, ...cell.querySelectorAll('*')].some(
    (each) => each.scrollWidth > each.clientWidth && getComputedStyle(each).textOverflow === 'ellipsis',
  );
  if (isCut) cell.title = cell.textContent;
  else cell.removeAttribute('title');
}

function highlighted(cell: ReactNode, typed: string | undefined): ReactNode {
  if (!typed || (typeof cell !== 'string' && typeof cell !== 'number')) return cell;
  return (
    <Highlight component="span" inherit highlight={typed.split(/\s+/)}>
      {String(cell)}
    </Highlight>
  );
}

function MarkAll({ marked, all, onToggle }: { marked: number; all: number; onToggle(): void }) {
  const { t } = useTranslation();
  return (
    <th scope="col" data-mark>
      <Checkbox
        size="xs"
        aria-label={t('ui.markAll', 'Tout sélectionner')}
        checked={marked > 0 && marked === all}
        indeterminate={marked > 0 && marked < all}
        onChange={onToggle}
      />
    </th>
  );
}

interface HeadingProps {
  column: Pick<TableColumn<never>, 'title' | 'align' | 'room' | 'filter' | 'isUnsorted'>;
  at: number;
  order: Order | null;
  onOrder(order: Order | null): void;
}

function Heading({ column: { title, align, room, filter, isUnsorted }, at, order, onOrder }: HeadingProps) {
  const direction = order?.column !== at ? undefined : order.descending ? 'descending' : 'ascending';
  const Arrow = { ascending: IconArrowUp, descending: IconArrowDown, none: null }[direction ?? 'none'];
  return (
    <th scope="col" aria-sort={direction} data-room={room}>
      {title && (
        <button
          type="button"
          data-align={align}
          disabled={isUnsorted}
          onClick={() => onOrder(nextOrder(order, at))}
        >
          <span>{title}</span>
          {Arrow && <Arrow size={14} />}
        </button>
      )}
      {filter && <ColumnFilterButton title={title} {...filter} />}
    </th>
  );
}

/** A second click reverses the order, and a third restores the default. */
function nextOrder(order: Order | null, column: number): Order | null {
  if (order?.column !== column) return { column, descending: false };
  return order.descending ? null : { column, descending: true };
}
