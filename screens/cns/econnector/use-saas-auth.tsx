import { useEffect, useRef, useState } from 'react';
import { notifyError } from '../../data/notifications.ts';
import { useAnswer, useRequest } from '../../data/operations.ts';
import { ConnectionErrorModal } from './connection-error-modal.tsx';
import { EconnectorSaasDockerModal } from './setup-modal.tsx';

/**
 * The gate before every call through the eConnector. `executeSaasAuth` runs its action once the deployed eConnector
 * is set up and signed in or, with `saas` false, once the local program answers. The action is dropped if the user
 * gives up or the screen has gone. Render `SaasAuthModals` beside the button.
 */
export function useSaasAuth() {
  const request = useRequest();
  const [isPending, setPending] = useState(false);
  const [blocked, setBlocked] = useState<{ saas: boolean; answer(isReady: boolean): void }>();
  const life = useRef({ isMounted: true, isRunning: false }).current;
  useEffect(() => {
    life.isMounted = true;
    return () => {
      life.isMounted = false;
    };
  }, [life]);

  async function passGate(saas: boolean): Promise<boolean> {
    const isReady = saas
      ? (await request('econnector-saas-quick-check', {})).step === 'ready'
      : (await request('econnector-status', {})).status === 'ok';
    if (isReady) return true;
    return new Promise<boolean>((answer) => setBlocked({ saas, answer })).finally(() =>
      setBlocked(undefined),
    );
  }

  async function executeSaasAuth(action: () => unknown, saas = true): Promise<void> {
    if (life.isRunning) return;
    life.isRunning = true;
    setPending(true);
    try {
      if ((await passGate(saas)) && life.isMounted) await action();
    } catch (error) {
      notifyError(error);
    } finally {
      life.isRunning = false;
      setPending(false);
    }
  }

  const Modal = blocked?.saas ? EconnectorSaasDockerModal : ConnectionErrorModal;
  return {
    executeSaasAuth,
    /** From the check to the end of the action. */
    isPending,
    SaasAuthModals: blocked && (
      <Modal onReady={() => blocked.answer(true)} onClose={() => blocked.answer(false)} />
    ),
  };
}

/** Returns a function that tells whether the doctor sends through the deployed eConnector, or the local program. */
export function useEcitSendMode(): () => Promise<boolean> {
  const { data, refetch } = useAnswer('get-ecit-send-mode', {});
  return async () => (data ?? (await refetch()).data) !== 'Econnector';
}
