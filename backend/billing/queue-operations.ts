import { z } from 'zod';
import type { Invoice } from '#shared/billing/invoices/invoice.ts';
import { invoiceBalance, type PaidInvoice } from '#shared/billing/payments.ts';
import { localDay } from '#shared/dates.ts';
import { groupBy } from '#shared/group-by.ts';
import { loadInvoicedCodes } from '../agenda/agenda.ts';
import { day, listOf, rowId } from '../core/calls/fields.ts';
import { type Database, sql } from '../core/database.ts';
import { operation } from '../core/operation.ts';
import { listQueueCards } from '../patients/patients.ts';
import { codesOperations } from './codes/codes-operations.ts';
import { listOpenEstimates } from './estimates/estimates.ts';
import { historyKinds } from './history/history-kinds.ts';
import { billingOperations } from './operations.ts';
import { billingSettings } from './settings.ts';
import { findVisitDays } from './visit-day.ts';

/** A list, or ids separated by commas. */
const ids = z.preprocess(
  (given) =>
    typeof given === 'string' && !given.startsWith('[')
      ? given
          .split(',')
          .map((each) => Math.trunc(Number(each)))
          .filter((each) => each > 0)
      : given,
  listOf(rowId, 2000),
) as unknown as z.ZodType<number[], number[]>;

/** What the agenda's queue needs for paying, at the routes under which other programs ask the agenda for it. */
export const queueOperations = {
  /**
   * The cards of the day's patients, with their unpaid invoices, the acts invoiced `since` a day, if any, and the day of
   * the visit that is billed next. `actDays` are the days of the acts that are asked for.
   */
  'queue-patient-summaries': operation('GET calendar/patients/queue-summaries', {
    needs: 'user',
    reads: ['patients', 'record', 'invoices'],
    input: { ids, since: day.optional(), actDays: listOf(day).optional() },
    run({ ids, since, actDays }, { db }) {
      const today = localDay();
      const latestInvoiceId = db.value<number>`SELECT coalesce(max(id), 0) FROM invoices`!;
      const days = { first: since && since < today ? since : today, last: today };
      const invoiced = loadInvoicedCodes(db, ids, days, actDays);
      const visitDays = findVisitDays(db, ids);
      const unpaid = groupBy(listUnpaidInvoices(db, ids), ({ patientId }) => patientId);
      return listQueueCards(db, ids).map((card) => ({
        ...card,
        unpaidInvoices: unpaid.get(card.id) ?? [],
        invoicedCodes: invoiced.get(card.id) ?? null,
        latestInvoiceId,
        visitDay: visitDays.get(card.id) ?? today,
      }));
    },
  }),
  /** The patient's dental estimates that haven't become an invoice yet. */
  'queue-patient-estimations': operation('GET calendar/patients/:patientId/estimations', {
    needs: 'user',
    reads: 'invoices',
    input: { patientId: rowId },
    run: ({ patientId }, { db }) => listOpenEstimates(db, patientId),
  }),
  'queue-patient-prefactures': {
    ...billingOperations['get-invoice-previews-by-patient'],
    route: 'GET calendar/patients/:patientId/prefactures',
  },
  'queue-cns-templates': {
    ...codesOperations['get-cns-codes-templates'],
    route: 'GET calendar/cns-templates',
  },
  'queue-cns-indexes': { ...codesOperations['get-cns-indexes'], route: 'GET calendar/cns/indexes' },
  'queue-cns-codes': {
    ...codesOperations['fetch-cns-codes-indexed-by-code-data'],
    route: 'GET calendar/cns/codes-indexed-by-code',
    needs: 'user',
  },
  'is-invoice-payment-in-modal': operation('GET settings/is-invoice-payment-in-modal', {
    needs: 'user',
    reads: 'settings',
    run: (_, { db }) => billingSettings(db).paymentInModal,
  }),
} as const;

type OwedInvoice = PaidInvoice & Pick<Invoice, 'id' | 'patient_id' | 'created_at' | 'total_amount' | 'data'>;

/** What these patients still owe, the newest first. `patientAmount` is the open amount. */
function listUnpaidInvoices(db: Database, patientIds: readonly number[]) {
  const open = db.all<OwedInvoice>`
    SELECT id, patient_id, created_at, total_amount, data, patient_amount, paid_by_patient_at, patient_amount_2,
      paid_by_patient_at_2, cns_amount, paid_by_cns_at
    FROM invoices AS item
    WHERE patient_id IN ${sql.list(patientIds)} AND ${historyKinds.invoice.isOpen!} ORDER BY created_at DESC`;
  return open.flatMap((invoice) => {
    const { id, patient_id: patientId, created_at: createdAt, total_amount: totalAmount, data } = invoice;
    const patientAmount = invoiceBalance(invoice).dueByPatient;
    return patientAmount > 0 ? { id, patientId, createdAt, patientAmount, totalAmount, data } : [];
  });
}
