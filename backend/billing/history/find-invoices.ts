import type { HistoryKey, InvoiceHistoryRow } from '#shared/billing/invoices/invoice-history.ts';
import type { Cents } from '#shared/money.ts';
import { type Database, type Sql, sql } from '../../core/database.ts';
import { type HistoryQuery, historyFilter, paidByOtherPayer, patientPart } from './history-filter.ts';
import { dueAmount, type HistoryKind, historyKinds } from './history-kinds.ts';

export interface FoundInvoices {
  /** Of every row that the query finds, in order. */
  keys: HistoryKey[];
  /** What the invoices among them come to, and what is still owed of it. Removed ones count only among themselves. */
  total: Cents;
  due: Cents;
}

/** The sort orders. Empty values come last in both directions. */
const orders = {
  /** Plain numbers first; then "A-9" before "A-11" before "F-10". */
  number({ columns: { invoice_custom_number: custom, invoice_id: id } }) {
    const prefix = sql`rtrim(${custom}, '0123456789')`;
    return sql`iif(${custom} GLOB '*[^0-9]*', upper(${prefix}) || printf('%020d', substr(${custom}, length(${prefix}) + 1)),
      CAST(coalesce(${custom}, ${id}) AS INTEGER))`;
  },
  date: ({ columns }) => columns.invoice_created_at,
  patient: () => sql`(SELECT place FROM patients_by_name WHERE id = item.patient_id)`,
  payer: ({ columns }) => columns.invoice_type,
  status: ({ columns }) => columns.invoice_status,
  paidAt: ({ columns }) =>
    sql`iif(${columns.invoice_status} = 'paid', max(coalesce(${columns.invoice_paid_by_cns_at}, ''),
      coalesce(${columns.invoice_paid_by_patient_at_2}, ${columns.invoice_paid_by_patient_at}, '')), NULL)`,
  total: ({ columns }) => columns.invoice_total_amount,
  due: ({ columns }) => sql`nullif(${columns.invoice_due_amount}, 0)`,
  patient_surname: ofPatient('surname'),
  patient_name: ofPatient('name'),
  patient_matricule: ofPatient('matricule'),
  patient_email: ofPatient('email'),
  invoice_is_pid: ({ columns }) => columns.invoice_is_pid,
  invoice_payment_method: ({ columns }) => columns.invoice_payment_method,
  invoice_paid_by_patient_at: ({ columns }) => columns.invoice_paid_by_patient_at,
  invoice_paid_by_cns_at: ({ columns }) => columns.invoice_paid_by_cns_at,
  invoice_paid_by_other_payer: paidByOtherPayer,
  invoice_patient_amount: patientPart,
  invoice_cns_amount: ({ columns }) => columns.invoice_cns_amount,
} satisfies Record<string, (kind: HistoryKind) => Sql>;

function ofPatient(column: string) {
  return () =>
    sql`(SELECT nullif(lower(remove_diacritics(${sql.named(column)} || '')), '') FROM patients WHERE id = item.patient_id)`;
}

export type InvoiceOrder = keyof typeof orders;
export const invoiceOrders = Object.keys(orders) as [InvoiceOrder, ...InvoiceOrder[]];

export interface InvoiceSearch extends HistoryQuery {
  order: InvoiceOrder;
  descending: boolean;
}

