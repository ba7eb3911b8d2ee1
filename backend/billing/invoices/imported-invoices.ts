import type { Invoice } from '#shared/billing/invoices/invoice.ts';
import { type Columns, type Database, type DoctorData, insert } from '../../core/database.ts';
import { announce } from '../../core/events.ts';
import { cnsBankAccountIdOf, currentDoctorId } from '../payers/bank-accounts.ts';
import { billingSettings } from '../settings.ts';
import { knownPatient } from './known-patient.ts';

const columns = {
  patientId: 'patient_id',
  createdAt: 'created_at',
  data: 'data',
  isPid: 'is_pid',
  patientAmount: 'patient_amount',
  cnsAmount: 'cns_amount',
  totalAmount: 'total_amount',
  paidByPatientAt: 'paid_by_patient_at',
  paymentMethod: 'payment_method',
  bankAccountId: 'bank_account_id',
  patientAmount2: 'patient_amount_2',
  paidByPatientAt2: 'paid_by_patient_at_2',
  paymentMethod2: 'payment_method_2',
  bankAccountId2: 'bank_account_id_2',
  paidByCnsAt: 'paid_by_cns_at',
  cnsBankAccountId: 'cns_bank_account_id',
  otherPayerId: 'other_payer_id',
  mailAt: 'mail_at',
  rappel1At: 'rappel1_at',
  rappel2At: 'rappel2_at',
  tribunalAt: 'tribunal_at',
  econnectorResponse: 'econnector_response',
  v2: 'v2',
  details: 'details',
  customInvoiceNumber: 'custom_invoice_number',
  deletedAt: 'deleted_at',
} as const satisfies Record<string, keyof Invoice>;

type Fields = { [Key in keyof typeof columns]: Invoice[(typeof columns)[Key]] };
type Needed = 'patientId' | 'createdAt' | 'data' | 'isPid' | 'patientAmount' | 'cnsAmount' | 'totalAmount';

/** An invoice with the number that it was printed under, and all that has happened to it since. */
export type ImportedInvoice = Pick<Fields, Needed> & Partial<Fields>;

/** What the invoices take from the doctor who receives them. It is read once for an import. */
export const importContext = (db: Database) => ({
  doctorId: currentDoctorId(db),
  invoiceNumberFormat: billingSettings(db).invoiceNumberFormat,
  cnsBankAccountId: cnsBankAccountIdOf(db),
});

/** Writes an invoice from earlier as it is, without a new number. Returns its id: the given one, or the next. */
export function insertImportedInvoice(
  { db, doctor }: DoctorData,
  invoice: ImportedInvoice,
  context: ReturnType<typeof importContext>,
  id?: number,
): number {
  knownPatient(db, invoice.patientId);
  const row: Columns = Object.fromEntries(
    Object.entries(columns).map(([key, column]) => [column, invoice[key as keyof Fields]]),
  );
  announce('invoices', doctor);
  return insert(db, 'invoices', {
    ...row,
    id,
    doctor_id: context.doctorId,
    invoice_number_format: context.invoiceNumberFormat,
    cns_bank_account_id: invoice.isPid ? (invoice.cnsBankAccountId ?? context.cnsBankAccountId) : null,
    v2: invoice.v2 ?? 0,
  });
}
