import type { InvoiceStepState } from '#shared/billing/invoice-steps.ts';
import { askBeforeClose } from '../../ui/unsaved.ts';

/**
 * The invoice that is being entered in this window. It waits while the user looks elsewhere, until it is written or
 * another patient's is begun.
 */
let draft: { doctor?: string; state: InvoiceStepState } | null = null;
askBeforeClose(() => Boolean(draft?.state.codesCNS?.length));

/** The draft of this doctor, if it is the patient's; without a patient, whosever it is. */
export function getInvoiceDraft(doctor: string | undefined, patientId?: number): InvoiceStepState | null {
  if (!draft || draft.doctor !== doctor) return null;
  return patientId === undefined || draft.state.patientId === patientId ? draft.state : null;
}

export function setInvoiceDraft(doctor: string | undefined, state: InvoiceStepState): void {
  draft = { doctor, state };
}

export function clearInvoiceDraft(doctor: string | undefined, patientId?: number): void {
  if (getInvoiceDraft(doctor, patientId)) draft = null;
}
