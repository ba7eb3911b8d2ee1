/*
 * Asks the configured site for a message 20 seconds after the start and then every five minutes,
 * and passes it to all windows.
 */
import { setTimeout as wait } from 'node:timers/promises';
import { desktop } from '../core/desktop.ts';
import { schedule } from '../core/jobs.ts';

/** The maker's site, where a short message for all practices may stand. Without an address nobody asks. */
const site = () => process.env.VUZO_MAKER_SITE;

export function startAlertMessagePoller(): void {
  if (!site()) return;
  void wait(20_000, undefined, { ref: false }).then(tellAlertMessage);
  schedule({ name: 'alert-message', when: '*/5 * * * *', run: tellAlertMessage });
}

async function tellAlertMessage(): Promise<void> {
  try {
    const response = await fetch(new URL('/api/alert-message', site()), {
      signal: AbortSignal.timeout(15_000),
    });
    const { message } = (await response.json()) as { message?: string };
    // Sent after each answer that could be read: null tells the windows that no message stands
    // now. A failed request sends nothing.
    desktop().send('all', 'new-alert-message', message || null);
  } catch (error) {
    console.log('[alerts]', (error as { code?: string }).code ?? (error as Error).name);
  }
}
