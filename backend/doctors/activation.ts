import type { Database } from '../core/database.ts';
import { refuse } from '../core/refusal.ts';
import { callService, isServiceSetUp } from '../network/services.ts';

/**
 * Returns what a doctor needs to activate the CNS services. The maker's addresses are settings; the page omits a line
 * whose address is unset.
 */
export function getCnsActivation(db: Database) {
  const { VUZO_CNS_PRESENTATION, VUZO_SUPPORT_EMAIL, VUZO_DELIVERY_NOTE, VUZO_TRAINING_PROOF } = process.env;
  return {
    presentation: VUZO_CNS_PRESENTATION ?? null,
    canSendInstructions: isServiceSetUp('makerSite'),
    supportEmail: VUZO_SUPPORT_EMAIL ?? null,
    deliveryNote: VUZO_DELIVERY_NOTE ?? null,
    trainingProof: VUZO_TRAINING_PROOF ?? null,
    /** The numbers that the CNS gave to the first invoice of each kind. */
    pidTransaction:
      db.value<string | null>`
        SELECT json_extract(data, '$.totalResult.identifiantReponseSimulation') FROM invoices
        WHERE is_pid = 1 AND json_valid(data) ORDER BY id LIMIT 1` ?? null,
    classicTransaction:
      db.value<string | null>`
        SELECT json_extract(econnector_response, '$.identifiantExterneDocument') FROM invoices
        WHERE is_pid = 0 AND json_valid(econnector_response) ORDER BY id LIMIT 1` ?? null,
  };
}

/** Asks the maker's service to e-mail the set-up instructions for the CNS services. */
export async function sendSetupInstructions(email: string): Promise<void> {
  const { ok } = await callService('makerSite', {
    path: '/api/send-instruction',
    json: { email },
    ifLost: 'tell',
  });
  if (!ok) refuse('instructions_not_sent');
}
