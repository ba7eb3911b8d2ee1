/*
 * Turns a query on the billing history into one SQL condition for one kind of row. `historyFilter`
 * collects the parts and joins them with AND; each column's filter gives its own part. Two answers
 * must be kept apart: undefined means that the filter is empty and restricts nothing, while
 * `never` means that this kind can't match and gives no rows.
 */
import { removeDiacritics } from '#shared/text.ts';
import { type Sql, sql } from '../db/database.ts';
import type { HistoryQuery } from './history.ts';
import { type HistoryKind, isPidPatientDue } from './history-kinds.ts';

/** A column's filter as the history's table sets it: a text, a number, a list of texts, or two days. */
export interface HistoryFilter {
  id: string;
  /**
   * Comes unchecked, so the filters read it through `textOf`, `textsOf` or `Number`, which turn a
   * wrong type into an empty filter.
   */
  value?: unknown;
}

/** Which rows of a kind a query asks for. */
export function historyFilter(kind: HistoryKind, query: HistoryQuery): Sql {
  // A filter with an id that `columnFilters` doesn't know is ignored.
  const { filters = [], patientId, createdFrom, createdTo } = query;
  const conditions = [
    kind.isListed,
    patientId === undefined ? undefined : sql`item.patient_id = ${patientId}`,
    between(kind.columns.invoice_created_at!, createdFrom, createdTo),
    ...filters.map(({ id, value }) => columnFilters[id]?.(kind, value)),
  ];
  // Parts that are undefined drop out here. The list can't end up empty, because `between` returns
  // `1` when no day is given.
  return sql.join(
    conditions.flatMap((condition) => condition ?? []),
    ' AND ',
  );
}

const never = sql`0`;

type ColumnFilter = (kind: HistoryKind, value: unknown) => Sql | undefined;

const columnFilters: Record<string, ColumnFilter> = {
  patient_surname: contains('surname'),
  patient_name: contains('name'),
  patient_email: contains('email'),
  patient_matricule: (_, value) => {
    // Spaces and dashes don't matter: '1980 02-14' is looked up as '19800214'. Without any digit
    // there is no filter.
    const digits = textOf(value).replace(/\D/g, '');
    return digits ? sql`instr(patients.matricule, ${digits}) > 0` : undefined;
  },
  // Empty text, 0 and anything that isn't a number leave the patient open.
  patient_id: (_, value) => (Number(value) ? sql`item.patient_id = ${Number(value)}` : undefined),
  invoice_id: ({ numbers }, value) => {
    const typed = textOf(value);
    if (!typed) return;
    if (!numbers.length) return never;
    // A kind may have several numbers, and a part of any one is enough. The brackets below keep
    // the ORs together, as AND binds tighter in SQL.
    const found = numbers.map((number) => sql`instr(${number}, ${typed}) > 0`);
    return sql`(${sql.join(found, ' OR ')})`;
  },
  invoice_created_at: (kind, value) => within(kind.columns.invoice_created_at, value),
  invoice_paid_by_patient_at: (kind, value) => within(kind.columns.invoice_paid_by_patient_at, value),
  invoice_paid_by_other_payer: (kind, value) => within(kind.columns.invoice_paid_by_patient_at, value),
  invoice_paid_by_cns_at: (kind, value) => within(kind.columns.invoice_paid_by_cns_at, value),
  invoice_status: ({ columns }, value) => {
    const statuses = textsOf(value);
    if (!statuses.length) return;
    const isChosen = sql`${columns.invoice_status!} IN ${sql.list(statuses)}`;
    // Whoever looks for what patients owe wants it also where the CNS hasn't paid yet.
    const isDue = statuses.includes('pid_patient_due') && columns.invoice_pid_patient_due;
    // `invoice_pid_patient_due` just tells whether this kind knows such amounts; the rows are
    // picked by `isPidPatientDue`.
    return isDue ? sql`(${isChosen} OR ${isPidPatientDue})` : isChosen;
  },
  invoice_type: ({ columns }, value) => {
    const types = textsOf(value);
    if (!types.length) return;
    return columns.invoice_type ? sql`${columns.invoice_type} IN ${sql.list(types)}` : never;
  },
};

function contains(column: string): ColumnFilter {
  return (_, value) => {
    const typed = removeDiacritics(textOf(value).toLowerCase());
    // Both sides lose accents and capitals, so 'Élo' finds 'ELOÏSE'. In the SQL the accents go
    // first, because SQLite's own `lower` handles plain ASCII letters alone and would leave an 'É'
    // as it is.
    return typed
      ? sql`instr(lower(remove_diacritics(patients.${sql.named(column)})), ${typed}) > 0`
      : undefined;
  };
}

/** A kind without the column has no row within days. */
function within(column: Sql | undefined, value: unknown): Sql | undefined {
  // Anything but a list counts as no days at all.
  const [from, to] = Array.isArray(value) ? value.map(textOf) : [];
  if (!from && !to) return;
  return column ? between(column, from, to) : never;
}

/** Both days are included, and either may be missing. */
export function between(moment: Sql, from: string | undefined, to: string | undefined): Sql {
  // The upper end is the start of the next day. With `to` as 2024-03-31, a row of 2024-03-31
  // 19:00:00 still counts, which `<=` on the bare day would lose.
  const conditions = [
    ...(from ? [sql`${moment} >= date(${from})`] : []),
    ...(to ? [sql`${moment} < date(${to}, '+1 day')`] : []),
  ];
  return conditions.length ? sql.join(conditions, ' AND ') : sql`1`;
}

const textOf = (value: unknown): string =>
  typeof value === 'string' || typeof value === 'number' ? String(value).trim() : '';
/**
 * Blank entries are dropped, so a list of nothing but blanks counts as no choice.
 */
const textsOf = (value: unknown): string[] => (Array.isArray(value) ? value.map(textOf).filter(Boolean) : []);
