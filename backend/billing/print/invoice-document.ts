/*
 * Composes the queries that gather an invoice, a preview or an estimate together with its patient
 * and doctor into one flat row for printing, and the shorter rows for reports. The queries share
 * SQL fragments that rely on fixed aliases: the document is called `item`, and its patient and
 * doctor are joined as `patients` and `doctors`. Columns come out with a prefix such as `patient_`
 * or `invoice_`, and the row types are derived with the same prefixes. withPeople adds the
 * guardian and the paying organisation, for a stored invoice as well as for one made up from
 * values.
 */
import type { Invoice } from '#shared/billing/invoices/invoice.ts';
import { type Database, type Sql, sql } from '../../core/database.ts';
import { isCounted, ofPatient } from '../accounts/period.ts';
import { childIdOf } from '../history/history-kinds.ts';

type Text = string | null;
/**
 * Mirrors in types what `prefixed` does in SQL: with 'patient', a key `name` becomes
 * `patient_name`. Intersecting with string leaves out keys that can't stand in a template.
 */
type Prefixed<Prefix extends string, Columns> = {
  [Name in keyof Columns & string as `${Prefix}_${Name}`]: Columns[Name];
};

interface Address {
  address: Text;
  house_number: Text;
  postal_code: Text;
  city: Text;
  country: Text;
}
interface Person extends Address {
  title: Text;
  name: Text;
  maiden_name: Text;
  surname: Text;
}

/** An invoice with everything that its printed page, its e-mail and its CNS message need. */
export type InvoiceDocumentRow = Prefixed<
  'invoice',
  Pick<Invoice, (typeof invoiceColumns)[number]> & {
    /**
     * These three aren't in `invoiceColumns`; withPeople selects them by hand, and `custom_number`
     * is read from the column `custom_invoice_number`.
     */
    custom_number: Text;
    number_format: Text;
    child_id: number | null;
  }
> &
  Prefixed<
    'patient',
    Person & { id: number; matricule: number; insurance: Text; birth_date: Text; no_matricule: number }
  > &
  Prefixed<'guardian', { patient_id: number | null } & Person> &
  Prefixed<'payer_org', { id: number | null; name: Text } & Address> &
  Prefixed<
    'doctor',
    {
      id: number;
      code_prestataire: string;
      health_id: string;
      details: Text;
      bank_details: Text;
      address: Text;
      title_name_surname: string;
    }
  >;

/**
 * This one list drives the SELECT of withPeople, the invoice part of InvoiceDocumentRow and the
 * columns made up in addressInvoice, so a column added here reaches all three. `as const` keeps
 * the literal names for the types, and `satisfies` rejects a name that Invoice doesn't have.
 */
const invoiceColumns = [
  'id',
  'created_at',
  'mail_at',
  'rappel1_at',
  'rappel2_at',
  'data',
  'details',
  'total_amount',
  'patient_amount',
  'cns_amount',
  'is_pid',
  'v2',
  'paid_by_patient_at',
  'patient_amount_2',
  'paid_by_patient_at_2',
  'payment_method',
  'bank_account_id',
  'cns_bank_account_id',
  'paid_by_cns_at',
  'other_payer_id',
  'changes_history',
  'deleted_at',
] as const satisfies readonly (keyof Invoice)[];

const addressColumns = ['address', 'house_number', 'postal_code', 'city', 'country'];
const personColumns = ['title', 'name', 'maiden_name', 'surname', ...addressColumns];

/** `patients.name AS patient_name, …` */
const prefixed = (table: string, prefix: string, columns: readonly string[]): Sql =>
  sql.join(
    columns.map(
      (column) => sql`${sql.named(table)}.${sql.named(column)} AS ${sql.named(`${prefix}_${column}`)}`,
    ),
    ', ',
  );

