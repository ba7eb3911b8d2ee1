/*
 * Fetches the maker's message, passes it to the desktop and returns it. No message, no configured
 * site and a failed call all return null, but a failure sends nothing to the desktop.
 */
import { setTimeout as wait } from 'node:timers/promises';
import { desktop } from '../core/processes/desktop.ts';
import { callService, isServiceSetUp, textOf } from '../network/services.ts';

/**
 * The unreferenced timer doesn't keep the process alive during its 20 seconds.
 */
export function startAlertMessagePoller(): void {
  void wait(20_000, undefined, { ref: false }).then(fetchAlertMessage);
}

/** The maker's site may publish a short message for all practices. */
export async function fetchAlertMessage(): Promise<string | null> {
  if (!isServiceSetUp('makerSite')) return null;
  try {
    const response = await callService('makerSite', { path: '/api/alert-message' });
    const { message } = JSON.parse(textOf(response)) as { message?: string };
    desktop().send('all', 'new-alert-message', message || null);
    return message || null;
  } catch (error) {
    console.log('[alerts]', (error as { code?: string }).code ?? (error as Error).name);
    return null;
  }
}
