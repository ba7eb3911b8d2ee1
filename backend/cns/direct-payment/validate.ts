import type { PidPaymentResult } from '#shared/billing/direct-payment.ts';
import type { PidVariant } from '#shared/billing/invoices/invoice-steps.ts';
import type { Database, DoctorData } from '../../core/database.ts';
import { refuse } from '../../core/refusal.ts';
import { exchange } from '../exchange/exchange.ts';
import { classifyCnsFailure } from '../exchange/failure.ts';
import { type Reservation, sendOnce } from '../exchange/send-once.ts';
import { storedSend } from '../exchange/stored-sends.ts';
import { reportFailure, transportOf } from '../transports.ts';
import { validationDocument } from './documents.ts';
import type { Validation } from './inputs.ts';

/**
 * Validates a simulation at most once, for programs that write their invoice themselves. A repeated call gets the
 * stored answer. Our screens use `writeDirectPayment`.
 */
export async function validateOnce(
  owner: DoctorData,
  variant: PidVariant,
  validation: Validation,
): Promise<PidPaymentResult> {
  const id = validation.idReponseSimulation;
  const store = storedSend<{ validation: Validation }, PidPaymentResult>(owner, 'validation', id, 0);
  const sent = await sendOnce(
    owner,
    { ...store, check: () => checkNotValidated(owner.db, validation), complete() {} },
    {
      requestId: id,
      payload: { validation },
      send: (_, reservation) => sendValidation(owner, variant, validation, reservation),
      judge: judgePayment,
    },
  );
  if (sent.outcome === 'complete') return sent.send.answer!;
  if (sent.outcome === 'refused') return sent.answer;
  if (sent.outcome === 'accepted') throw sent.error;
  if (sent.failure) reportFailure(owner.doctor, 'cns-validate-error', sent.failure);
  const pidFailure = sent.failure ?? {
    ...(await classifyCnsFailure(null)),
    stage: 'cns',
    outcomeUnknown: true,
  };
  return refuse('cns_failed', { pidFailure });
}

export const sendValidation = async (
  owner: DoctorData,
  variant: PidVariant,
  validation: Validation,
  reservation: Reservation,
) =>
  exchange(
    await transportOf(owner, variant),
    'validate',
    validationDocument(variant, validation),
    reservation,
  );

/** Remarks don't undo a payment, and an amount paid without a payment's id is no refusal. */
export function judgePayment({ identifiantInitiationPaiement, montantPaye }: PidPaymentResult) {
  if (identifiantInitiationPaiement) return 'accepted';
  return /[1-9]/.test(montantPaye) ? 'unknown' : 'refused';
}

/** A simulation is paid once, whatever the route, the request key or the patient. */
export function checkNotValidated(db: Database, { idReponseSimulation }: Validation): void {
  const state = db.value<string>`
    SELECT state FROM cns_sends WHERE payload ->> '$.validation.idReponseSimulation' = ${idReponseSimulation}`;
  if (state) refuse(state === 'complete' ? 'direct_payment_made' : 'direct_payment_open');
}
