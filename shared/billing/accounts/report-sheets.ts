/*
 * Lays out the accountant's printed lists from report buckets that are already filled. Each list
 * is a function that turns one bucket into a title, columns and rows; the chosen one runs once per
 * bucket, and each result becomes a sheet with the doctor and the period's label. Two lists show
 * invoices, both owed and paid, and two show payments only, grouped by how they came in.
 */
import { printedDay } from '../../dates.ts';
import { listSheet, type PrintedList } from '../../documents/list-sheet.ts';
import { fullName, type PrintedDoctor } from '../../documents/people.ts';
import type { PrintedDocument } from '../../documents/print.ts';
import { groupBy } from '../../group-by.ts';
import { type Cents, euros } from '../../money.ts';
import { type MethodName, type ReportBucket, reportNumber, sumOf, totalsOf } from './report.ts';

/**
 * The values of a row stand in the order of the columns, so a change to one needs the same change
 * in the other.
 */
type List = (bucket: ReportBucket, nameOf: MethodName) => Pick<PrintedList, 'title' | 'columns' | 'rows'>;

const shown = (amount: Cents) => euros(amount, '.');
const transactions = (entries: readonly unknown[]) => `${entries.length} transactions`;
const INVOICES = 'LISTE DES FACTURES EMISES';
const PAYMENTS = 'LISTE DES PAIEMENTS';

const lists = {
  invoices: ({ printed, paid }) => {
    // Entries still owed have no `paidAt`; only those of the paid section carry one.
    const section = (name: string, entries: (ReportBucket['printed'][number] & { paidAt?: string })[]) => [
      { section: name },
      ...entries.map(({ invoice, amount, paidAt }) => [
        reportNumber(invoice),
        printedDay(invoice.created_at),
        invoice.insurance,
        invoice.patient_id,
        invoice.matricule,
        fullName(invoice),
        printedDay(paidAt),
        shown(amount),
      ]),
      { total: 'Total : ', values: [shown(sumOf(entries))] },
    ];
    return {
      title: INVOICES,
      columns: [
        { title: 'Facture №', width: 20 },
        { title: 'Date', width: 20 },
        { title: 'Caisse', width: 15 },
        { title: 'Patient №', width: 15 },
        { title: 'Matricule', width: 27 },
        { title: 'Nom' },
        { title: 'Date paiement', width: 20 },
        { title: 'Total', width: 19, isAmount: true },
      ],
      rows: [...section('Imprimé', printed), ...section('Payé', paid)],
    };
  },
  // Counts invoices, not payments: one paid in parts of 30 and 20 euros is one invoice of 50 here,
  // but two transactions in the payment lists.
  invoiceTotals: (bucket) => {
    const [printed, paid] = [totalsOf(bucket.printed), totalsOf(bucket.paid)];
    const row = (total: string, { count, sum }: typeof paid) => ({
      total,
      values: [`${count} factures`, shown(sum)],
    });
    return {
      title: INVOICES,
      columns: [{ title: '' }, { title: 'Factures', isAmount: true }, { title: 'Total', isAmount: true }],
      rows: [
        row('Total Imprimé:', printed),
        row('Total Payé:', paid),
        row('TOTAL GÉNÉRAL:', { count: printed.count + paid.count, sum: printed.sum + paid.sum }),
      ],
    };
  },
  // Uses only `paid`, so invoices still owed don't appear. The grand total is summed from all
  // payments, not from the totals of the methods.
  payments: ({ paid }, nameOf) => ({
    title: PAYMENTS,
    columns: [
      { title: 'Facture', width: 20 },
      { title: 'Date', width: 20 },
      { title: 'Patient', width: 15 },
      { title: 'Matricule', width: 27 },
      { title: 'Nom' },
      { title: 'Date payment', width: 31 },
      { title: 'Credit', width: 19, isAmount: true },
    ],
    rows: [
      ...byMethod(paid, nameOf).flatMap(([method, entries]) => [
        { section: method },
        ...entries.map(({ invoice, amount, paidAt }) => [
          reportNumber(invoice),
          printedDay(invoice.created_at),
          invoice.patient_id,
          invoice.matricule,
          fullName(invoice),
          printedDay(paidAt),
          shown(amount),
        ]),
        totalRow(`Total ${method}`, entries),
      ]),
      totalRow('TOTAL GÉNÉRAL', paid),
    ],
  }),
  // The same groups as in the list of payments, each cut down to one row, so both lists end in the
  // same grand total.
  paymentTotals: ({ paid }, nameOf) => ({
    title: PAYMENTS,
    columns: [
      { title: 'Mode de paiement' },
      { title: 'Transactions', width: 40, isAmount: true },
      { title: 'Total', width: 30, isAmount: true },
    ],
    rows: [
      ...byMethod(paid, nameOf).map(([method, entries]) => [
        method,
        transactions(entries),
        shown(sumOf(entries)),
      ]),
      totalRow('TOTAL GÉNÉRAL', paid),
    ],
  }),
} satisfies Record<string, List>;

export type ReportList = keyof typeof lists;
/**
 * Object.keys gives plain strings, so the cast restores the names and states that there is at
 * least one. A new entry in `lists` is included by itself.
 */
export const reportLists = Object.keys(lists) as [ReportList, ...ReportList[]];

/** One of the accountant's lists. Each period that has entries starts a new sheet. */
export function reportDocument(
  list: ReportList,
  buckets: readonly ReportBucket[],
  doctor: PrintedDoctor,
  nameOf: MethodName,
): PrintedDocument {
  // A further list of payments has to be named here too, or it gets the invoices' title and sheets
  // for periods without payments.
  const isOfPayments = list === 'payments' || list === 'paymentTotals';
  // A period with only unpaid invoices gets a sheet in the invoice lists, but none in the payment
  // lists.
  const filled = buckets.filter(({ printed, paid }) => paid.length || (!isOfPayments && printed.length));
  // If no period has entries, the first still gives a sheet, with totals of zero, so that the
  // document isn't empty.
  const sheets = (filled.length ? filled : buckets.slice(0, 1)).map((bucket) =>
    listSheet({ doctor, subtitle: bucket.label, ...lists[list](bucket, nameOf) }),
  );
  return { title: isOfPayments ? PAYMENTS : INVOICES, sheets };
}

const totalRow = (total: string, entries: ReportBucket['paid']) => ({
  total,
  values: [transactions(entries), shown(sumOf(entries))],
});

/**
 * Groups by the name shown, so methods that share a name share a group. || is needed because
 * `nameOf` gives an empty text, not null, for a payment it can't name.
 */
const byMethod = (paid: ReportBucket['paid'], nameOf: MethodName) => [
  ...groupBy(paid, (payment) => nameOf(payment) || 'Unknown'),
];