/** A deleted invoice can still be read; one that was removed for good can't. */
export const getInvoiceForDocument = (db: Database, id: number): InvoiceDocumentRow | undefined =>
  db.get<InvoiceDocumentRow>`
    ${withPeople(sql`invoices`)} WHERE item.id = ${id} AND item.fully_deleted_at IS NULL`;

/** The columns of an invoice that stands in no table, because another feature keeps it as something else. */
export type UnstoredInvoice = Partial<Record<(typeof invoiceColumns)[number], string | number | null>> & {
  id: number;
  /**
   * The patient is joined by this id; if there is no such patient, addressInvoice returns
   * undefined.
   */
  patient_id: number;
  custom_invoice_number: string;
};

/** The same for such an invoice: its patient, and through whom it goes. */
export function addressInvoice(db: Database, invoice: UnstoredInvoice): InvoiceDocumentRow | undefined {
  // Widened to plain string keys, because the lookup below also asks for `invoice_number_format`,
  // which the type doesn't declare.
  const values: Record<string, string | number | null | undefined> = invoice;
  // withPeople names every one of these columns, so each must exist in the made-up row, as NULL if
  // it has no value. An invoice { id: 7, patient_id: 1, custom_invoice_number: 'F-3' } becomes
  // SELECT 7 AS id, NULL AS created_at, and so on to 1 AS patient_id, 'F-3' AS
  // custom_invoice_number, NULL AS invoice_number_format.
  const columns = [...invoiceColumns, 'patient_id', 'custom_invoice_number', 'invoice_number_format'].map(
    (column) => sql`${values[column] ?? null} AS ${sql.named(column)}`,
  );
  // No WHERE is needed, since the subquery yields exactly one row.
  return db.get<InvoiceDocumentRow>`${withPeople(sql`(SELECT ${sql.join(columns, ', ')})`)}`;
}

/**
 * Takes a table or a subquery in brackets and gives it the alias `item`. Guardian and organisation
 * are left joins, so an invoice without them still comes back; patient and doctor are inner joins
 * and must exist. The fragments declared further down are read when this function is called, so
 * their place in the module doesn't matter.
 */
const withPeople = (invoices: Sql) => sql`
  SELECT ${prefixed('item', 'invoice', invoiceColumns)}, custom_invoice_number AS invoice_custom_number,
    invoice_number_format, ${childIdOf(sql`item.id`)} AS invoice_child_id,
    ${patientAndDoctor},
    guardian.id AS guardian_patient_id, ${prefixed('guardian', 'guardian', personColumns)},
    payer_org.id AS payer_org_id, payer_org.name AS payer_org_name,
    ${prefixed('payer_org', 'payer_org', addressColumns)}
  FROM ${invoices} AS item ${joinPatientAndDoctor}
  LEFT JOIN patients AS guardian ON guardian.id = ${guardianOfPatient}
  LEFT JOIN payer_organizations AS payer_org ON payer_org.id = ${payerOrganizationOfPatient}`;

/**
 * A preview carries the patient and doctor columns but no guardian or organisation, so a page
 * built from it can't address them.
 */
export type InvoicePreviewDocumentRow = { invoice_preview_id: number } & Pick<
  InvoiceDocumentRow,
  | Extract<keyof InvoiceDocumentRow, `patient_${string}` | `doctor_${string}`>
  | 'invoice_created_at'
  | 'invoice_data'
  | 'invoice_total_amount'
>;

export function getInvoicePreviewForDocument(
  db: Database,
  id: number,
): InvoicePreviewDocumentRow | undefined {
  // There is no check for deletion: previews are removed from the table outright, not marked.
  return db.get<InvoicePreviewDocumentRow>`
    SELECT item.id AS invoice_preview_id,
      ${prefixed('item', 'invoice', ['created_at', 'data', 'total_amount'])}, ${patientAndDoctor}
    FROM invoices_preview AS item ${joinPatientAndDoctor} WHERE item.id = ${id}`;
}

