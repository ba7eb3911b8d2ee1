import { setTimeout as wait } from 'node:timers/promises';
import type { IfLost } from '../../core/calls/if-lost.ts';
import type { DoctorData } from '../../core/database.ts';
import { announce } from '../../core/events.ts';
import { Refusal, type RefusalCode, refuse } from '../../core/refusal.ts';
import type { ServiceRequest } from '../../network/services.ts';
import { sendBackendRequest } from '../../online/online.ts';
import {
  confirmOutage,
  isCalendarCopyMode,
  isConnectionFailure,
  isOutage,
  keepsCalendarCopy,
} from './connection.ts';
import { readCalendarCopy, saveCalendarCopy } from './copy/copy.ts';
import { type CopiedRequest, isCalendarCopyEndpoint } from './copy/requests.ts';

/** After this silence a reader asks whether the service is there at all. */
const SILENCE_MS = 5_000;

const REPEAT_MS = 500;

type Method = 'GET' | 'POST' | 'PUT' | 'PATCH' | 'DELETE';
export type AgendaRoute = `${Method} ${string}`;
type Creating = `POST ${string}`;
interface AgendaRequest extends Pick<ServiceRequest, 'query' | 'timeoutMs' | 'headers' | 'ifLost'> {
  json?: unknown;
  /** What is read to be changed must be the service's own, and fails at once like the change. */
  isForChange?: true;
}

/** A route with its request. */
export type AgendaAsked =
  | [route: Exclude<AgendaRoute, Creating>, request?: AgendaRequest]
  | [route: AgendaRoute, request: AgendaRequest & { ifLost: IfLost }];

/**
 * Sends a request to the online agenda in a doctor's name: `askOnlineAgenda(call, 'GET appointments/person/7', …)`.
 * Pass null for a public one. While the service is away, its copy answers, or the request is refused as
 * "calendar_no_connection". What the service itself refuses keeps its text and code in the refusal's detail.
 */
export async function askOnlineAgenda(
  here: DoctorData | null,
  ...[route, { isForChange, ...request } = {}]: AgendaAsked
): Promise<unknown> {
  const [method, path] = route.split(' ', 2) as [Method, string];
  const copied = { method, path, query: request.query, json: request.json };
  const isCopied = keepsCalendarCopy() && isCalendarCopyEndpoint(path);
  const canWait = method === 'GET' && !isForChange;
  // Until a probe finds the service again, nobody waits for it.
  if (isCalendarCopyMode())
    return isCopied && !isForChange ? answerFromCopy(here, copied) : refuse('calendar_no_connection');
  try {
    const asked = sendBackendRequest(here, { ...request, method, path: `/${path}` } as ServiceRequest);
    const answer = await (isCopied && canWait ? unlessAway(asked) : asked);
    if (isCopied) void saveCalendarCopy(here, copied, answer);
    return answer;
  } catch (error) {
    const { status, code } = error instanceof Refusal ? error.detail : {};
    if (status) console.warn('Calendar service request error:', method, path, status, code ?? '');
    // The change may have been made: the pages then show what is there, before anybody repeats it.
    const isChange = method !== 'GET' && request.ifLost !== 'read';
    if (here && isChange && error instanceof Refusal && error.code === 'service_outcome_unknown')
      for (const kind of ['appointments', 'agendaPatients', 'agendaSetup'] as const)
        announce(kind, here.doctor);
    if (!isCopied) throw inOurWords(error, path);
    const outage = isOutage(error);
    // Whoever changes something learns at once whether it arrived. A reader can wait for the copy.
    if (canWait && (await outage)) return answerFromCopy(here, copied);
    const isUnsent = error instanceof Refusal && error.code === 'service_not_sent';
    throw isUnsent ? new Refusal('calendar_no_connection') : inOurWords(error, path);
  }
}

/**
 * Links a patient of the agenda to a card, or takes the link away. It does no harm twice, so it is repeated if the answer
 * is lost: the pages would show a link of which the card knows nothing.
 */
export async function changeOnlineLink(here: DoctorData, route: AgendaRoute, json?: object): Promise<void> {
  const ask = () => askOnlineAgenda(here, route, { json, timeoutMs: 20_000, ifLost: 'repeat' });
  try {
    await ask();
  } catch (error) {
    if (!(error instanceof Refusal) || error.code !== 'service_outcome_unknown') throw error;
    await wait(REPEAT_MS);
    await ask().catch((again) => {
      // Nobody knows then whether the first attempt made the link.
      const isAway = again instanceof Refusal && again.code === 'calendar_no_connection';
      throw isAway || isConnectionFailure(again) ? error : again;
    });
  }
}

/** On a dead line nothing fails: without this, the copy would only answer after the request's own time-out. */
async function unlessAway(asked: Promise<unknown>): Promise<unknown> {
  let timer: NodeJS.Timeout | undefined;
  const away = new Promise<never>((_, reject) => {
    timer = setTimeout(async () => {
      if (await confirmOutage()) reject(new Refusal('calendar_no_connection'));
    }, SILENCE_MS);
  });
  try {
    return await Promise.race([asked, away]);
  } finally {
    clearTimeout(timer);
  }
}

async function answerFromCopy(here: DoctorData | null, request: CopiedRequest): Promise<unknown> {
  const isRead = request.method === 'GET' || request.path === 'practices/by-doctors';
  const answer = isRead ? await readCalendarCopy(here, request) : undefined;
  return answer === undefined ? refuse('calendar_no_connection') : answer;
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
  if (status === 401) return new Refusal('agenda_key_refused', error.detail);
  if (code === 'agreements_required') return new Refusal('agenda_agreements_missing', error.detail);
  if (code === 'invalid_time') return new Refusal('agenda_end_before_start', error.detail);
  return text ? new Refusal('agenda_service_refused', error.detail) : error;
}
