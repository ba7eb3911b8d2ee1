import { addDays, isDay, startOfDay } from '#shared/dates.ts';
import { searchedName } from '#shared/patients/names.ts';
import { fold } from '#shared/text.ts';
import { type Sql, sql } from '../../core/database.ts';
import type { HistoryKind } from './history-kinds.ts';

/** A column's filter as the history's table sets it: a text, a number, a list of texts, two days or two amounts. */
export interface HistoryFilter {
  id: string;
  value?: unknown;
}

export interface HistoryQuery {
  filters?: readonly HistoryFilter[];
  patientId?: number;
  /** Days of creation, both included. */
  createdFrom?: string;
  createdTo?: string;
}

/** Which rows of a kind a query asks for. */
export function historyFilter(kind: HistoryKind, query: HistoryQuery): Sql {
  const { filters = [], patientId, createdFrom, createdTo } = query;
  const conditions = [
    kind.isListed,
    patientId === undefined ? undefined : sql`item.patient_id = ${patientId}`,
    between(kind.columns.invoice_created_at, createdFrom, createdTo),
    ...filters.map(({ id, value }) =>
      Object.hasOwn(columnFilters, id) ? columnFilters[id]!(kind, value) : undefined,
    ),
  ];
  return sql.join(
    conditions.flatMap((condition) => condition ?? []),
    ' AND ',
  );
}

type ColumnFilter = (kind: HistoryKind, value: unknown) => Sql | undefined;

const columnFilters: Record<string, ColumnFilter> = {
  patient_surname: contains('surname'),
  patient_name: contains('name'),
  patient_email: contains('email'),
  patient_matricule: (_, value) => {
    const digits = textOf(value).replace(/\D/g, '');
    return digits ? ofPatients(sql`instr(matricule, ${digits}) > 0`) : undefined;
  },
  /**
   * Each word is looked for in the patient's names, at the start of his matricule and in the invoice's numbers. A
   * matricule with a day, as transfers quote it, is the invoice of that day. The text may come with the id that it
   * stands for as a number in letters; a name can look like one.
   */
  text: (kind, value) => {
    const [typed, id] = Array.isArray(value) ? value : [value];
    const found = matching(kind, textOf(typed).toLowerCase());
    return found && Number(id)
      ? sql`(${found} OR ${kind.columns.invoice_id} IS ${Number(id)}
          OR ${kind.columns.invoice_custom_number} = ${textOf(typed).trim().toUpperCase()})`
      : found;
  },
  patient_id: (_, value) => (Number(value) ? sql`item.patient_id = ${Number(value)}` : undefined),
  invoice_id: ({ numbers }, value) => {
    const typed = textOf(value).toLowerCase();
    if (!typed) return;
    const found = numbers.map((number) => sql`instr(lower(${number}), ${typed}) > 0`);
    return found.length ? sql`(${sql.join(found, ' OR ')})` : sql`0`;
  },
  invoice_number: ({ columns }, value) =>
    Number(value) ? sql`${columns.invoice_id} IS ${Number(value)}` : undefined,
  /** Whoever paid: the patient at first, the patient again, or the CNS. */
  invoice_paid_at: ({ columns }, value) => {
    const payments = [
      columns.invoice_paid_by_patient_at,
      columns.invoice_paid_by_patient_at_2,
      columns.invoice_paid_by_cns_at,
    ];
    return sql`(${sql.join(
      payments.map((moment) => within(moment, value)),
      ' OR ',
    )})`;
  },
  invoice_created_at: (kind, value) => within(kind.columns.invoice_created_at, value),
  invoice_paid_by_patient_at: (kind, value) => within(kind.columns.invoice_paid_by_patient_at, value),
  invoice_paid_by_other_payer: (kind, value) => within(paidByOtherPayer(kind), value),
  invoice_total_amount: ({ columns }, value) => amountWithin(columns.invoice_total_amount, value),
  invoice_patient_amount: (kind, value) => amountWithin(patientPart(kind), value),
  invoice_cns_amount: ({ columns }, value) => amountWithin(columns.invoice_cns_amount, value),
  invoice_is_pid: ({ columns }, value) => (value === true ? sql`${columns.invoice_is_pid} = 1` : undefined),
  invoice_paid_by_cns_at: (kind, value) => within(kind.columns.invoice_paid_by_cns_at, value),
  invoice_status: ({ columns, isOpen = sql`1` }, value) => {
    const statuses = textsOf(value);
    if (!statuses.length) return;
    const isChosen = sql`${columns.invoice_status} IN ${sql.list(statuses)}`;
    // A search for what patients owe includes invoices that the CNS hasn't paid yet either.
    const isDue = statuses.includes('pid_patient_due') ? columns.invoice_pid_patient_due : sql`0`;
    const areOpen = !statuses.includes('paid') && !statuses.includes('deleted');
    return sql`${areOpen ? isOpen : sql`1`} AND (${isChosen} OR ${isDue})`;
  },
  invoice_payment_method: ({ columns }, value) => {
    const methods = textsOf(value);
    if (!methods.length) return;
    const chosen = sql.list(methods);
    return sql`(${columns.invoice_payment_method} IN ${chosen} OR ${columns.invoice_payment_method_2} IN ${chosen})`;
  },
  invoice_type: ({ columns }, value) => {
    const types = textsOf(value);
    return types.length ? sql`${columns.invoice_type} IN ${sql.list(types)}` : undefined;
  },
};

