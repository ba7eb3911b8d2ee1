/*
 * Wraps a wait during the start and shows a message if it lasts too long: after 5 seconds for the
 * service, after 30 for the first window. The result or error of the wait reaches the caller
 * unchanged, and its end also ends the notice.
 */
import { showMessage } from '#desktop/message-window.ts';
import { hasScreen } from '#desktop/open.ts';
import type { Language } from '#shared/languages.ts';
import { startLanguage, undrivenBrowser } from './start-failure.ts';

/** Longer than a usual start takes. */
const QUIET_MS = { service: 5000, window: 30_000 };

/** While the start waits for the practice's service or for its first window, says so in place of that window. */
export async function withStartNotice<Answer>(
  waiting: Promise<Answer>,
  of: keyof typeof QUIET_MS,
): Promise<Answer> {
  const over = new AbortController();
  const timer = setTimeout(() => {
    if (!hasScreen()) return;
    const { title, ...text } = texts[startLanguage()];
    // Not awaited, so the message never holds up the start; if showing it fails, that is only
    // logged.
    void showMessage(title, text[of], over.signal).catch(console.error);
  }, QUIET_MS[of]);
  // Runs on success and on failure. A service that answers after 3 seconds only has its timer
  // cleared, and no message appears; one that answers after 8 has had its message requested at 5,
  // and the abort signals its end.
  return waiting.finally(() => {
    clearTimeout(timer);
    over.abort();
  });
}

/** No page has loaded its translations yet. */
const texts: Record<Language, { title: string; service: string; window: string }> = {
  fr: {
    title: 'Vuzo démarre',
    service:
      'Le serveur du cabinet, un service de Windows, ne répond pas encore. Vuzo s’ouvre dans deux minutes au plus tard.',
    window: `La fenêtre de Vuzo tarde à s’ouvrir. ${undrivenBrowser.fr}`,
  },
  de: {
    title: 'Vuzo startet',
    service:
      'Der Server der Praxis, ein Dienst von Windows, antwortet noch nicht. Vuzo öffnet sich in spätestens zwei Minuten.',
    window: `Das Fenster von Vuzo lässt auf sich warten. ${undrivenBrowser.de}`,
  },
  en: {
    title: 'Vuzo is starting',
    service: 'The practice’s server, a Windows service, doesn’t answer yet. Vuzo opens within two minutes.',
    window: `Vuzo’s window is slow to open. ${undrivenBrowser.en}`,
  },
  lb: {
    title: 'Vuzo start',
    service:
      'De Server vun der Praxis, e Service vu Windows, äntwert nach net. Vuzo geet spéitstens an zwou Minutten op.',
    window: `D’Fënster vu Vuzo léisst op sech waarden. ${undrivenBrowser.lb}`,
  },
};
