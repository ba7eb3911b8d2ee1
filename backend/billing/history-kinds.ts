/*
 * Supplies the SQL from which estimates, previews, invoices and failed direct payments are read as
 * rows of one shape. Nothing runs here: a query takes a kind's source, listing condition and order
 * and selects its column expressions, all of which call the main record `item`. The invoice status
 * also needs the `payer` join. Its CASE takes the first branch that holds, and for ordinary unpaid
 * invoices it goes from the latest stage back to the earliest, so moving a branch changes the
 * result: an invoice with both reminders must meet `rappel2_at` before `rappel1_at`.
 */
import type { InvoiceHistoryRow } from '#shared/billing/invoice-history.ts';
import { type Sql, sql } from '../db/database.ts';

/** What the billing history tells of one kind of record. Its row is `item`, its patient's card `patients`. */
export interface HistoryKind {
  /**
   * The main table must be called `item`, since the other fragments rely on that alias. A joined
   * table may add at most one match per record, or the record would be listed and counted twice.
   */
  from: Sql;
  /** Not removed for good. */
  isListed: Sql;
  /**
   * Paging resumes with a comparison on the same ids, such as `item.id < 40` after a page that
   * ended at 40. The order and that comparison must therefore change together, or pages would skip
   * or repeat rows.
   */
  order: Sql;
  /** What the columns of a history row hold; the columns that a kind lacks are null. */
  columns: Partial<Record<keyof InvoiceHistoryRow, Sql>>;
  /** The act lines, which long lists leave out. */
  data: Sql;
  /** The numbers that a search looks through. */
  numbers: Sql[];
}

const createdAt = sql`item.created_at`;
const total = sql`item.total_amount`;

/** A direct payment whose patient still owes his part, whether or not the CNS has paid its own. */
export const isPidPatientDue = sql`(item.is_pid = 1 AND item.patient_amount > 0
  AND item.paid_by_patient_at IS NULL AND item.deleted_at IS NULL)`;

/**
 * One payment must equal the total, or two must add up to it exactly. With a total of 7000 cents,
 * a first payment of 4000 isn't enough; a dated second one of 3000 makes it paid. A missing second
 * amount makes the sum null, so that half doesn't hold.
 */
const isPaidByPatient = sql`(item.paid_by_patient_at IS NOT NULL AND item.patient_amount = item.total_amount
  OR item.paid_by_patient_at_2 IS NOT NULL AND item.patient_amount + item.patient_amount_2 = item.total_amount)`;

/** A sent invoice or reminder calls for the next one after 30 days. */
const isDue = (sentAt: Sql) => sql`${sentAt} < date('now', '-30 days')`;

/** Where an invoice stands. Those of the CNS's own payers get no reminders. */
export const invoiceStatusExpression = sql`CASE
  WHEN item.deleted_at IS NOT NULL THEN 'deleted'
  WHEN item.is_pid = 1 THEN CASE
    WHEN item.paid_by_cns_at IS NULL THEN 'pid_not_checked'
    WHEN ${isPidPatientDue} THEN 'pid_patient_due' ELSE 'paid' END
  WHEN payer.is_cns = 1 THEN CASE
    WHEN item.paid_by_cns_at IS NOT NULL THEN 'paid'
    WHEN item.mail_at IS NOT NULL THEN 'invoice_sent' ELSE 'invoice_not_sent' END
  WHEN ${isPaidByPatient} THEN 'paid'
  WHEN item.tribunal_at IS NOT NULL THEN 'tribunal_sent'
  WHEN item.rappel2_at IS NOT NULL THEN iif(${isDue(sql`item.rappel2_at`)}, 'ready_for_final', 'rappel2_sent')
  WHEN item.rappel1_at IS NOT NULL THEN iif(${isDue(sql`item.rappel1_at`)}, 'ready_for_rappel2', 'rappel1_sent')
  WHEN item.mail_at IS NOT NULL THEN iif(${isDue(sql`item.mail_at`)}, 'ready_for_rappel1', 'invoice_sent')
  ELSE 'invoice_not_sent' END`;

/** The latest child that is still there. */
export const childIdOf = (invoice: Sql) => sql`(SELECT max(child.id) FROM invoices AS child
  WHERE child.parent_id = ${invoice} AND child.deleted_at IS NULL AND child.fully_deleted_at IS NULL)`;

/**
 * Reads one field of a direct payment's stored result, so 'correlationID' becomes the path
 * `$.totalResult.correlationID`. The CASE tests the text first because `json_extract` raises an
 * error on malformed JSON, which would fail the whole list. Other invoices get null.
 */
const totalResult = (name: string) =>
  sql`CASE WHEN item.is_pid = 1 AND json_valid(item.data) THEN json_extract(item.data, ${`$.totalResult.${name}`}) END`;
/**
 * Works on the stored answer in the same guarded way. A dotted name reaches into nested objects:
 * 'paymentAtSend.paidAt' becomes `$.paymentAtSend.paidAt`. No answer, a missing key and a JSON
 * null all come out as null, so callers that need 0 or 1 wrap their test in `coalesce`.
 */
const cnsAnswer = (name: string) =>
  sql`CASE WHEN json_valid(item.econnector_response) THEN json_extract(item.econnector_response, ${`$.${name}`}) END`;

