import { useEffect } from 'react';
import { pidVariantOf } from '#shared/billing/invoices/invoice-steps.ts';
import type { DirectPaymentHost } from '../../billing/entry/payment/direct-payment-point.ts';
import { dropPaymentKeys } from '../../billing/entry/payment/payment-keys.ts';
import { PidFinalizeStep } from './finalize-step.tsx';
import { PidSimulationStep } from './simulation-step.tsx';

export function DirectPaymentSteps(host: DirectPaymentHost) {
  const { paymentKey, state } = host;
  // An Enter too many on the way here has asked for the classic payment.
  useEffect(dropPaymentKeys, []);
  if (paymentKey) return <PidFinalizeStep key={paymentKey} {...host} paymentKey={paymentKey} />;
  return <PidSimulationStep key={pidVariantOf(state)} {...host} />;
}