export const paidByOtherPayer = ({ columns }: HistoryKind): Sql =>
  sql`iif(${columns.invoice_other_payer_id}, ${columns.invoice_paid_by_patient_at}, NULL)`;

function matching({ numbers, columns }: HistoryKind, typed: string): Sql | undefined {
  const [, matricule, day, month, year] = /^(\d{13})-(\d\d)(\d\d)(\d\d)$/.exec(typed) ?? [];
  if (matricule) {
    const created = `20${year}-${month}-${day}`;
    return sql`${ofPatients(sql`matricule = ${Number(matricule)}`)}
      AND ${between(columns.invoice_created_at, created, created)}`;
  }
  const words = searchedName(typed)
    .replace(/(?<=\d) (?=\d)/g, '')
    .split(/\s+/)
    .filter(Boolean);
  const found = words.map((word) => {
    const ofPatient = ofPatients(sql`${holds(patientNames, word)} OR instr(matricule, ${word}) = 1`);
    const asNumber = numbers.map((number) => sql`instr(lower(${number}), ${word}) > 0`);
    return sql`(${sql.join(/\d/.test(word) ? [ofPatient, ...asNumber] : [ofPatient], ' OR ')})`;
  });
  return words.length ? sql.join(found, ' AND ') : undefined;
}

/** The stored patient amount of a classic invoice is only its first payment. */
export const patientPart = ({ columns }: HistoryKind): Sql =>
  sql`(${columns.invoice_total_amount} - ${columns.invoice_cns_amount})`;

/** Cents, both ends included. Either may be missing. */
function amountWithin(amount: Sql, value: unknown): Sql | undefined {
  const [least, most] = (Array.isArray(value) ? value : []).map((end) => Number.parseInt(textOf(end), 10));
  const conditions = [
    ...(Number.isFinite(least) ? [sql`${amount} >= ${least}`] : []),
    ...(Number.isFinite(most) ? [sql`${amount} <= ${most}`] : []),
  ];
  return conditions.length ? sql.join(conditions, ' AND ') : undefined;
}

function contains(column: string): ColumnFilter {
  return (_, value) => (textOf(value) ? ofPatients(holds(sql.named(column), textOf(value))) : undefined);
}

const patientNames = sql`(coalesce(surname, '') || ' ' || coalesce(maiden_name, '') || ' ' || coalesce(name, ''))`;

/** Most texts are ASCII and need no accent folding. */
function holds(text: Sql, typed: string): Sql {
  const plain = fold(typed);
  return sql`(instr(lower(${text}), ${plain}) > 0
    OR length(${text}) <> octet_length(${text}) AND instr(lower(remove_diacritics(${text})), ${plain}) > 0)`;
}

/**
 * The unary plus stops SQLite from using the patient index, so that the scan runs in list order and ends when the
 * page is full.
 */
const ofPatients = (condition: Sql) => sql`+item.patient_id IN (SELECT id FROM patients WHERE ${condition})`;

const within = (moment: Sql, value: unknown): Sql => {
  const [from, to] = Array.isArray(value) ? value.map(textOf) : [];
  return between(moment, from, to);
};

/** Days of this computer's calendar: both are included, and either may be missing. */
export function between(moment: Sql, from: string | undefined, to: string | undefined): Sql {
  const conditions = [
    ...(from ? [sql`${moment} >= ${startOf(from)}`] : []),
    ...(to ? [sql`${moment} < ${startOf(to, 1)}`] : []),
  ];
  return conditions.length ? sql.join(conditions, ' AND ') : sql`1`;
}

/** An invalid day has no start, and matches nothing. */
const startOf = (day: string, later = 0) => (isDay(day) ? startOfDay(addDays(day, later)) : null);

const textOf = (value: unknown): string =>
  typeof value === 'string' || typeof value === 'number' ? String(value).trim() : '';
const textsOf = (value: unknown): string[] => (Array.isArray(value) ? value.map(textOf).filter(Boolean) : []);
