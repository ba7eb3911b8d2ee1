import type { InvoiceHistoryRow } from '#shared/billing/invoices/invoice-history.ts';
import { type Sql, sql } from '../../core/database.ts';
import { claimingStatement } from '../statements/claims.ts';

/** How the billing history reads one kind of record. Its row is aliased `item`, and its patient's card `patients`. */
export interface HistoryKind {
  /** The tables that a filter searches, and those from which a row is read. */
  searched: Sql;
  from: Sql;
  /** Neither removed for good nor of a patient whose card was removed. */
  isListed: Sql;
  /** Holds for all that is neither paid nor deleted. */
  isOpen?: Sql;
  /** The numbers that a search looks through. */
  numbers: Sql[];
  /** What each column of a history row holds. */
  columns: Columns;
  /** All columns as a statement selects them, without the act lines and with them. */
  select: Sql;
  selectWithData: Sql;
}

type Columns = Record<keyof InvoiceHistoryRow, Sql>;

function kind(
  own: Omit<HistoryKind, 'columns' | 'select' | 'selectWithData'> & { columns: Partial<Columns> },
): HistoryKind {
  const columns = { ...defaultColumns, ...own.columns };
  return {
    ...own,
    isListed: sql`${own.isListed} AND ${hasPatient}`,
    columns,
    select: selectionOf(columns),
    selectWithData: selectionOf({ ...columns, invoice_data: sql`item.data` }),
  };
}

/**
 * Few cards are deleted, so excluding them is quicker than joining each patient's card. NOT IN would also ask for every
 * row whether one of them is NULL.
 */
const hasPatient = sql`iif(item.patient_id IN (
  SELECT id FROM deleted_patients WHERE id NOT IN (SELECT id FROM patients)), 0, 1)`;

const selectionOf = (columns: Columns): Sql =>
  sql.join(
    Object.entries(columns).map(([name, value]) => sql`${value} AS ${sql.named(name)}`),
    ', ',
  );

const none = sql`NULL`;
const no = sql`0`;

/** The default for each column that a kind lacks. */
const defaultColumns: Columns = {
  estimation_id: none,
  invoice_preview_id: none,
  pid_history_id: none,
  invoice_id: none,
  invoice_custom_number: none,
  invoice_number_format: none,
  invoice_status: none,
  invoice_pid_patient_due: no,
  invoice_type: none,
  invoice_is_pid: none,
  invoice_v2: none,
  invoice_created_at: sql`item.created_at`,
  invoice_total_amount: sql`item.total_amount`,
  invoice_patient_amount: no,
  invoice_cns_amount: no,
  invoice_due_amount: no,
  invoice_paid_by_patient_at: none,
  invoice_payment_method: none,
  invoice_bank_account_id: none,
  invoice_patient_amount_2: none,
  invoice_paid_by_patient_at_2: none,
  invoice_payment_method_2: none,
  invoice_bank_account_id_2: none,
  invoice_paid_by_cns_at: none,
  invoice_cns_bank_account_id: none,
  invoice_mail_at: none,
  invoice_rappel1_at: none,
  invoice_rappel2_at: none,
  invoice_tribunal_at: none,
  invoice_other_payer_id: none,
  invoice_other_payer: none,
  invoice_child_id: none,
  invoice_asked_with: none,
  invoice_statement_id: none,
  invoice_data: none,
  invoice_memoire_id: none,
  invoice_simulation_id: none,
  invoice_correlation_id: none,
  invoice_has_econnector_response: no,
  invoice_econnector_document_id: none,
  invoice_econnector_accepted: no,
  invoice_cns_original_current: no,
  invoice_payer_changes: none,
  invoice_email_status: none,
  invoice_email_kind: none,
  invoice_email_recipient: none,
  invoice_email_sent_at: none,
  invoice_email_error: none,
  patient_id: sql`item.patient_id`,
  patient_name: sql`patients.name`,
  patient_maiden_name: sql`patients.maiden_name`,
  patient_surname: sql`patients.surname`,
  patient_matricule: sql`patients.matricule`,
  patient_no_matricule: sql`patients.no_matricule`,
  patient_email: sql`patients.email`,
  patient_birth_date: sql`patients.birth_date`,
  patient_address: sql`patients.address`,
  patient_house_number: sql`patients.house_number`,
  patient_postal_code: sql`patients.postal_code`,
  patient_city: sql`patients.city`,
  patient_country: sql`patients.country`,
};

/** A direct payment whose patient still owes his part, whether or not the CNS has paid its own. */
export const isPidPatientDue = sql`(item.is_pid = 1 AND item.patient_amount > 0
  AND item.paid_by_patient_at IS NULL AND item.deleted_at IS NULL)`;

const isPaidByPatient = sql`(item.paid_by_patient_at IS NOT NULL AND item.patient_amount = item.total_amount
  OR item.paid_by_patient_at_2 IS NOT NULL AND item.patient_amount + item.patient_amount_2 = item.total_amount)`;

/**
 * Matches every invoice that is neither paid nor deleted, and a few others. It must repeat the partial index's
 * condition exactly, or SQLite won't use that index.
 */
const isOpen = sql`CASE
  WHEN item.deleted_at IS NOT NULL OR item.fully_deleted_at IS NOT NULL OR item.total_amount = 0 THEN 0
  WHEN item.is_pid = 1 THEN item.paid_by_cns_at IS NULL OR item.paid_by_patient_at IS NULL
  WHEN item.other_payer_id IS NOT NULL THEN item.paid_by_cns_at IS NULL
  ELSE ${isPaidByPatient} IS NOT 1 END`;

/** A sent invoice or reminder calls for the next one after 30 days. */
const isDue = (sentAt: Sql) => sql`${sentAt} < date('now', '-30 days')`;

