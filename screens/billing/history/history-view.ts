import { useCallback, useEffect, useState } from 'react';
import { useLocation, useNavigate } from 'react-router';
import type { HistoryKey } from '#shared/billing/invoices/invoice-history.ts';
import type { InvoiceListStatus } from '#shared/billing/invoices/invoice-status.ts';
import { addDays, localDay } from '#shared/dates.ts';
import type { InputOf } from '../../data/operations.ts';

/** The history's filters. */
interface HistoryFilters {
  /** Names, matricule or number of an invoice, as typed. */
  text: string;
  patientId: number | null;
  /** An empty list means all statuses. */
  statuses: readonly InvoiceListStatus[];
  /** Values of `invoice_type`. */
  payers: readonly string[];
  /** Values of `invoice_payment_method`. */
  methods: readonly string[];
  /** The other column filters, by their id. */
  more: Readonly<Record<string, unknown>>;
  period: Period;
}

/** The filters with the sort order and the selection. */
export interface HistoryView extends HistoryFilters {
  order: NonNullable<InputOf<'get-invoices'>['order']>;
  descending: boolean;
  /** The selected row, and whether its side panel is open. */
  chosen: HistoryKey | null;
  isOpen: boolean;
}

/** An inclusive range of days, open at either end, on the invoice date or the payment date. */
export interface Period {
  of: 'created' | 'paid';
  from: string | null;
  to: string | null;
}

export const always: Period = { of: 'created', from: null, to: null };
export const yearOf = (year: number): Period => ({ ...always, from: `${year}-01-01`, to: `${year}-12-31` });
export const lastMonths = (): Period => ({ ...always, from: addDays(localDay(), -365) });

const noFilters: HistoryFilters = {
  text: '',
  patientId: null,
  statuses: [],
  payers: [],
  methods: [],
  more: {},
  period: always,
};
export const everything: HistoryView = {
  ...noFilters,
  order: 'date',
  descending: true,
  chosen: null,
  isOpen: false,
};

/** The navigation state by which other pages preset the history's filters. */
interface HistoryLink {
  filters?: readonly { id: string; value: unknown }[];
  view?: HistoryView;
}

/** The view is persisted in the browser history entry, so that going back restores the same list and row. */
export function useHistoryView(): [HistoryView, (change: Partial<HistoryView>) => void] {
  const navigate = useNavigate();
  const link = useLocation().state as HistoryLink | null;
  const [first] = useState(() => ({ ...viewOf(link?.filters ?? []), ...link?.view }));
  const [view, setView] = useState<HistoryView>(first);
  useEffect(() => {
    // The entry that the page was opened with leads to the same view.
    if (view === first) return;
    void navigate('.', { replace: true, state: { view } satisfies HistoryLink });
  }, [view]);
  const change = useCallback((changes: Partial<HistoryView>) => {
    const isOtherList = Object.keys(changes).some((name) => name in noFilters);
    setView((before) => ({ ...before, ...(isOtherList && { chosen: null }), ...changes }));
  }, []);
  return [view, change];
}

function viewOf(filters: NonNullable<HistoryLink['filters']>): HistoryView {
  const { patient_id, invoice_status, invoice_type, invoice_payment_method, invoice_created_at, ...more } =
    Object.fromEntries(filters.map(({ id, value }) => [id, value]));
  const listOf = (value: unknown) => (Array.isArray(value) ? value : []);
  const [from = null, to = null] = listOf(invoice_created_at);
  return {
    ...everything,
    patientId: Number(patient_id) || null,
    statuses: listOf(invoice_status),
    payers: listOf(invoice_type),
    methods: listOf(invoice_payment_method),
    period: { ...always, from, to },
    more,
  };
}

/** `invoiceId` is what the text decodes to, if it may be a number in letters. */
export function searchOf(view: HistoryView, invoiceId?: number): InputOf<'get-invoices'> {
  const { text, patientId, statuses, payers, methods, more, period, order, descending } = view;
  const { from, to } = period;
  const paid = period.of === 'paid';
  return {
    filters: [
      { id: 'text', value: invoiceId ? [text.trim(), invoiceId] : text.trim() },
      { id: 'invoice_status', value: statuses },
      { id: 'invoice_type', value: payers },
      { id: 'invoice_payment_method', value: methods },
      { id: 'invoice_paid_at', value: paid ? [from, to] : [] },
      ...Object.entries(more).map(([id, value]) => ({ id, value })),
    ],
    patientId: patientId ?? undefined,
    createdFrom: (!paid && from) || undefined,
    createdTo: (!paid && to) || undefined,
    order,
    descending,
  };
}
