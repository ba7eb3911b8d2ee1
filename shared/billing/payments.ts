import { type Cents, cents } from '../money.ts';
import type { PidTotalResult } from './direct-payment.ts';
import type { Invoice } from './invoices/invoice.ts';

/** One row of `other_payers`: who pays classic invoices in the patient's place. */
export interface OtherPayer {
  id: number;
  short_name: string;
  /** 1: one of the CNS's own payers, which pay like the CNS. */
  is_cns: number;
  rappels: number;
  is_for_new: number;
  releve: number;
  address: string | null;
}

/** The accident insurance, whose invoices carry the accident. */
export const AAA_PAYER_ID = 2;

/** How a total is divided between the patient and the CNS; the two parts always make up the total. */
export interface InvoiceShares {
  patientAmount: Cents;
  cnsAmount: Cents;
  totalAmount: Cents;
}

/** A classic invoice is the patient's, or his payer's through him, unless the payer is one of the CNS. */
export function classicShares(totalAmount: Cents, payer?: Pick<OtherPayer, 'is_cns'> | null): InvoiceShares {
  const cnsAmount = payer?.is_cns ? totalAmount : 0;
  return { patientAmount: totalAmount - cnsAmount, cnsAmount, totalAmount };
}

export function directPaymentShares(total: PidTotalResult): InvoiceShares {
  const patientAmount = cents(total.totalParticipationPersonelle);
  const cnsAmount = cents(total.totalPartStatutaire);
  return { patientAmount, cnsAmount, totalAmount: patientAmount + cnsAmount };
}

/** The three payments that an invoice can receive, each with its columns. Sums in SQL are built from these too. */
export const paymentColumns = {
  patient: {
    amount: 'patient_amount',
    paidAt: 'paid_by_patient_at',
    method: 'payment_method',
    account: 'bank_account_id',
  },
  second: {
    amount: 'patient_amount_2',
    paidAt: 'paid_by_patient_at_2',
    method: 'payment_method_2',
    account: 'bank_account_id_2',
  },
  cns: { amount: 'cns_amount', paidAt: 'paid_by_cns_at', method: null, account: 'cns_bank_account_id' },
} as const;

export type PaymentPart = keyof typeof paymentColumns;
type PaymentColumns = (typeof paymentColumns)[PaymentPart];
/** A query that only adds up amounts may leave out the methods and accounts. */
export type PaidInvoice = Pick<Invoice, PaymentColumns['amount' | 'paidAt']> &
  Partial<Pick<Invoice, NonNullable<PaymentColumns['method' | 'account']>>>;

export interface Payment {
  part: PaymentPart;
  amount: Cents;
  paidAt: string;
  method: string | null;
  bankAccountId: number | null;
}

const paymentParts = Object.keys(paymentColumns) as PaymentPart[];

/** The money that an invoice has received. A part without a date or without an amount is no payment. */
export function paymentsOf(invoice: PaidInvoice): Payment[] {
  const payments: Payment[] = [];
  for (const part of paymentParts) {
    const columns = paymentColumns[part];
    const amount = invoice[columns.amount];
    const paidAt = invoice[columns.paidAt];
    if (!amount || !paidAt) continue;
    const method = (columns.method && invoice[columns.method]) ?? null;
    payments.push({ part, amount, paidAt, method, bankAccountId: invoice[columns.account] ?? null });
  }
  return payments;
}

type Payments = Pick<
  Invoice,
  'total_amount' | 'patient_amount' | 'paid_by_patient_at' | 'patient_amount_2' | 'paid_by_patient_at_2'
>;

/** What came in and what is still owed; the four amounts always make up the total. */
export function invoiceBalance(invoice: Payments & Pick<Invoice, 'cns_amount' | 'paid_by_cns_at'>) {
  const paidByPatient = paidByPatientOf(invoice);
  const paidByCns = invoice.paid_by_cns_at ? invoice.cns_amount : 0;
  return {
    paidByPatient,
    paidByCns,
    dueByPatient: invoice.total_amount - invoice.cns_amount - paidByPatient,
    dueByCns: invoice.cns_amount - paidByCns,
  };
}