/** Returns the keys of the whole list, even for 200,000 rows. The screen then fetches only the visible rows. */
export function findInvoices(db: Database, search: InvoiceSearch): FoundInvoices {
  const { order, descending } = search;
  const { invoice } = historyKinds;
  // Merging another kind costs time for every invoice, and most searches find none.
  const kinds = Object.entries(historyKinds).filter(
    ([, kind]: [string, HistoryKind]) =>
      kind === invoice ||
      db.value`SELECT 1 FROM ${kind.searched} WHERE ${historyFilter(kind, search)} LIMIT 1`,
  );
  const rows = kinds.map(([name, kind]: [string, HistoryKind]) => {
    const isInvoice = kind === invoice;
    return sql`
      SELECT ${keyOf(name)} AS key, item.created_at AS day, item.id AS id,
        ${order === 'date' ? sql.none : sql`${orders[order](kind)} AS place,`}
        item.total_amount AS total, ${isInvoice ? sql`item.deleted_at IS NULL` : sql`0`} AS counts
      FROM ${kind.searched} WHERE ${historyFilter(kind, search)}`;
  });
  const direction = descending ? sql`DESC` : sql`ASC`;
  const inOrder =
    order === 'date'
      ? sql`day ${direction}, id ${direction}`
      : sql`place ${direction} NULLS LAST, day DESC, id DESC`;
  const found = db.get<{ keys: string; total: Cents | null }>`
    ${order === 'patient' ? patientsByName : sql.none}
    SELECT json_group_array(key) AS keys,
      coalesce(sum(total) FILTER (WHERE counts), sum(total)) AS total
    FROM (${sql.join(rows, ' UNION ALL ')} ORDER BY ${inOrder})`;
  // Only open invoices owe anything, and they have a small index of their own.
  const due = db.value<Cents | null>`
    SELECT sum(${invoice.columns.invoice_due_amount}) FROM ${invoice.searched}
    WHERE ${invoice.isOpen} AND ${historyFilter(invoice, search)}`;
  return { keys: JSON.parse(found!.keys), total: found!.total ?? 0, due: due ?? 0 };
}

/** Returns the newest hundred keys, which a list shows until the whole result has arrived. */
export function newestInvoices(db: Database, query: HistoryQuery = {}): HistoryKey[] {
  const newest = sql`ORDER BY day DESC, id DESC LIMIT 100`;
  const ofKinds = Object.entries(historyKinds).map(
    ([name, kind]: [string, HistoryKind]) => sql`
      SELECT * FROM (SELECT ${keyOf(name)} AS key, item.created_at AS day, item.id AS id
        FROM ${kind.searched} WHERE ${historyFilter(kind, query)} ${newest})`,
  );
  return db.all<{ key: HistoryKey }>`${sql.join(ofKinds, ' UNION ALL ')} ${newest}`.map(({ key }) => key);
}

const keyOf = (kind: string): Sql => (kind === 'invoice' ? sql`item.id` : sql`${`${kind}:`} || item.id`);

const patientsByName = sql`
  WITH patients_by_name AS MATERIALIZED (
    SELECT id, row_number() OVER (ORDER BY lower(remove_diacritics(surname)), lower(remove_diacritics(name))) AS place
    FROM patients)`;

/** Returns the rows that still exist for these keys, in no particular order. */
export function getInvoiceRows(db: Database, keys: readonly HistoryKey[]): InvoiceHistoryRow[] {
  return Object.entries(historyKinds).flatMap(([name, kind]: [string, HistoryKind]) => {
    const ids = keys.flatMap((key) => {
      if (typeof key === 'number') return kind === historyKinds.invoice ? key : [];
      const [kindName, id] = key.split(':');
      return kindName === name ? Number(id) : [];
    });
    if (!ids.length) return [];
    return readRows(db, kind, kind.select, sql`item.id IN ${sql.list(ids)} AND ${kind.isListed}`);
  });
}

/** What is still owed on a patient's invoices, by himself and by others. */
export const openAmountOf = (db: Database, patientId: number): Cents =>
  db.value<Cents>`SELECT coalesce(sum(${dueAmount}), 0) FROM invoices AS item
    WHERE item.patient_id = ${patientId} AND item.fully_deleted_at IS NULL`!;

/** All rows that a query finds: estimates, previews, invoices, then failed payments, of each the latest first. */
export function listBillingHistory(
  db: Database,
  query: HistoryQuery,
  { withActs = false } = {},
): InvoiceHistoryRow[] {
  return Object.values(historyKinds).flatMap((kind: HistoryKind) =>
    readRows(db, kind, withActs ? kind.selectWithData : kind.select, historyFilter(kind, query)),
  );
}

const readRows = (db: Database, { from }: HistoryKind, columns: Sql, which: Sql) =>
  db.all<InvoiceHistoryRow>`
    SELECT ${columns} FROM ${from} LEFT JOIN patients ON patients.id = item.patient_id WHERE ${which}
    ORDER BY item.id DESC`;
