import type { PidVariant } from '#shared/billing/invoices/invoice-steps.ts';
import { type Text, text } from '../../../data/text.ts';
import { useHasDirectPayment } from './has-direct-payment.ts';

export type FastInvoiceTypeName = 'Classicv2' | 'PIDv2' | 'PIDv3Docker' | 'PIDv3Econnector' | 'Prefacture';

interface FastInvoiceType {
  /** For a list of all of them. */
  name: Text;
  /** For a place beside the acts. */
  short: Text;
  /** The transport, for a direct payment. */
  variant?: PidVariant;
}

const directPayment = text('invoiceStep1.directPayment', 'Paiement direct');

/** What a click on an act prepares, as the practice has chosen it. */
export const fastInvoiceTypes: Record<FastInvoiceTypeName, FastInvoiceType> = {
  Classicv2: {
    name: text('settingsInvoice.fastClassic', 'Facture classique'),
    short: text('settingsInvoice.fastClassic', 'Facture classique'),
  },
  PIDv2: {
    name: text('settingsInvoice.fastPid', 'Paiement direct, avec le certificat'),
    short: directPayment,
    variant: 'soap-v2',
  },
  PIDv3Docker: {
    name: text('settingsInvoice.fastPidSaas', 'Paiement direct, par l’eConnector de Vuzo'),
    short: directPayment,
    variant: 'saas',
  },
  PIDv3Econnector: {
    name: text('settingsInvoice.fastPidLocal', 'Paiement direct, par l’eConnector du poste'),
    short: directPayment,
    variant: 'econnector',
  },
  Prefacture: {
    name: text('invoiceStatus.preview', 'Préfacture'),
    short: text('invoiceStatus.preview', 'Préfacture'),
  },
};

/** Reads the stored setting. Without a choice, it is a direct payment. */
export function fastInvoiceTypeOf(stored: string | null | undefined): FastInvoiceTypeName {
  const name = stored?.replace(/^(Classic|PID)$/, '$1v2') ?? '';
  return Object.hasOwn(fastInvoiceTypes, name) ? (name as FastInvoiceTypeName) : 'PIDv2';
}

/** The types that the doctor can use, and the one that the setting names. */
export function useFastInvoiceTypes(stored?: string | null) {
  const hasDirectPayment = useHasDirectPayment();
  const isOffered = (name: FastInvoiceTypeName) => hasDirectPayment || !fastInvoiceTypes[name].variant;
  const chosen = fastInvoiceTypeOf(stored);
  return {
    type: isOffered(chosen) ? chosen : 'Classicv2',
    offered: (Object.keys(fastInvoiceTypes) as FastInvoiceTypeName[]).filter(isOffered),
  };
}
