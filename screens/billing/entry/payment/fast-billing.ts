import { use } from 'react';
import { useTranslation } from 'react-i18next';
import { type CnsCodeLine, totalOf } from '#shared/billing/act-line.ts';
import type { PidVariant } from '#shared/billing/invoices/invoice-steps.ts';
import { awaitsDistance } from '#shared/billing/travel.ts';
import { localDay } from '#shared/dates.ts';
import { useAction, WindowDoctor } from '../../../data/operations.ts';
import { usePatient } from '../../../patients/current-patient.ts';
import { linesOfFastText } from '../acts/act-lines.ts';
import { usePricing } from '../acts/reference-data.ts';
import { useInvoiceFlow } from '../invoice-window.tsx';
import { classicInvoice } from './classic-invoice.ts';
import { directPayment, lastPidVariant } from './direct-payment.ts';

/** The fast invoice types that are direct payments. */
const transports: Record<string, PidVariant> = {
  PID: 'soap-v2',
  PIDv2: 'soap-v2',
  PIDv3Docker: 'saas',
  PIDv3Econnector: 'econnector',
};

/**
 * `bill` leads from a fast text straight to the practice's kind of invoice, unless an act needs typing. Only a caller
 * that passes `onPreviewStored` stores pre-invoices. Render `paymentModal`.
 */
export function useFastBilling(patientId: number | null, onPreviewStored?: () => unknown) {
  const { t } = useTranslation();
  const doctor = use(WindowDoctor);
  const { data: patient } = usePatient(patientId);
  const { pricing, settings } = usePricing(patient?.insurance);
  const { openInvoice, paymentModal } = useInvoiceFlow();
  const store = useAction('add-invoice-preview', {
    done: t('appShellPatientFooter.prefactureCreated', 'Préfacture enregistrée.'),
    onSuccess: onPreviewStored,
  });
  const billLines = (lines: CnsCodeLine[]) => {
    if (!patient || !pricing || !lines.length || store.isPending) return;
    const type = settings?.fastInvoiceType ?? '';
    if (type === 'Prefacture' && onPreviewStored) {
      return store.mutate({ patientId: patient.id, codesCNS: lines, totalAmount: totalOf(lines) });
    }
    if (lines.some((line) => !line.tarif || awaitsDistance(line))) {
      return openInvoice({ flow: 'invoice', state: { patientId: patient.id, codesCNS: lines } });
    }
    // Without a choice, direct payment is the default once this workstation has made one.
    const variant = type.startsWith('Classic')
      ? undefined
      : (transports[type] ?? lastPidVariant.used(doctor));
    const direct = variant && directPayment(patient, lines, pricing.codes, variant);
    if (typeof direct === 'object') openInvoice({ flow: 'pid', state: direct });
    else openInvoice({ flow: 'classic', state: classicInvoice(patient, lines) });
  };
  const bill = (text: string) => pricing && billLines(linesOfFastText(text, localDay(), pricing));
  return { bill, billLines, isReady: Boolean(patient && pricing), openInvoice, paymentModal };
}
