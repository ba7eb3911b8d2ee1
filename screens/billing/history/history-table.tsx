/*
 * Draws the invoice history as a long, sortable table and hands what the user does back through
 * callbacks. The keys in `found` fix which rows there are and in what order; the data of a row is
 * fetched by `useHistoryRow` when the list asks for its index. The view's order is translated into
 * a column index for `LongTable`, and a sorted column back into a partial view for `change`.
 * Selection, marks and order come in as props, so the owner must pass the changed values down
 * again. Extra columns stand before the sums and widen the table's minimum width.
 */
import { memo } from 'react';
import { useTranslation } from 'react-i18next';
import type { HistoryKey, InvoiceHistoryRow } from '#shared/billing/invoices/invoice-history.ts';
import { printedDay } from '#shared/dates.ts';
import { patientNameOf } from '#shared/documents/people.ts';
import type { Cents } from '#shared/money.ts';
import { shownCount } from '../../data/numbers.ts';
import { numberOf as matriculeOf } from '../../patients/search/patient-line.tsx';
import { PatientName } from '../../patients/search/patient-name.tsx';
import { Slots } from '../../shell/extensions.tsx';
import { type Key, LongTable, type TableColumn } from '../../ui/lists/long-table.tsx';
import { memoireSending } from '../memoire-points.ts';
import { shownAmount } from './amounts.ts';
import { useExtraColumns } from './extra-columns.tsx';
import classes from './history.module.css';
import { useHistoryRow, useInvoiceNumber } from './history-rows.ts';
import type { HistoryView } from './history-view.ts';
import { usePayerWords } from './payer-words.ts';
import { StatusMark } from './status-mark.tsx';

interface Props extends Pick<HistoryView, 'order' | 'descending' | 'chosen'> {
  /**
   * The sums are undefined while only the newest rows are in. The table's feet test for undefined
   * and not for a falsy value, so a sum of 0 is still printed.
   */
  found: { keys: readonly HistoryKey[]; total?: Cents; due?: Cents };
  /** Changes when another list is asked for. */
  list: string;
  /**
   * Takes only the fields that change. It has to keep its identity between renders, as
   * `useCallback` ensures in `useHistoryView`, or `memo` can't skip a drawing.
   */
  change(view: Partial<HistoryView>): void;
  marked: ReadonlySet<Key>;
  onMark(marked: ReadonlySet<Key>): void;
}

/**
 * `order` is the sort name that the query knows. MyGuichet has none, because it shows an
 * extension's content and not a sortable value.
 */
interface Column extends TableColumn<InvoiceHistoryRow> {
  order?: HistoryView['order'];
}

/**
 * The first term of `usualWidth`. The second one starts from the same 48rem, so change both
 * together: a container of 55rem gets 48 + 7, and from 62rem on the second term stays at 14.
 */
const narrowest = '48rem';
/** What appears in a wider table, and its width in rem: the matricule beside the name, then two columns. */
const appearing = [
  { from: 70, width: 8 },
  { from: 76, width: 7.5 },
  { from: 87, width: 6.75 },
].map(({ from, width }) => `clamp(0rem, (100cqw - ${from}rem) * 99, ${width}rem)`);
/** The room of the usual columns, beside those that the user has added. */
const usualWidth = [narrowest, 'clamp(0rem, 100cqw - 48rem, 14rem)', ...appearing].join(' + ');

const newestFirst = { order: 'date', descending: true } as const;