export type EstimationDocumentRow = Omit<InvoicePreviewDocumentRow, 'invoice_preview_id'> & {
  estimation_id: number;
  estimation_uuid: Text;
  invoice_remarks: Text;
  invoice_not_for_cns: number | null;
  invoice_devis_kind: Text;
  invoice_prothese_provisoire: number;
  invoice_devis_documents: Text;
  invoice_accident_number: Text;
  invoice_accident_date: Text;
  invoice_deleted_at: Text;
};

export function getEstimationForDocument(db: Database, id: number): EstimationDocumentRow | undefined {
  const columns = ['created_at', 'data', 'total_amount', 'remarks', 'not_for_cns', 'prothese_provisoire'];
  // `kind` and `documents` are renamed by hand because they come out as `invoice_devis_…`, which
  // the plain prefix wouldn't give. An estimate with `deleted_at` set is still returned, with that
  // date in the row.
  return db.get<EstimationDocumentRow>`
    SELECT item.id AS estimation_id, item.uuid AS estimation_uuid, item.kind AS invoice_devis_kind,
      item.documents AS invoice_devis_documents, ${patientAndDoctor},
      ${prefixed('item', 'invoice', [...columns, 'accident_number', 'accident_date', 'deleted_at'])}
    FROM dent_estimations AS item ${joinPatientAndDoctor} WHERE item.id = ${id} AND item.fully_deleted_at IS NULL`;
}

/**
 * Unlike `invoiceColumns`, this list has the method and account of the second payment, and it
 * leaves out the act data.
 */
const reportColumns = [
  'id',
  'created_at',
  'is_pid',
  'v2',
  'mail_at',
  'other_payer_id',
  'total_amount',
  'cns_amount',
  'paid_by_cns_at',
  'cns_bank_account_id',
  'patient_amount',
  'paid_by_patient_at',
  'payment_method',
  'bank_account_id',
  'patient_amount_2',
  'paid_by_patient_at_2',
  'payment_method_2',
  'bank_account_id_2',
] as const satisfies readonly (keyof Invoice)[];
const reportedOfPatient = ['name', 'maiden_name', 'surname', 'matricule', 'insurance'] as const;

export type InvoiceReportRow = Prefixed<'invoice', Pick<Invoice, (typeof reportColumns)[number]>> &
  Pick<
    InvoiceDocumentRow,
    | 'invoice_custom_number'
    | 'patient_id'
    | `patient_${(typeof reportedOfPatient)[number]}`
    | 'doctor_title_name_surname'
  > & {
    patient_name_surname: string;
  };

/** For the accounts: every invoice that counts, the latest first. */
export function listInvoicesForReports(db: Database): InvoiceReportRow[] {
  // The left join keeps an invoice in the list even if its patient's row is gone. Each part of the
  // full name is coalesced because `||` with a NULL gives NULL: a missing first name with 'Weber'
  // yields ' Weber', not nothing.
  return db.all<InvoiceReportRow>`
    SELECT ${prefixed('item', 'invoice', reportColumns)}, custom_invoice_number AS invoice_custom_number,
      item.patient_id, ${sql.join(
        reportedOfPatient.map((column) => sql`${ofPatient(column)} AS ${sql.named(`patient_${column}`)}`),
        ', ',
      )}, ${doctorInFull},
      coalesce(${ofPatient('name')}, '') || ' ' || coalesce(${ofPatient('surname')}, '') AS patient_name_surname
    FROM invoices AS item LEFT JOIN patients ON patients.id = item.patient_id ${joinDoctor}
    WHERE ${isCounted} ORDER BY item.id DESC`;
}

/** The first digits of a matricule are the day of birth. */
const beginsWithBirthDay = sql`(patients.matricule GLOB '[12][0-9][0-9][0-9][0-9][0-9][0-9][0-9]*'
  AND substr(patients.matricule, 5, 2) BETWEEN '01' AND '12' AND substr(patients.matricule, 7, 2) BETWEEN '01' AND '31')`;