/** The invoice's own columns, in the history under the same name behind "invoice_". */
const own = Object.fromEntries(
  [
    'is_pid',
    'v2',
    'created_at',
    'total_amount',
    'patient_amount',
    'cns_amount',
    'paid_by_patient_at',
    'payment_method',
    'bank_account_id',
    'patient_amount_2',
    'paid_by_patient_at_2',
    'payment_method_2',
    'bank_account_id_2',
    'paid_by_cns_at',
    'cns_bank_account_id',
    'mail_at',
    'rappel1_at',
    'rappel2_at',
    'tribunal_at',
    'other_payer_id',
  ].map((column) => [`invoice_${column}`, sql`item.${sql.named(column)}`]),
);

/**
 * `satisfies` checks each entry yet keeps the exact keys, so `historyKinds.invoice` stays known to
 * the compiler. Left joins keep invoices without a payer or an email, and `max(id)` picks the
 * latest email alone. `invoice_cns_original_current` compares with IS, which lets two nulls match:
 * an invoice sent without a second payment stays current until one is recorded. Failed payments
 * sort by invoice before their own id, so that they can be merged with the invoices. An estimate
 * both sent and converted shows as sent, since that branch comes first.
 */
export const historyKinds = {
  estimation: {
    from: sql`dent_estimations AS item`,
    isListed: sql`item.fully_deleted_at IS NULL`,
    order: sql`item.id DESC`,
    columns: {
      estimation_id: sql`item.id`,
      invoice_status: sql`CASE WHEN item.deleted_at IS NOT NULL THEN 'deleted' WHEN item.mail_at IS NOT NULL
        THEN 'estimation_sent' WHEN item.converted_to_invoice_id IS NOT NULL THEN 'estimation_converted' ELSE 'Devis' END`,
      invoice_type: sql`'Devis'`,
      invoice_created_at: createdAt,
      invoice_total_amount: total,
      invoice_mail_at: sql`item.mail_at`,
    },
    data: sql`item.data`,
    numbers: [],
  },
  preview: {
    from: sql`invoices_preview AS item`,
    isListed: sql`1`,
    order: sql`item.id DESC`,
    columns: {
      invoice_preview_id: sql`item.id`,
      invoice_status: sql`'Prefacture'`,
      invoice_type: sql`'Prefacture'`,
      invoice_created_at: createdAt,
      invoice_total_amount: total,
    },
    data: sql`item.data`,
    numbers: [],
  },
  invoice: {
    from: sql`invoices AS item LEFT JOIN other_payers AS payer ON payer.id = item.other_payer_id
      LEFT JOIN invoice_emails AS email ON email.id = (
        SELECT max(id) FROM invoice_emails WHERE invoice_id = item.id)`,
    isListed: sql`item.fully_deleted_at IS NULL`,
    order: sql`item.id DESC`,
    columns: {
      ...own,
      invoice_id: sql`item.id`,
      invoice_custom_number: sql`item.custom_invoice_number`,
      invoice_status: invoiceStatusExpression,
      invoice_pid_patient_due: isPidPatientDue,
      invoice_type: sql`coalesce(payer.short_name, iif(item.is_pid = 1, 'PID', 'Classique'))`,
      invoice_other_payer: sql`payer.short_name`,
      invoice_child_id: childIdOf(sql`item.id`),
      invoice_memoire_id: totalResult('idMemoireHonoraire'),
      invoice_simulation_id: totalResult('identifiantReponseSimulation'),
      invoice_correlation_id: totalResult('correlationID'),
      invoice_has_econnector_response: sql`item.econnector_response IS NOT NULL`,
      invoice_econnector_document_id: cnsAnswer('identifiantExterneDocument'),
      invoice_econnector_accepted: sql`coalesce(${cnsAnswer('identifiantExterneDocument')} <> ''
        AND json_type(item.econnector_response, '$.statut') = 'true', 0)`,
      invoice_cns_original_current: sql`coalesce(${cnsAnswer('paymentAtSend')} IS NOT NULL
        AND ${cnsAnswer('paymentAtSend.paidAt')} IS item.paid_by_patient_at
        AND ${cnsAnswer('paymentAtSend.patientAmount')} IS item.patient_amount
        AND ${cnsAnswer('paymentAtSend.secondPaidAt')} IS item.paid_by_patient_at_2
        AND ${cnsAnswer('paymentAtSend.secondPatientAmount')} IS item.patient_amount_2, 0)`,
      invoice_payer_changes: sql`CASE WHEN json_valid(item.changes_history) THEN (
        SELECT json_group_array(json(value)) FROM json_each(item.changes_history)
        WHERE type = 'object' AND value ->> 'field' = 'payer') END`,
      invoice_email_status: sql`email.status`,
      invoice_email_kind: sql`email.kind`,
      invoice_email_recipient: sql`email.recipient`,
      invoice_email_sent_at: sql`email.sent_at`,
      invoice_email_error: sql`email.error`,
    },
    data: sql`item.data`,
    numbers: [sql`item.id`, sql`item.custom_invoice_number`],
  },
  failed: {
    from: sql`pid_history AS item`,
    isListed: sql`item.fully_deleted_at IS NULL`,
    order: sql`item.invoice_id DESC, item.id DESC`,
    columns: {
      pid_history_id: sql`item.id`,
      invoice_id: sql`item.invoice_id`,
      invoice_status: sql`iif(item.deleted_at IS NULL, 'pid_failed', 'deleted')`,
      invoice_is_pid: sql`1`,
      invoice_created_at: createdAt,
      invoice_total_amount: total,
      invoice_patient_amount: sql`item.patient_amount`,
      invoice_cns_amount: sql`item.cns_amount`,
      // What the CNS objected to is read in the list itself.
      invoice_data: sql`item.data`,
    },
    data: sql`item.data`,
    numbers: [sql`item.invoice_id`],
  },
} satisfies Record<string, HistoryKind>;
