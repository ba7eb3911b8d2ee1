import type { DoctorData } from '../../core/database.ts';
import { Refusal, type RefusalCode, refuse } from '../../core/refusal.ts';
import type { ServiceRequest } from '../../network/services.ts';
import { sendBackendRequest } from '../../online/online.ts';

type Method = 'GET' | 'POST' | 'PUT' | 'PATCH' | 'DELETE';
export type AgendaRoute = `${Method} ${string}`;
type AgendaRequest = Pick<ServiceRequest, 'query' | 'json' | 'timeoutMs' | 'headers'>;

/**
 * Sends a request to the online agenda in a doctor's name: `askOnlineAgenda(call, 'GET appointments/person/7', …)`.
 * What the service refuses keeps its text and code in the refusal's detail.
 */
export async function askOnlineAgenda(
  here: DoctorData,
  route: AgendaRoute,
  request: AgendaRequest = {},
): Promise<unknown> {
  const [method, path] = route.split(' ', 2) as [Method, string];
  try {
    return await sendBackendRequest(here, { ...request, method, path: `/${path}` });
  } catch (error) {
    throw inOurWords(error, path);
  }
}

/** For a reader that got nothing usable from an answer. */
export const unreadable = (): never =>
  refuse('service_outcome_unknown', { service: 'onlineBackend', reason: 'unreadable answer' });

export const hasStatus = (error: unknown, ...statuses: number[]): boolean =>
  error instanceof Refusal && statuses.includes(Number(error.detail.status));

/** What is missing when the service answers 404 on a path. */
const missing: [RegExp, RefusalCode][] = [
  [/^(appointments\/(?!person)|notes\/)/, 'appointment_missing'],
  [/note-types/, 'agenda_note_type_missing'],
  [/\breasons\//, 'agenda_reason_missing'],
  [/person/, 'agenda_person_missing'],
  [/^patients/, 'agenda_patient_missing'],
];

function inOurWords(error: unknown, path: string): unknown {
  if (!(error instanceof Refusal) || error.code !== 'service_refused') return error;
  const { status, error: text, code } = error.detail;
  const known = status === 404 && missing.find(([pattern]) => pattern.test(path));
  if (known) return new Refusal(known[1], error.detail);
  const [, name] = /^HAS_APPOINTMENTS:(.*)/.exec(String(text)) ?? [];
  if (name !== undefined) return new Refusal('HAS_APPOINTMENTS', { name });
  if (code === 'invalid_time') return new Refusal('agenda_end_before_start', error.detail);
  return text ? new Refusal('agenda_service_refused', error.detail) : error;
}
