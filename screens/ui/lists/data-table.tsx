import { type ReactNode, type RefObject, useEffect, useMemo, useState } from 'react';
import { useTranslation } from 'react-i18next';
import { foldName } from '#shared/patients/names.ts';
import { Answered, Empty, type QueryState } from '../pages/states.tsx';
import { type Key, LongTable, type Order, type TableColumn } from './long-table.tsx';

export interface Column<Row> extends Omit<TableColumn<Row>, 'show' | 'filter'> {
  /** What the column is sorted by, and what it shows unless `show` is given. Amounts are numbers. */
  value(row: Row): string | number | null | undefined;
  show?(row: Row): ReactNode;
  /** Gives the heading a filter, which searches this text. */
  filterBy?(row: Row): string | null;
  /** What the filter holds at first. */
  firstFilter?: string;
}

interface Props<Row> {
  /** The table's accessible name. */
  label: string;
  rows: QueryState<readonly Row[]>;
  columns: readonly Column<Row>[];
  keyOf(row: Row): Key;
  /** As in `LongTable`. */
  actions?(row: Row): ReactNode;
  actionsWidth?: string;
  /** Called on a click or Enter. */
  onOpen?(row: Row): void;
  /** The keys of the rows that are marked for a bulk action. */
  marked?: ReadonlySet<Key>;
  onMark?(marked: ReadonlySet<Key>): void;
  /** Gets the rows that pass the filters, in the order shown: for a printed list. */
  shownRows?: RefObject<readonly Row[]>;
  /** As in `LongTable`. */
  minWidth?: string;
  /** Shown in place of an empty list. */
  empty?: ReactNode;
}

/** A table whose rows are all in memory. The arrow keys move through it, and a column's title sorts by it. */
export function DataTable<Row>({ rows, empty, ...table }: Props<Row>) {
  const { t } = useTranslation();
  return (
    <Answered by={rows} empty={empty ?? <Empty>{t('ui.nothing', 'Rien à afficher.')}</Empty>}>
      {(data) => <SortedRows data={data} {...table} />}
    </Answered>
  );
}

function SortedRows<Row>(props: Omit<Props<Row>, 'rows' | 'empty'> & { data: readonly Row[] }) {
  const { label, columns, keyOf, onOpen, actions, actionsWidth, marked, onMark, shownRows, minWidth } = props;
  const [filters, setFilters] = useState<Record<number, string>>(() =>
    Object.fromEntries(columns.flatMap(({ firstFilter }, at) => (firstFilter ? [[at, firstFilter]] : []))),
  );
  const data = useMemo(
    () =>
      Object.entries(filters).reduce((rows, [at, typed]) => {
        const words = foldName(typed).split(' ');
        const textOf = (row: Row) => foldName(columns[Number(at)]?.filterBy?.(row));
        return rows.filter((row) => words.every((word) => textOf(row).includes(word)));
      }, props.data),
    [props.data, filters],
  );
  const { i18n } = useTranslation();
  const [order, setOrder] = useState<Order | null>(null);
  const [chosen, setChosen] = useState<Key | null>(null);
  const sortedBy = order && columns[order.column];
  const sorted = useMemo(
    () => (sortedBy ? sort(data, sortedBy.value, order.descending, i18n.language) : data),
    [data, order, i18n.language],
  );
  useEffect(() => {
    if (shownRows) shownRows.current = sorted;
  }, [shownRows, sorted]);
  const keys = useMemo(() => sorted.map(keyOf), [sorted]);
  return (
    <LongTable
      label={label}
      columns={columns.map((column, at) => ({
        ...column,
        show: column.show ?? column.value,
        filter: column.filterBy && {
          value: filters[at] ?? '',
          onChange: (typed) => setFilters({ ...filters, [at]: typed }),
        },
      }))}
      {...{ actions, actionsWidth, marked, onMark, minWidth }}
      keys={keys}
      useRow={(index) => ({ data: sorted[index] })}
      order={order}
      onOrder={setOrder}
      chosen={chosen}
      onChoose={setChosen}
      onOpen={onOpen && ((key) => onOpen(sorted[keys.indexOf(key)]!))}
    />
  );
}

/** Empty values come last in both directions. */
function sort<Row>(
  rows: readonly Row[],
  value: Column<Row>['value'],
  descending: boolean,
  language: string,
): Row[] {
  const { compare } = new Intl.Collator(language, { numeric: true, sensitivity: 'base' });
  const direction = descending ? -1 : 1;
  return rows
    .map((row) => ({ row, by: value(row) ?? '' }))
    .sort((one, other) => {
      if (one.by === '' || other.by === '') return Number(one.by === '') - Number(other.by === '');
      if (typeof one.by === 'number' && typeof other.by === 'number') return direction * (one.by - other.by);
      return direction * compare(String(one.by), String(other.by));
    })
    .map(({ row }) => row);
}
