import type { InvoiceStepState } from '#shared/billing/invoice-steps.ts';
import { askBeforeClose } from '../../ui/unsaved.ts';

/**
 * The invoice that each doctor has begun in this window. It waits while the user looks elsewhere, until it is written or
 * another patient's is begun.
 */
const drafts = new Map<string | undefined, InvoiceStepState>();
askBeforeClose(() => [...drafts.values()].some(({ codesCNS }) => codesCNS?.length));

/** The draft of this doctor, if it is the patient's; without a patient, whosever it is. */
export function getInvoiceDraft(doctor: string | undefined, patientId?: number): InvoiceStepState | null {
  const draft = drafts.get(doctor);
  return draft && (patientId === undefined || draft.patientId === patientId) ? draft : null;
}

export function setInvoiceDraft(doctor: string | undefined, state: InvoiceStepState): void {
  drafts.set(doctor, state);
}

export function clearInvoiceDraft(doctor: string | undefined, patientId?: number): void {
  if (getInvoiceDraft(doctor, patientId)) drafts.delete(doctor);
}
