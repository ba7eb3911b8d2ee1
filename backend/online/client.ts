import type { DoctorData } from '../core/database.ts';
import { refuse } from '../core/refusal.ts';
import { callService, isServiceSetUp, type ServiceRequest, textOf } from '../network/services.ts';
import { extractSecretPublicKeyFromSeed } from './doctor-key.ts';

export const isOnlineBackendSetUp = (): boolean => isServiceSetUp('onlineBackend');

/** Identifies a doctor to the online backend. */
export function doctorKeyHeaders({ db }: DoctorData): Record<string, string> {
  const key = extractSecretPublicKeyFromSeed(db) ?? refuse('Doctor secret public key not found');
  return { 'X-Doctor-Secret-PubKey': key };
}

/**
 * Sends one request to the online backend and returns its JSON answer, or null for an empty one. Pass null for the
 * doctor to send a public request. It refuses like `callService`, and with "service_refused" and the `status`.
 */
export async function sendBackendRequest(
  asDoctor: DoctorData | null,
  request: ServiceRequest,
): Promise<unknown> {
  const response = await callService('onlineBackend', {
    timeoutMs: 30_000,
    ...request,
    headers: { ...request.headers, ...(asDoctor && doctorKeyHeaders(asDoctor)) },
  });
  const text = textOf(response);
  try {
    return text ? JSON.parse(text) : null;
  } catch {
    // For example a proxy's own page, sent with status 200.
    return refuse('service_outcome_unknown', { service: 'onlineBackend', reason: 'unreadable answer' });
  }
}