/** The payments as a printed invoice states them. */
export interface InvoicePaymentState {
  /** The patient has paid all of it. */
  acquitted: boolean;
  paidAt: string | null;
  /** A payment on account, and what it leaves to pay. */
  acompte: Cents;
  aPayer: Cents;
}

export function invoicePaymentState(invoice: Payments): InvoicePaymentState {
  const secondPaidAt = invoice.patient_amount_2 ? invoice.paid_by_patient_at_2 : null;
  const lastPaidAt = secondPaidAt ?? invoice.paid_by_patient_at;
  const paid = paidByPatientOf(invoice);
  const acompte = paid > 0 && paid < invoice.total_amount ? paid : 0;
  const acquitted = !!lastPaidAt && !acompte;
  return {
    acquitted,
    paidAt: acquitted ? lastPaidAt : null,
    acompte,
    aPayer: invoice.total_amount - acompte,
  };
}

function paidByPatientOf(invoice: Payments): Cents {
  const first = invoice.paid_by_patient_at ? invoice.patient_amount : 0;
  return first + (invoice.paid_by_patient_at_2 ? (invoice.patient_amount_2 ?? 0) : 0);
}

/** One row of `settings_interface_payment_methods`: where a method or a bank account is offered. */
export interface PaymentMethod {
  id: number;
  /** Null for a bank account. */
  name: string | null;
  /** The shown name of a method of the doctor's own. */
  label: string | null;
  bank_id: number | null;
  history_pid: number;
  history_classic: number;
  new_pid: number;
  new_classic: number;
}

export type PaymentPlace = 'history_pid' | 'history_classic' | 'new_pid' | 'new_classic';

/** A way to pay that a screen offers. */
export interface PaymentChoice {
  /** As stored with the invoice: the method's name, or "bank". */
  method: string;
  bankAccountId: number | null;
  /** Missing for the built-in methods, which the screens name. */
  label?: string;
}

/**
 * The methods offered in a place, then the bank accounts that have a short name. As long as none has one, money that
 * `hasArrived` can be noted as a transfer. While an invoice is written, "he will transfer it" would mark it as paid.
 */
export function paymentChoices(
  methods: readonly PaymentMethod[],
  bankAccounts: readonly { id: number; short?: string | null }[],
  place: PaymentPlace,
  hasArrived = place.startsWith('history'),
): PaymentChoice[] {
  const offered = methods.filter((method) => method[place]);
  const byMethod = offered.flatMap(({ name, label }) =>
    name ? [{ method: name, bankAccountId: null, label: label ?? undefined }] : [],
  );
  const byAccount = bankAccounts.flatMap(({ id, short }) =>
    short?.trim() && offered.some((method) => method.bank_id === id)
      ? [{ method: 'bank', bankAccountId: id, label: short }]
      : [],
  );
  const isNamed = bankAccounts.some(
    ({ id, short }) => short?.trim() && methods.some((method) => method.bank_id === id),
  );
  // Either list is empty until it has loaded.
  const isLoaded = methods.length > 0 && bankAccounts.length > 0;
  const needsTransfer = hasArrived && isLoaded && !isNamed && !offered.some(isOwnTransfer);
  return [...byMethod, ...byAccount, ...(needsTransfer ? [{ method: 'bank', bankAccountId: null }] : [])];
}

/** Some practices have added the missing method themselves. */
const isOwnTransfer = ({ label }: PaymentMethod): boolean => isTransferName(label);

export const isTransferName = (label: string | null | undefined): boolean =>
  /virement|überweisung|iwwerweisung|transfer/i.test(label ?? '');

/**
 * Accepts a partly typed amount: "12,34", ",50", "12.34" from the numeric keypad, or "1.234,50". Rejecting the point
 * would turn 12.50 into 1250, and rejecting a comma at the start ",50" into 50.
 */
export const isAmountBeingTyped = (text: string): boolean =>
  /^(\d*([.,]\d{0,2})?|\d{0,3}\.\d{3}(,\d{0,2})?)$/.test(text);

/** A pasted amount may be "1 234,50 €". */
export const withoutCurrency = (text: string): string => text.replace(/\s|€|eur(os?)?/gi, '');

/** Parses such an amount. A point before three digits separates thousands. */
export const typedAmount = (text: string): Cents => cents(text.replace(/\.(?=\d{3}(,|$))/, ''));
