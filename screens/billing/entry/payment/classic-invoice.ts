import type { CnsCodeLine } from '#shared/billing/act-line.ts';
import type { InvoiceStepState } from '#shared/billing/invoices/invoice-steps.ts';
import { fullName } from '#shared/documents/people.ts';
import type { Patient } from '../../../patients/current-patient.ts';
import { numberOf } from '../../../patients/search/patient-line.tsx';

/** The routes of the steps. */
export const invoicePages = {
  entry: '/invoices/invoice-step-1',
  payment: '/invoices/invoice-classic-step2',
  print: '/invoices/invoice-classic-step3',
  simulation: '/invoices/invoice-pid-step2',
  directPayment: '/invoices/invoice-pid-step3',
};

/** The initial state of a classic invoice's payment step. */
export const classicInvoice = (patient: Patient, lines: readonly CnsCodeLine[]): InvoiceStepState => ({
  patientId: patient.id,
  selectedPatient: `${fullName(patient)} (${numberOf(patient)})`,
  codesCNS: [...lines],
  requestKey: crypto.randomUUID(),
  v2: true,
});
