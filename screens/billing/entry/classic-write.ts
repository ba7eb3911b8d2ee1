import { use, useRef, useState } from 'react';
import { totalOf } from '#shared/billing/act-line.ts';
import type { InvoiceAccident } from '#shared/billing/invoice-data.ts';
import { writeClassicData } from '#shared/billing/invoice-data.ts';
import type { InvoiceStepState } from '#shared/billing/invoice-steps.ts';
import type { Cents } from '#shared/money.ts';
import { Refusal } from '../../ui/bridge.ts';
import { makeRequest, useAnswer, WindowDoctor } from '../../ui/data.ts';
import { tellFailed } from '../../ui/notice.ts';
import { wordRefusals } from '../../ui/refusals.ts';
import { text } from '../../ui/text.ts';
import { clearInvoiceDraft } from './invoice-draft.ts';

wordRefusals({
  invoice_moved_on: text(
    'invoiceClassicStep2.movedOn',
    'Cette facture a avancé depuis. Corrigez son paiement dans l’historique.',
  ),
  patient_not_found: text('invoiceClassicStep2.patientNotFound', 'Ce patient n’a plus de fiche.'),
  payer_not_found: text('invoiceClassicStep2.payerNotFound', 'Ce payeur n’existe plus.'),
});

/** How an invoice is settled; nobody has paid while nothing is given. */
export interface Settlement {
  payment?: { paidByPatient: Cents; method: string; bankAccountId: number | null };
  payerId?: number;
  accident?: InvoiceAccident;
}

/**
 * Writes a classic invoice, and only one however often it is tried. The key of a write that nobody confirmed is kept
 * for the patient's next try, also when the user was elsewhere in between.
 */
export function useClassicWrite(state: InvoiceStepState, onWritten: (invoiceId: number) => void) {
  const doctor = use(WindowDoctor);
  const patient = `${doctor}/${state.patientId}`;
  const [requestKey, setRequestKey] = useState(
    () => unconfirmed.get(patient) ?? state.requestKey ?? crypto.randomUUID(),
  );
  /** What stands under the key: after a lost answer, or when the user came back to change the payment. */
  const written = useAnswer('find-invoice-write', { requestKey }, { staleTime: 0, gcTime: 0 });
  const [isWriting, setWriting] = useState(false);
  const [isUnconfirmed, setUnconfirmed] = useState(false);
  const attempts = useRef(0);

  async function write({ payment, payerId, accident }: Settlement): Promise<void> {
    if (isWriting) return;
    setWriting(true);
    setUnconfirmed(false);
    const known = written.data ?? (await written.refetch({ cancelRefetch: false })).data;
    // Who is quicker than the answer hasn't seen yet that an invoice is there, and decides once he has.
    if (known && !written.data && !attempts.current) return setWriting(false);
    attempts.current = Math.max(attempts.current, known?.attempt ?? 0) + 1;
    const lines = state.codesCNS ?? [];
    const invoice = {
      patient_id: state.patientId!,
      data: writeClassicData(lines, accident),
      totalAmount: totalOf(lines),
      v2: state.v2 ?? false,
      details: state.medicalDetails ? JSON.stringify(state.medicalDetails) : null,
      customInvoiceNumber: state.customInvoiceNumber || null,
      requestKey,
      requestAttempt: attempts.current,
    };
    unconfirmed.set(patient, requestKey);
    try {
      const { invoiceId } = payment
        ? await makeRequest('add-invoice-as-paid-by-patient', { ...invoice, ...payment }, doctor)
        : payerId
          ? await makeRequest('add-invoice-as-other-payer', { ...invoice, payerId }, doctor)
          : await makeRequest('add-facture-classique', invoice, doctor);
      await finish(invoiceId);
    } catch (error) {
      const isRefused = error instanceof Refusal && error.code !== 'server_unreachable';
      if (isRefused) tellFailed(error);
      setUnconfirmed(!isRefused);
      void written.refetch();
    } finally {
      setWriting(false);
    }
  }

  async function finish(invoiceId: number): Promise<void> {
    unconfirmed.delete(patient);
    clearInvoiceDraft(doctor, state.patientId);
    if (state.invoicePreviewId) {
      await makeRequest('delete-invoice-preview', { ids: [state.invoicePreviewId] }, doctor).catch(
        tellFailed,
      );
    }
    onWritten(invoiceId);
  }

  return {
    write,
    isWriting,
    isUnconfirmed,
    written,
    /** Goes on with the invoice that is there already. */
    takeWritten: () => written.data && finish(written.data.invoiceId),
    /** What is there already stays as it is; this is another invoice. */
    startAnew: () => {
      unconfirmed.delete(patient);
      attempts.current = 0;
      setUnconfirmed(false);
      setRequestKey(crypto.randomUUID());
    },
  };
}

/** The keys of writes without an answer, by doctor and patient. */
const unconfirmed = new Map<string, string>();