/**
 * A stored birth date wins. Otherwise the matricule supplies it: '1985031512345' gives
 * '1985-03-15'. If its digits 5 to 8 can't be a month and a day, as in '19851332…', the empty
 * stored value is returned as it is.
 */
const birthDateOf = sql`CASE WHEN coalesce(patients.birth_date, '') = '' AND ${beginsWithBirthDay}
  THEN substr(patients.matricule, 1, 4) || '-' || substr(patients.matricule, 5, 2) || '-' || substr(patients.matricule, 7, 2)
  ELSE patients.birth_date END`;
/**
 * The patient's own mark comes first. Without it, a matricule passes if it has 13 characters and
 * begins with a day: '1985031512345' gives 0, and the same number one digit short gives 1.
 */
const hasNoMatricule = sql`CASE WHEN patients.no_matricule = 1 THEN 1
  ELSE NOT (length(patients.matricule) = 13 AND ${beginsWithBirthDay}) END`;

/**
 * concat_ws skips a NULL, so a doctor without a title becomes 'Anna Weber'. A title stored as an
 * empty text would still leave a leading space, which trim removes.
 */
const doctorInFull = sql`trim(concat_ws(' ', doctors.title, doctors.name, doctors.surname)) AS doctor_title_name_surname`;

/** The patient, and the doctor as he is today. */
const patientAndDoctor = sql`
  patients.id AS patient_id, patients.matricule AS patient_matricule, patients.insurance AS patient_insurance,
  ${prefixed('patients', 'patient', personColumns)},
  ${birthDateOf} AS patient_birth_date, ${hasNoMatricule} AS patient_no_matricule,
  ${prefixed('doctors', 'doctor', ['id', 'code_prestataire', 'health_id', 'details', 'bank_details', 'address'])},
  ${doctorInFull}`;
/**
 * Picks the doctor with the highest id that isn't deleted, whichever document is read. It matches
 * a single row, so it can't multiply the documents, but without such a doctor the queries that use
 * it return nothing.
 */
const joinDoctor = sql`JOIN doctors ON doctors.id = (SELECT max(id) FROM doctors WHERE deleted_at IS NULL)`;
const joinPatientAndDoctor = sql`JOIN patients ON patients.id = item.patient_id ${joinDoctor}`;

/** To whom a patient's invoices go in his place: his guardian's card, or the first organisation that pays for him. */
const guardianOfPatient = sql`(
  SELECT card.id FROM patient_relations
  JOIN patients AS card ON card.deleted_at IS NULL AND card.id = iif(patient_id = patients.id, related_patient_id, patient_id)
  WHERE (patient_id = patients.id AND relation_type = 'guardian')
    OR (related_patient_id = patients.id AND relation_type = 'ward')
  ORDER BY patient_relations.id LIMIT 1)`;
/**
 * Meant to stand inside a query that has `patients` in scope, as it refers to the outer row. The
 * lowest position wins.
 */
const payerOrganizationOfPatient = sql`(
  SELECT organization_id FROM patient_payer_organizations WHERE patient_id = patients.id ORDER BY position LIMIT 1)`;

export interface InvoiceAddressee {
  patientId: number;
  guardianId: number | null;
  payerOrganizationId: number | null;
}

/** Through whom the invoices of these patients go. */
export function getInvoiceAddressees(db: Database, patientIds: readonly number[]): InvoiceAddressee[] {
  // The organisation's id is looked up in its own table, so a link to one that no longer exists
  // gives null, as it does in withPeople. Rows come in no promised order, a repeated id gives one
  // row and an unknown id none, so match them by `patientId`.
  return db.all<InvoiceAddressee>`
    SELECT patients.id AS patientId, ${guardianOfPatient} AS guardianId,
      (SELECT id FROM payer_organizations WHERE id = ${payerOrganizationOfPatient}) AS payerOrganizationId
    FROM patients WHERE id IN ${sql.list(patientIds)}`;
}