/** Isn't drawn anew while somebody types into the search, before there is another list. */
export const HistoryTable = memo(function HistoryTable({
  found: { keys, total, due },
  list,
  order,
  descending,
  chosen,
  change,
  marked,
  onMark,
}: Props) {
  const { t } = useTranslation();
  const { numberOf, column } = useInvoiceNumber();
  const { payerName } = usePayerWords();
  const extra = useExtraColumns();
  // A column's position is the index that `order` and `onOrder` exchange with `LongTable`, so both
  // have to read this same array. With two extra columns, for example, the total is at index 8.
  const columns: readonly Column[] = [
    { order: 'number', title: t('columnsConfig.number', 'N°'), align: 'end', show: numberOf, ...column },
    {
      order: 'date',
      title: t('columnsConfig.invoiceDate', 'Date'),
      width: '6.75rem',
      show: (row) => printedDay(row.invoice_created_at),
    },
    {
      order: 'patient',
      title: t('columnsConfig.patient', 'Patient'),
      isName: true,
      show: (row) => <PatientCell row={row} />,
      foot:
        total !== undefined &&
        t('invoiceHistory.count', {
          defaultValue_one: '{{shown}} facture',
          defaultValue_other: '{{shown}} factures',
          count: keys.length,
          shown: shownCount(keys.length),
        }),
    },
    {
      order: 'status',
      title: t('columnsConfig.status', 'État'),
      // Beside an open invoice, the patient's surname gets the room first.
      width: 'clamp(11.5rem, 22.5cqw, 13.5rem)',
      show: (row) => <StatusMark status={row.invoice_status} row={row} />,
    },
    {
      order: 'payer',
      title: t('columnsConfig.payer', 'Payeur'),
      width: '7rem',
      room: 'medium',
      show: (row) => payerName(row.invoice_type),
    },
    {
      order: 'paidAt',
      title: t('columnsConfig.paidAt', 'Payée le'),
      width: '6.75rem',
      room: 'wider',
      // A payment date alone isn't enough: the cell stays empty until the status is paid.
      show: (row) => row.invoice_status === 'paid' && printedDay(lastPaymentOf(row)),
    },
    ...extra.columns,
    {
      order: 'total',
      title: t('columnsConfig.totalAmount', 'Total'),
      width: '7.5rem',
      align: 'end',
      show: (row) => (
        <span className={classes.amount} data-void={row.invoice_status === 'deleted'}>
          {shownAmount(row.invoice_total_amount)}
        </span>
      ),
      foot: total !== undefined && shownAmount(total),
    },
    {
      order: 'due',
      title: t('columnsConfig.dueAmount', 'Reste dû'),
      width: '7rem',
      room: 'some',
      align: 'end',
      // A due amount of 0 leaves the cell empty, so that open amounts stand out.
      show: (row) => row.invoice_due_amount !== 0 && shownAmount(row.invoice_due_amount),
      foot: due !== undefined && shownAmount(due),
    },
    {
      title: 'MyGuichet',
      isUnsorted: true,
      width: '7.5rem',
      room: 'wide',
      align: 'end',
      show: (row) => <Slots point={memoireSending} props={{ row, isCell: true }} />,
    },
  ];
  // The usual order is passed on as null, so no column appears as sorted. In return, a null from
  // `onOrder` brings back `newestFirst`. Dates in ascending order do count as a sort, on index 1.
  const isUsual = order === newestFirst.order && descending;
  return (
    <LongTable
      label={t('invoiceHistory.title', 'Factures')}
      columns={columns}
      // Without more columns, it still fits beside an open invoice in a window of 1280 pixels.
      minWidth={extra.width ? `calc(${usualWidth} + ${extra.width}rem)` : '46rem'}
      keys={keys}
      useRow={(index) => useHistoryRow(keys, index)}
      order={isUsual ? null : { column: columns.findIndex((column) => column.order === order), descending }}
      onOrder={(next) =>
        change(next ? { order: columns[next.column]!.order, descending: next.descending } : newestFirst)
      }
      chosen={chosen}
      onChoose={(next) => change({ chosen: next })}
      onOpen={(next) => change({ chosen: next, isOpen: true })}
      marked={marked}
      onMark={onMark}
      list={list}
    />
  );
});

/**
 * Leaves out the missing dates, sorts the others as text and takes the last, so the three fields
 * need one format that sorts by time. Payments in March and May give May; without a payment the
 * result is undefined.
 */
const lastPaymentOf = (row: InvoiceHistoryRow) =>
  [row.invoice_paid_by_cns_at, row.invoice_paid_by_patient_at_2, row.invoice_paid_by_patient_at]
    .filter(Boolean)
    .sort()
    .at(-1);

function PatientCell({ row }: { row: InvoiceHistoryRow }) {
  const matricule = matriculeOf({
    matricule: row.patient_matricule,
    no_matricule: row.patient_no_matricule,
    birth_date: row.patient_birth_date,
  });
  return (
    <span className={classes.patient}>
      <span>
        <PatientName
          surname={row.patient_surname}
          fullName={patientNameOf(row)}
          firstName={row.patient_name}
        />
      </span>
      <span>{matricule}</span>
    </span>
  );
}
