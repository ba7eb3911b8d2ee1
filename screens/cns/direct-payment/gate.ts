import { useState } from 'react';
import type { PidVariant } from '#shared/billing/invoices/invoice-steps.ts';
import { useSaasAuth } from '../econnector/use-saas-auth.tsx';

/** Runs a call once its transport is ready. The own SOAP client needs no preparation. */
export function useGate(variant: PidVariant) {
  const { executeSaasAuth, SaasAuthModals } = useSaasAuth();
  const [isShut, setShut] = useState(false);
  async function pass(call: () => void): Promise<void> {
    if (variant === 'soap-v1' || variant === 'soap-v2') return call();
    let hasPassed = false;
    setShut(false);
    await executeSaasAuth(() => {
      hasPassed = true;
      call();
    }, variant === 'saas');
    setShut(!hasPassed);
  }
  /** `isShut`: the user gave up on making the transport ready. */
  return { pass, isShut, dialogs: SaasAuthModals };
}
