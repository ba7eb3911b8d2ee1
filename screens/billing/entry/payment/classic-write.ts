import { use, useRef, useState } from 'react';
import { totalOf } from '#shared/billing/act-line.ts';
import type { InvoiceAccident } from '#shared/billing/invoices/invoice-data.ts';
import { writeClassicData } from '#shared/billing/invoices/invoice-data.ts';
import type { InvoiceStepState } from '#shared/billing/invoices/invoice-steps.ts';
import { nameOf, sourcesOf } from '#shared/billing/line-sources.ts';
import type { Cents } from '#shared/money.ts';
import { wasRefused } from '../../../data/bridge.ts';
import { notifyError } from '../../../data/notifications.ts';
import { makeRequest, useAnswer, WindowDoctor } from '../../../data/operations.ts';
import { useInvoiceDrafts } from '../invoice-draft.ts';
import { unconfirmed } from './unconfirmed.ts';

/** `requestKey` is the key the invoice was written under, which may come from an earlier attempt. */
export type OnWritten = (invoiceId: number, requestKey: string) => void | Promise<void>;

/** How an invoice is settled. An empty settlement means unpaid. */
export interface Settlement {
  payment?: { paidByPatient: Cents; method: string; bankAccountId: number | null };
  payerId?: number;
  accident?: InvoiceAccident;
}

/**
 * Writes a classic invoice exactly once, however often it is retried. The key of an unconfirmed write is persisted
 * for the patient's next attempt, across navigation and restarts.
 */
export function useClassicWrite(
  state: InvoiceStepState,
  {
    onWritten,
    onFailed,
    isAnotherVisit,
  }: { onWritten: OnWritten; onFailed?(): void; isAnotherVisit: boolean },
) {
  const doctor = use(WindowDoctor);
  const drafts = useInvoiceDrafts();
  const stored = unconfirmed('invoice', doctor, state.patientId);
  const [requestKey, setRequestKey] = useState(
    () => stored.get()?.requestKey ?? state.requestKey ?? crypto.randomUUID(),
  );
  /**
   * The invoice already written under the key: after a lost answer, or when the user came back to change the payment.
   */
  const written = useAnswer('find-invoice-write', { requestKey }, { staleTime: 0, gcTime: 0 });
  /** True once the user wrote that invoice from here, or confirmed that it is the one to correct. */
  const [isMeant, setMeant] = useState(false);
  const [isWriting, setWriting] = useState(false);
  const [isUnconfirmed, setUnconfirmed] = useState(false);
  /** Another window has billed the same visit, or what these acts come from, or has deleted the latter. */
  const [elsewhere, setElsewhere] = useState<{ invoiceId?: number; source?: string }>();
  /** What the user bills although it is gone, or was billed already. */
  const [ignored, setIgnored] = useState<(typeof elsewhere)[]>([]);
  /** The newest invoice of which the user has said that it is another one. One written since is asked about again. */
  const [otherInvoiceId, setOtherInvoiceId] = useState(0);
  const attempts = useRef(0);

  async function write(settlement: Settlement): Promise<void> {
    if (isWriting) return;
    setWriting(true);
    setUnconfirmed(false);
    try {
      const known =
        written.data ?? (await written.refetch({ cancelRefetch: false, throwOnError: true })).data;
      // The user was quicker than the lookup and hasn't seen the existing invoice yet. Let them decide first.
      if (known && !isMeant) return;
      setMeant(true);
      attempts.current = Math.max(attempts.current, known?.attempt ?? 0) + 1;
      stored.set(requestKey, state.codesCNS);
      await finish((await send(settlement)).invoiceId);
    } catch (error) {
      if (wasRefused(error) && ['visit_billed', 'source_gone'].includes(error.code))
        setElsewhere(error.detail);
      else if (wasRefused(error)) notifyError(error);
      setUnconfirmed(!wasRefused(error));
      onFailed?.();
      void written.refetch();
    } finally {
      setWriting(false);
    }
  }

  function send({ payment, payerId, accident }: Settlement) {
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
      sources: sourcesOf(lines).flatMap((source) => {
        const known = ignored.findLast((each) => each?.source === nameOf(source));
        if (!known) return source;
        const mayBeBilledAgain = source.latestInvoiceId !== undefined && known.invoiceId;
        return mayBeBilledAgain ? { ...source, latestInvoiceId: known.invoiceId } : [];
      }),
      latestInvoiceId:
        isAnotherVisit || state.latestInvoiceId === undefined
          ? null
          : Math.max(state.latestInvoiceId, otherInvoiceId),
      isAnotherVisit,
    };
    if (payment) return makeRequest('add-invoice-as-paid-by-patient', { ...invoice, ...payment }, doctor);
    if (payerId) return makeRequest('add-invoice-as-other-payer', { ...invoice, payerId }, doctor);
    return makeRequest('add-facture-classique', invoice, doctor);
  }

  async function finish(invoiceId: number, billed: readonly string[] = []): Promise<void> {
    stored.clear();
    const acts = state.codesCNS ?? [];
    drafts.removeActs(state.patientId!, billed.length ? billed : acts.map(({ uuid }) => uuid));
    await onWritten(invoiceId, requestKey);
  }

  const invoiceId = elsewhere ? elsewhere.invoiceId : written.data?.invoiceId;
  return {
    write,
    isWriting,
    isUnconfirmed,
    written,
    /** The invoice that exists already, here or from another workstation. */
    invoiceId,
    elsewhere,
    /** An invoice exists, and the user hasn't said whether it is this one. */
    isUndecided: !!elsewhere || (!!written.data && !isMeant),
    correct: () => setMeant(true),
    /** Continues with the existing invoice. Acts that were typed after it still wait to be billed. */
    takeWritten: () => invoiceId && finish(invoiceId, elsewhere ? [] : stored.get()?.acts),
    /** Leaves the existing invoice alone and starts another. */
    startAnew: () => {
      stored.clear();
      setIgnored([...ignored, elsewhere]);
      setElsewhere(undefined);
      setOtherInvoiceId(Math.max(otherInvoiceId, invoiceId ?? 0));
      setMeant(false);
      attempts.current = 0;
      setUnconfirmed(false);
      setRequestKey(crypto.randomUUID());
    },
  };
}
