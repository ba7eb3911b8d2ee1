import { showMessage } from '#desktop/message-window.ts';
import { hasScreen } from '#desktop/open.ts';
import type { Language } from '#shared/languages.ts';
import { startLanguage } from './start-failure.ts';

const QUIET_MS = 5000;

/** While the start waits for the practice's service, says so in place of the window that can't open yet. */
export async function withStartNotice<Answer>(waiting: Promise<Answer>): Promise<Answer> {
  const over = new AbortController();
  const timer = setTimeout(() => {
    if (hasScreen()) void showMessage(...texts[startLanguage()], over.signal).catch(console.error);
  }, QUIET_MS);
  return waiting.finally(() => {
    clearTimeout(timer);
    over.abort();
  });
}

/** No page has loaded its translations yet. */
const texts: Record<Language, [title: string, text: string]> = {
  fr: [
    'Vuzo démarre',
    'Le serveur du cabinet, un service de Windows, ne répond pas encore. Vuzo s’ouvre dans deux minutes au plus tard.',
  ],
  de: [
    'Vuzo startet',
    'Der Server der Praxis, ein Dienst von Windows, antwortet noch nicht. Vuzo öffnet sich in spätestens zwei Minuten.',
  ],
  en: [
    'Vuzo is starting',
    'The practice’s server, a Windows service, doesn’t answer yet. Vuzo opens within two minutes.',
  ],
  lb: [
    'Vuzo start',
    'De Server vun der Praxis, e Service vu Windows, äntwert nach net. Vuzo geet spéitstens an zwou Minutten op.',
  ],
};
