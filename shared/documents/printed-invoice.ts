import type { CnsCodeLine } from '../billing/act-line.ts';
import type { PidTotalResult } from '../billing/direct-payment.ts';
import type { Invoice } from '../billing/invoices/invoice.ts';
import type { InvoiceNumberFormat } from '../billing/invoices/invoice-number.ts';
import type { InvoicePaper } from '../billing/invoices/reminders.ts';
import type { InvoicePaymentState, OtherPayer } from '../billing/payments.ts';
import type { Accident } from './form-page.ts';
import type { Addressee, PrintedDoctor, PrintedPatient } from './people.ts';
import type { Signature } from './signature.ts';

type Joined<Prefix extends string, Columns> = {
  [Name in keyof Columns as `${Prefix}_${Name & string}`]: Columns[Name];
};

type PrintedColumns = Pick<
  Invoice,
  | 'id'
  | 'created_at'
  | 'deleted_at'
  | 'data'
  | 'details'
  | 'is_pid'
  | 'v2'
  | 'total_amount'
  | 'patient_amount'
  | 'paid_by_patient_at'
  | 'patient_amount_2'
  | 'paid_by_patient_at_2'
  | 'payment_method'
  | 'other_payer_id'
> &
  Partial<Pick<Invoice, 'rappel1_at' | 'rappel2_at' | 'cns_amount' | 'paid_by_cns_at'>>;

/** What printed invoices read of an invoice that is joined with its patient and whoever stands in for him. */
export type PrintedInvoice = Joined<
  'invoice',
  PrintedColumns & { custom_number: string | null; number_format?: string | null }
> &
  Joined<'patient', PrintedPatient> &
  Joined<'guardian', Addressee & { patient_id?: number | null }> &
  Joined<'payer_org', Addressee & { id?: number | null }>;

/** The columns of one person in a joined row, without their prefix. */
export function personOf(row: object, prefix: 'patient' | 'guardian' | 'payer_org'): PrintedPatient {
  const columns = Object.entries(row).filter(([column]) => column.startsWith(`${prefix}_`));
  return Object.fromEntries(columns.map(([column, value]) => [column.slice(prefix.length + 1), value]));
}

/** Returns who receives the patient's invoices instead: the paying organisation, or the guardian. */
export function invoiceAddressee(row: PrintedInvoice): Addressee | null {
  if (row.payer_org_id) return personOf(row, 'payer_org');
  if (row.guardian_patient_id) return personOf(row, 'guardian');
  return null;
}

/** The doctor's print settings, and this installation's identifiers at the CNS. */
export interface InvoicePrintSettings {
  invoiceNumberFormat: InvoiceNumberFormat;
  withoutDescriptions: boolean;
  /** The request to pay, printed above the bank details. */
  bankDetailsAlert: string | null;
  showBankDetailsInPid: boolean;
  rappel1Text?: string | null;
  signature?: Signature | null;
  /** The doctor bills paramedical care through the HealthNet exchange. */
  isHealthNet?: boolean;
  cnsSoftwareIdentifier: string;
  defaultFeeNoteUniqueId: string;
}

/** The options of one print. */
export interface InvoicePrintChoice {
  paper?: InvoicePaper;
  /** The stored template to fill, in place of the built-in layout. */
  template?: string;
  /** The identifier under which the fee note goes to the CNS. */
  externalDocumentId?: string;
  /** The invoice that is collected with this one; plain sheets add it to their list. */
  child?: PrintedInvoice;
}

/** All that the sheets of an invoice are made from. */
export interface InvoicePrint {
  invoice: PrintedColumns;
  lines: readonly CnsCodeLine[];
  accident?: Accident;
  /** Only direct payments have totals of the CNS. */
  totalResult?: PidTotalResult;
  doctor: PrintedDoctor;
  patient: PrintedPatient;
  /** Whom the invoice goes to, line by line. */
  receiver: readonly string[];
  /** The same without a title, for the request to a court. `resident` is whose address tells the court. */
  debtor: { lines: readonly string[]; resident: Addressee; isPatient: boolean };
  payment: InvoicePaymentState;
  number: string;
  transferReference: string;
  settings: InvoicePrintSettings;
  choice: InvoicePrintChoice;
}

export type PrintedPayer = Pick<OtherPayer, 'id' | 'address'>;

/** Whether an act is printed with its label. Nothing else names one without a code. */
export const hasLabel = ({ code }: CnsCodeLine, { withoutDescriptions }: InvoicePrintSettings): boolean =>
  !withoutDescriptions || !code;
