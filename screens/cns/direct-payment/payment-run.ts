import { useEffect, useState } from 'react';
import type { CnsCodeLine } from '#shared/billing/act-line.ts';
import { unconfirmed } from '../../billing/entry/payment/unconfirmed.ts';
import { type Refusal, wasRefused } from '../../data/bridge.ts';
import { type AnswerOf, type InputOf, makeRequest, useAnswer } from '../../data/operations.ts';

export type PaymentState = AnswerOf<'write-direct-payment'>;

/** The call's own answer. "lost" if none came: only the back end knows then what happened. */
type RunEnd = PaymentState | { kind: 'refused'; error: Refusal } | { kind: 'lost' };

/** The latest payment of this window. A step only follows it, so neither a reload nor the history can send it again. */
let latest: { requestKey: string; end: Promise<RunEnd> } | undefined;

export function startPayment(
  command: InputOf<'write-direct-payment'>,
  acts: readonly CnsCodeLine[],
  doctor: string | undefined,
): void {
  const { requestKey, patient_id } = command.invoice;
  unconfirmed('payment', doctor, patient_id).set(requestKey, acts);
  const end = makeRequest('write-direct-payment', command, doctor).catch(
    (error: unknown): RunEnd => (wasRefused(error) ? { kind: 'refused', error } : { kind: 'lost' }),
  );
  latest = { requestKey, end };
}

/** Follows a payment: by its call's answer, and by what the back end has stored where that leaves it open. */
export function usePidWriteFlow(requestKey: string): RunEnd {
  const [run] = useState(() => (latest?.requestKey === requestKey ? latest.end : undefined));
  const [end, setEnd] = useState<RunEnd | undefined>(run ? undefined : { kind: 'lost' });
  useEffect(() => void run?.then(setEnd), [run]);
  const isOpen = !!end && ['lost', 'unknown', 'write-error'].includes(end.kind);
  const stored = useStoredPayment(requestKey, isOpen);
  if (!end) return { kind: 'validating' };
  if (!isOpen || stored.data?.kind === end.kind) return end;
  return stored.data ?? (stored.errorUpdateCount || end.kind !== 'lost' ? end : { kind: 'validating' });
}

export function useStoredPayment(requestKey: string, enabled: boolean) {
  return useAnswer(
    'get-direct-payment',
    { requestKey },
    {
      enabled,
      staleTime: 0,
      gcTime: 0,
      // A payment that fails before it is stored announces nothing.
      refetchInterval: ({ state }) => (state.error || state.data?.kind === 'validating' ? 1000 : false),
    },
  );
}
