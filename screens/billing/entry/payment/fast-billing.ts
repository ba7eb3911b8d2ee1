/*
 * Bills acts in one press from a fast text or from ready lines. Both go through `begin`, which
 * checks that everything is loaded, settles the day and builds the lines for it, and then through
 * `open`, which chooses between a pre-invoice, the entry of acts, the direct and the classic
 * payment. `shownId` guards the wait for the visit's day, so that nothing opens for a patient who
 * is no longer shown.
 */
import { use, useLayoutEffect, useRef } from 'react';
import { useTranslation } from 'react-i18next';
import type { CnsCodeLine } from '#shared/billing/act-line.ts';
import type { InvoiceStepState } from '#shared/billing/invoices/invoice-steps.ts';
import type { Pricing } from '#shared/billing/pricing.ts';
import { awaitsDistance } from '#shared/billing/travel.ts';
import { localDay } from '#shared/dates.ts';
import { notifyError } from '../../../data/notifications.ts';
import { WindowDoctor } from '../../../data/operations.ts';
import { type Patient, usePatient } from '../../../patients/current-patient.ts';
import { isPatientComing } from '../../../ui/pages/awaited-page.ts';
import { beginInvoice } from '../../../ui/pages/leave-page.ts';
import { linesOfFastText } from '../acts/act-lines.ts';
import { usePricing } from '../acts/reference-data.ts';
import { fetchVisit, useBilledVisit } from '../billed-visit.tsx';
import { useInvoiceFlow } from '../invoice-window.tsx';
import { classicInvoice } from './classic-invoice.ts';
import { directPayment } from './direct-payment.ts';
import { fastInvoiceTypes, useFastInvoiceTypes } from './fast-invoice-types.ts';
import { keepPaymentKeys } from './payment-keys.ts';
import { useStorePreview } from './store-preview.ts';

/**
 * `bill` leads from a fast text straight to the practice's kind of invoice, unless an act needs typing. Only the record
 * passes `onPreviewStored`: it may store pre-invoices, and its acts are of the day of the patient's visit, which can have
 * been finished the next morning. All others are today's. Render `paymentModal`.
 */
export function useFastBilling(patientId: number | null, onPreviewStored?: () => unknown) {
  const { t } = useTranslation();
  const { data: patient } = usePatient(patientId);
  const { pricing, settings } = usePricing(patient?.insurance);
  const { openInvoice, paymentModal } = useInvoiceFlow();
  const visit = useBilledVisit(patientId);
  const { latestInvoiceId } = visit;
  const preview = useStorePreview({
    done: t('appShellPatientFooter.prefactureCreated', 'Préfacture enregistrée.'),
    onSuccess: onPreviewStored,
  });
  const { type: chosen, offered } = useFastInvoiceTypes(settings?.fastInvoiceType);
  const inPlace = offered.includes('PIDv2') ? 'PIDv2' : 'Classicv2';
  // Without `onPreviewStored` a pre-invoice isn't possible, so the direct payment stands in for it
  // if it is offered, and otherwise the classic one.
  const type = chosen === 'Prefacture' && !onPreviewStored ? inPlace : chosen;
  const doctor = use(WindowDoctor);
  // A running `begin` keeps the patient of its own render. The ref tells it who is shown now, and
  // is null after unmounting.
  const shownId = useRef<number | null>(null);
  useLayoutEffect(() => {
    shownId.current = patientId;
    return () => {
      shownId.current = null;
    };
  }, [patientId]);
  // Takes a function instead of lines, because the day of the acts may be known only after the
  // visit has been fetched.
  const begin = (linesOn: (day: string, pricing: Pricing) => CnsCodeLine[]) => {
    if (!patient || !pricing || !visit.isReady || preview.isPending || isPatientComing()) return;
    const beginAfterAnswer = async () => {
      // Once the user wants to bill more than the visit's invoice, the acts are today's, even in
      // the record.
      const isOfVisit = onPreviewStored && !visit.wantsMore;
      const visitDay = isOfVisit ? (await fetchVisit(patient.id, doctor)).visitDay : localDay();
      // While the server was silent, the user may have gone on to somebody else.
      if (isOfVisit && (shownId.current !== patient.id || isPatientComing())) return;
      return open(patient, linesOn(visitDay, pricing), pricing, { latestInvoiceId, visitDay });
    };
    // Callers get no promise, so a failure anywhere in the chain, such as in fetching the visit,
    // has to end in a notification here.
    void keepPaymentKeys(() => beginInvoice(patient.id, beginAfterAnswer)).catch(notifyError);
  };
  /** Resolves to true if it opens the classic payment. */
  const open = async (
    patient: Patient,
    lines: CnsCodeLine[],
    { codes }: Pricing,
    ofVisit: Pick<InvoiceStepState, 'latestInvoiceId' | 'visitDay'>,
  ) => {
    // A text that yields no acts opens nothing and leaves `wantsMore` as it was.
    if (!lines.length) return;
    visit.setWantsMore(false);
    // Comes before the check for open prices, so a pre-invoice is stored even if an act still
    // lacks its price or distance.
    if (type === 'Prefacture') return preview.store(patient.id, lines);
    // A single act with a missing or zero price, or without its distance, sends all the lines to
    // the entry step, where it can be completed.
    if (lines.some((line) => !line.tarif || awaitsDistance(line))) {
      return openInvoice({
        flow: 'invoice',
        state: { patientId: patient.id, codesCNS: lines, ...ofVisit },
      });
    }
    const { variant } = fastInvoiceTypes[type];
    // Holds a state, a reason in text, or nothing if the type has no variant. Only a state leads
    // to the direct payment; in the other two cases the classic one follows with all the lines.
    const direct = variant && directPayment(patient, lines, codes, variant);
    if (typeof direct === 'object') return openInvoice({ flow: 'pid', state: { ...direct, ...ofVisit } });
    await openInvoice({ flow: 'classic', state: { ...classicInvoice(patient, lines), ...ofVisit } });
    return true;
  };
  return {
    bill: (text: string) => begin((day, pricing) => linesOfFastText(text, day, pricing)),
    /** Bills acts at the prices that they have. */
    billLines: (lines: CnsCodeLine[]) =>
      begin((dateOfService) => lines.map((line) => ({ ...line, dateOfService }))),
    ...{ openInvoice, paymentModal, visit },
    type: settings && type,
    isReady: Boolean(patient && pricing && visit.isReady),
  };
}
