import { setTimeout as wait } from 'node:timers/promises';
import { desktop } from '../core/desktop.ts';

/** The maker's site, which may publish a short message for all practices. Without an address, nothing is fetched. */
const site = () => process.env.VUZO_MAKER_SITE;

export function startAlertMessagePoller(): void {
  void wait(20_000, undefined, { ref: false }).then(fetchAlertMessage);
}

export async function fetchAlertMessage(): Promise<void> {
  if (!site()) return;
  try {
    const response = await fetch(new URL('/api/alert-message', site()), {
      signal: AbortSignal.timeout(15_000),
    });
    const { message } = (await response.json()) as { message?: string };
    desktop().send('all', 'new-alert-message', message || null);
  } catch (error) {
    console.log('[alerts]', (error as { code?: string }).code ?? (error as Error).name);
  }
}