/** An invoice's status. Nothing is owed of an invoice of 0 €, and invoices of the CNS's own payers get no reminders. */
export const invoiceStatusExpression = sql`CASE
  WHEN item.deleted_at IS NOT NULL THEN 'deleted'
  WHEN item.total_amount = 0 THEN 'paid'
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

export const dueAmount = sql`iif(item.deleted_at IS NULL, item.total_amount
  - iif(item.paid_by_patient_at IS NULL, 0, item.patient_amount)
  - iif(item.paid_by_patient_at_2 IS NULL, 0, coalesce(item.patient_amount_2, 0))
  - iif(item.paid_by_cns_at IS NULL, 0, item.total_amount - item.patient_amount), 0)`;

/** The latest child that is still there. */
export const childIdOf = (invoice: Sql) => sql`(SELECT max(child.id) FROM invoices AS child
  WHERE child.parent_id = ${invoice} AND child.deleted_at IS NULL AND child.fully_deleted_at IS NULL)`;

/** The latest live invoice made from an estimate, which is the row `item`. */
export const latestInvoiceOfEstimate = sql`(SELECT max(made_invoice.id)
  FROM json_each(iif(json_valid(item.converted_to_invoice_id), item.converted_to_invoice_id, '[]')) AS made
  JOIN invoices AS made_invoice ON made_invoice.id = made.value
  WHERE made_invoice.deleted_at IS NULL AND made_invoice.fully_deleted_at IS NULL)`;

const totalResult = (name: string) =>
  sql`CASE WHEN item.is_pid = 1 AND json_valid(item.data) THEN json_extract(item.data, ${`$.totalResult.${name}`}) END`;
const cnsAnswer = (name: string) =>
  sql`CASE WHEN json_valid(item.econnector_response) THEN json_extract(item.econnector_response, ${`$.${name}`}) END`;

/** The invoice's own columns, in the history under the same name behind "invoice_". */
const own = Object.fromEntries(
  [
    'is_pid',
    'v2',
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

const invoicesWithPayer = sql`invoices AS item LEFT JOIN other_payers AS payer ON payer.id = item.other_payer_id`;

/** A sent invoice's reminders ask for its latest child too, until it is paid or at the court. The CNS's payers get none. */
const askedWith = sql`CASE WHEN item.parent_id IS NOT NULL AND ${dueAmount} > 0 THEN (
  SELECT item.id FROM (SELECT item.id AS child_id, item.parent_id) AS linked JOIN ${invoicesWithPayer}
  WHERE item.id = linked.parent_id AND item.fully_deleted_at IS NULL AND payer.is_cns IS NOT 1
    AND ${childIdOf(sql`item.id`)} = linked.child_id AND ${invoiceStatusExpression} IN (
      'invoice_sent', 'ready_for_rappel1', 'rappel1_sent', 'ready_for_rappel2', 'rappel2_sent', 'ready_for_final')) END`;

export const historyKinds = {
  estimation: kind({
    searched: sql`dent_estimations AS item`,
    from: sql`dent_estimations AS item`,
    isListed: sql`item.fully_deleted_at IS NULL`,
    columns: {
      estimation_id: sql`item.id`,
      invoice_status: sql`CASE WHEN item.deleted_at IS NOT NULL THEN 'deleted' WHEN item.mail_at IS NOT NULL
        THEN 'estimation_sent' WHEN ${latestInvoiceOfEstimate} IS NOT NULL THEN 'estimation_converted' ELSE 'Devis' END`,
      invoice_type: sql`'Devis'`,
      invoice_mail_at: sql`item.mail_at`,
    },
    numbers: [],
  }),
  preview: kind({
    searched: sql`invoices_preview AS item`,
    from: sql`invoices_preview AS item`,
    isListed: sql`1`,
    columns: {
      invoice_preview_id: sql`item.id`,
      invoice_status: sql`'Prefacture'`,
      invoice_type: sql`'Prefacture'`,
    },
    numbers: [],
  }),
  invoice: kind({
    searched: invoicesWithPayer,
    from: sql`${invoicesWithPayer} LEFT JOIN invoice_emails AS email ON email.id = (
      SELECT max(id) FROM invoice_emails WHERE invoice_id = item.id)`,
    isListed: sql`item.fully_deleted_at IS NULL`,
    isOpen,
    columns: {
      ...own,
      invoice_id: sql`item.id`,
      invoice_custom_number: sql`item.custom_invoice_number`,
      invoice_number_format: sql`item.invoice_number_format`,
      invoice_status: invoiceStatusExpression,
      invoice_pid_patient_due: isPidPatientDue,
      invoice_due_amount: dueAmount,
      invoice_type: sql`coalesce(payer.short_name, iif(item.is_pid = 1, 'PID', 'Classique'))`,
      invoice_other_payer: sql`payer.short_name`,
      invoice_child_id: childIdOf(sql`item.id`),
      invoice_asked_with: askedWith,
      invoice_statement_id: claimingStatement,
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
    numbers: [sql`item.id`, sql`item.custom_invoice_number`],
  }),
  failed: kind({
    searched: sql`pid_history AS item`,
    from: sql`pid_history AS item`,
    isListed: sql`item.fully_deleted_at IS NULL`,
    columns: {
      pid_history_id: sql`item.id`,
      invoice_id: sql`item.invoice_id`,
      invoice_status: sql`iif(item.deleted_at IS NULL, 'pid_failed', 'deleted')`,
      invoice_is_pid: sql`1`,
      invoice_patient_amount: sql`item.patient_amount`,
      invoice_cns_amount: sql`item.cns_amount`,
      // What the CNS objected to is read in the list itself.
      invoice_data: sql`item.data`,
    },
    numbers: [sql`item.invoice_id`],
  }),
};
