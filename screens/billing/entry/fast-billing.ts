/*
 * Turns a fast text into act lines dated today and decides whether they can go straight to the
 * classic payment or must open in the entry first.
 */
import { awaitsDistance } from '#shared/billing/travel.ts';
import { localDay } from '#shared/dates.ts';
import { usePatient } from '../../patients/current-patient.ts';
import { linesOfFastText } from './act-lines.ts';
import { classicInvoice } from './classic-invoice.ts';
import { useInvoiceFlow } from './invoice-window.tsx';
import { usePricing } from './reference-data.ts';

/** `bill` leads from a fast text straight to the payment, unless an act needs typing. Render `paymentModal`. */
export function useFastBilling(patientId: number | null) {
  const { data: patient } = usePatient(patientId);
  const { pricing } = usePricing(patient?.insurance);
  const { openInvoice, paymentModal } = useInvoiceFlow();
  const bill = (text: string) => {
    // Does nothing before the card and its prices have loaded. `isReady` tells the caller when
    // both are there.
    if (!patient || !pricing) return;
    const lines = linesOfFastText(text, localDay(), pricing);
    // One incomplete line holds back the rest: if two of three are priced, all three still open in
    // the entry.
    const needsTyping = lines.some((line) => !line.tarif || awaitsDistance(line));
    if (needsTyping) openInvoice({ flow: 'invoice', state: { patientId: patient.id, codesCNS: lines } });
    else openInvoice({ flow: 'classic', state: classicInvoice(patient, lines) });
  };
  return { bill, isReady: Boolean(patient && pricing), openInvoice, paymentModal };
}
