import type { CalendarConnection } from '#shared/agenda/status.ts';
import { getIsClient, heldDoctors } from '../../core/data/installation.ts';
import { announce } from '../../core/events.ts';
import { Refusal } from '../../core/refusal.ts';
import { isOnlineBackendSetUp, sendBackendRequest } from '../../online/online.ts';

const PROBES = 3;
const PROBE_PAUSE_MS = 3_000;
const REPROBE_MS = 10_000;

/** In the state "copy", the online agenda can't be reached: reads are answered from its copy, changes are refused. */
let state: CalendarConnection['state'] = 'online';
let outages = 0;
/** All requests that fail meanwhile wait for the same answer. */
let confirmation: Promise<boolean> | null = null;
let reprobe: NodeJS.Timeout | undefined;
let stopping = new AbortController();
const listeners = new Set<() => void>();

export const isCalendarCopyMode = (): boolean => state === 'copy';

/** How often the connection was lost. A refresh that began before the latest loss must not call itself complete. */
export const countOutages = (): number => outages;

export function onReconnected(listener: () => void): void {
  listeners.add(listener);
}

/** True if the service didn't answer, or a proxy answered for it. */
export function isConnectionFailure(error: unknown): boolean {
  if (!(error instanceof Refusal)) return false;
  const { status, reason } = error.detail;
  if (error.code === 'service_refused') return Number(status) >= 500;
  return (
    error.code === 'service_not_sent' ||
    (error.code === 'service_outcome_unknown' && reason !== 'unreadable answer')
  );
}

/** After a failed request: whether the copy takes over. A single failure isn't an outage, so the service is asked again. */
export async function isOutage(error: unknown): Promise<boolean> {
  return state === 'copy' || (isConnectionFailure(error) && confirmOutage());
}

/** Asks whether the service is there at all. If it stays silent, its copy takes over. */
export async function confirmOutage(): Promise<boolean> {
  confirmation ??= everyProbeFails();
  const confirming = confirmation;
  const isAway = await confirming;
  if (confirmation === confirming) confirmation = null;
  if (isAway) setState('copy');
  return isCalendarCopyMode();
}

async function everyProbeFails(): Promise<boolean> {
  const { signal } = stopping;
  for (let probe = 1; ; probe++) {
    if ((await isReachable()) || signal.aborted) return false;
    if (probe === PROBES) return true;
    await new Promise((resolve) => setTimeout(resolve, PROBE_PAUSE_MS));
  }
}

async function isReachable(): Promise<boolean> {
  try {
    await sendBackendRequest(null, { path: '/health/db', timeoutMs: 4_000 });
    return true;
  } catch {
    return false;
  }
}

function setState(next: typeof state): void {
  if (state === next) return;
  state = next;
  console.log(`[agenda] the online agenda ${next === 'copy' ? 'can’t be reached' : 'is back'}`);
  if (next === 'copy') {
    outages += 1;
    scheduleReprobe();
  } else for (const listener of listeners) listener();
  for (const doctor of heldDoctors()) {
    announce('agendaMode', doctor);
    // Changes that were made elsewhere meanwhile.
    if (next === 'online')
      for (const kind of ['appointments', 'agendaSetup'] as const) announce(kind, doctor);
  }
}

function scheduleReprobe(): void {
  reprobe = setTimeout(async () => {
    if (await isReachable()) setState('online');
    else if (state === 'copy') scheduleReprobe();
  }, REPROBE_MS).unref();
}

export function stopConnection(): void {
  clearTimeout(reprobe);
  stopping.abort();
  stopping = new AbortController();
  confirmation = null;
  state = 'online';
}

/** A workstation has no copy: its practice server answers. */
export const keepsCalendarCopy = (): boolean => !getIsClient() && isOnlineBackendSetUp();
