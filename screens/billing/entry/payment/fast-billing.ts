import { useTranslation } from 'react-i18next';
import type { CnsCodeLine } from '#shared/billing/act-line.ts';
import { awaitsDistance } from '#shared/billing/travel.ts';
import { localDay } from '#shared/dates.ts';
import { usePatient } from '../../../patients/current-patient.ts';
import { linesOfFastText } from '../acts/act-lines.ts';
import { usePricing } from '../acts/reference-data.ts';
import { useBilledVisit } from '../billed-visit.tsx';
import { useInvoiceFlow } from '../invoice-window.tsx';
import { classicInvoice } from './classic-invoice.ts';
import { directPayment } from './direct-payment.ts';
import { fastInvoiceTypes, useFastInvoiceTypes } from './fast-invoice-types.ts';
import { useStorePreview } from './store-preview.ts';

/**
 * `bill` leads from a fast text straight to the practice's kind of invoice, unless an act needs typing. Only a caller
 * that passes `onPreviewStored` stores pre-invoices. Render `paymentModal`.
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
  const type = chosen === 'Prefacture' && !onPreviewStored ? inPlace : chosen;
  const billLines = (lines: CnsCodeLine[]) => {
    if (!patient || !pricing || !visit.isReady || !lines.length || preview.isPending) return;
    visit.setWantsMore(false);
    if (type === 'Prefacture') return preview.store(patient.id, lines);
    if (lines.some((line) => !line.tarif || awaitsDistance(line))) {
      return openInvoice({
        flow: 'invoice',
        state: { patientId: patient.id, codesCNS: lines, latestInvoiceId },
      });
    }
    const { variant } = fastInvoiceTypes[type];
    const direct = variant && directPayment(patient, lines, pricing.codes, variant);
    if (typeof direct === 'object') openInvoice({ flow: 'pid', state: { ...direct, latestInvoiceId } });
    else openInvoice({ flow: 'classic', state: { ...classicInvoice(patient, lines), latestInvoiceId } });
  };
  const bill = (text: string) => pricing && billLines(linesOfFastText(text, localDay(), pricing));
  return {
    ...{ bill, billLines, openInvoice, paymentModal, visit },
    type: settings && type,
    isReady: Boolean(patient && pricing && visit.isReady),
  };
}
