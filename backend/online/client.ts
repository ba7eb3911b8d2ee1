import { asObject, parseJson } from '#shared/json.ts';
import type { DoctorData } from '../core/database.ts';
import { Refusal, refuse } from '../core/refusal.ts';
import {
  callService,
  isRepeatable,
  isServiceSetUp,
  type ServiceRequest,
  type ServiceResponse,
  serviceAddresses,
  textOf,
} from '../network/services.ts';
import { extractSecretPublicKeyFromSeed } from './doctor-key.ts';

export const isOnlineBackendSetUp = (): boolean => isServiceSetUp('onlineBackend');

/** Identifies a doctor to the online backend. */
export function doctorKeyHeaders({ db }: DoctorData): Record<string, string> {
  const key = extractSecretPublicKeyFromSeed(db) ?? refuse('Doctor secret public key not found');
  return { 'X-Doctor-Secret-PubKey': key };
}

const REQUEST_SECONDS = 30;

/**
 * What a workstation waits for an operation that asks the online backend. With less, the practice server would seem to
 * be away when it is the online backend that doesn't answer.
 */
export const ONLINE_SECONDS = 2 * REQUEST_SECONDS;

/**
 * Sends one request to the online backend and returns its JSON answer, or null for an empty one. Pass null for the
 * doctor to send a public request. It refuses like `callService`, and with "service_refused", whose detail has the
 * `status` and, if the service gave them, its `error` text and its `code`.
 */
export async function sendBackendRequest(
  asDoctor: DoctorData | null,
  request: ServiceRequest,
): Promise<unknown> {
  const response = await callOnlineService('onlineBackend', {
    timeoutMs: REQUEST_SECONDS * 1000,
    ...request,
    headers: { ...request.headers, ...(asDoctor && doctorKeyHeaders(asDoctor)) },
  });
  if (!response.ok) refuse('service_refused', { status: response.status, ...reasonOf(response.body) });
  const text = textOf(response);
  try {
    return text ? JSON.parse(text) : null;
  } catch {
    // For example a proxy's own page, sent with status 200.
    return refuse('service_outcome_unknown', { service: 'onlineBackend', reason: 'unreadable answer' });
  }
}

type OnlineService = 'onlineBackend' | 'onlineStorage';
/** The address of each service that answered last. */
const answering = new Map<OnlineService, string>();

/**
 * Like `callService`, for a service with several addresses: while one fails, the next is tried. A change is sent to
 * another address only if it can't have reached the first.
 */
export async function callOnlineService(
  name: OnlineService,
  request: ServiceRequest,
): Promise<ServiceResponse> {
  const listed = serviceAddresses(name);
  const first = Math.max(0, listed.indexOf(answering.get(name) ?? ''));
  const addresses = [...listed.slice(first), ...listed.slice(0, first)];
  for (const address of addresses) {
    const isLast = address === addresses.at(-1);
    try {
      const response = await callService(name, { ...request, address });
      const isFailing = response.status >= 500;
      if (!isFailing) answering.set(name, address);
      if (!isFailing || isLast || !isRepeatable(request)) return response;
    } catch (error) {
      const isUnsent = error instanceof Refusal && error.code === 'service_not_sent';
      if (isLast || !(isUnsent || isRepeatable(request))) throw error;
    }
  }
  return refuse('service_not_set_up', { service: name });
}

function reasonOf(body: Buffer): { error?: string; code?: string } {
  const { error, code } = asObject(parseJson(String(body)));
  return {
    ...(typeof error === 'string' && { error: error.slice(0, 500) }),
    ...(typeof code === 'string' && { code: code.slice(0, 100) }),
  };
}
