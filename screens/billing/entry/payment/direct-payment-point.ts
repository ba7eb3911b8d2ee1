import type { ReactNode } from 'react';
import type { InvoiceStepState } from '#shared/billing/invoices/invoice-steps.ts';
import { extensionPoint, type Slot } from '../../../shell/extensions.tsx';

/** What hosts the steps of a direct payment: a page, or the invoice window. */
export interface DirectPaymentHost {
  state: InvoiceStepState;
  /** The request key of the payment, once the user has confirmed the simulation. */
  paymentKey?: string;
  /** Goes to that payment or, without a key, to a new simulation. */
  go(state: InvoiceStepState, paymentKey?: string): void;
  onClassic(state: InvoiceStepState): void;
  onInvoiceCreated?(): void;
  onDone(): void;
  setLocked?(isLocked: boolean): void;
}

export const directPaymentSteps = extensionPoint<Slot<DirectPaymentHost>>();

/** Shows its children, the classic payment, unless a direct payment of the patient must be cleared up before. */
export const earlierPaymentCheck =
  extensionPoint<
    Slot<Pick<DirectPaymentHost, 'state' | 'go'> & { onAnotherVisit(): void; children: ReactNode }>
  >();
