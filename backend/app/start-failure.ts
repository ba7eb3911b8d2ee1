/*
 * Tells the person at the screen why the start failed, in the language of the installation. The
 * error's code picks a prepared text for a full disk or a browser problem; other errors get
 * general advice, followed by their own message. The choice of language and the text about the
 * browser policy also serve the notice of a slow start, so neither may depend on a loaded page.
 */
import { NO_BROWSER, UNDRIVEN_BROWSER } from '#desktop/browser.ts';
import { showMessage } from '#desktop/message-window.ts';
import { hasScreen } from '#desktop/open.ts';
import type { Language } from '#shared/languages.ts';
import { getLang } from '../core/data/installation.ts';

/** Says in a window why the application can't start: whoever clicked on its icon sees no terminal. */
export async function showStartFailure(error: unknown): Promise<void> {
  // Without a screen this ends silently, and the error is not reported here.
  if (!hasScreen()) return;
  const { code, message } = error as NodeJS.ErrnoException;
  // `texts` is declared further down, which works because this runs only after the module has
  // loaded.
  const { title, full, browser, fault } = texts[startLanguage()];
  const undriven = undrivenBrowser[startLanguage()];
  // ENOSPC is the system's code for a disk without space. An error with another code, or with
  // none, finds no entry and leaves `known` undefined.
  const known = { ENOSPC: full, [NO_BROWSER]: browser, [UNDRIVEN_BROWSER]: undriven }[code ?? ''];
  await showMessage(title, known ?? `${fault}\n\n${message}`);
}

/** The settings may be what can't be read. */
export function startLanguage(): Language {
  // French stands in both when no language is stored and when reading it throws. An error that
  // escaped from here would hide the failure that is to be shown.
  try {
    return getLang() ?? 'fr';
  } catch {
    return 'fr';
  }
}

/**
 * Kept apart from `texts` because the slow start notice appends it to a sentence of its own: each
 * text must make sense both alone and after another sentence.
 */
export const undrivenBrowser: Record<Language, string> = {
  fr: 'Une règle de votre service informatique interdit peut-être aux programmes de piloter le navigateur. Demandez-lui d’autoriser « RemoteDebuggingAllowed » sur cet ordinateur, puis ouvrez Vuzo de nouveau.',
  de: 'Vielleicht verbietet eine Richtlinie Ihrer IT-Abteilung den Programmen, den Browser zu steuern. Bitten Sie sie, „RemoteDebuggingAllowed“ auf diesem Computer zu erlauben, und öffnen Sie Vuzo dann noch einmal.',
  en: 'A policy of your IT department may forbid programs to drive the browser. Ask it to allow “RemoteDebuggingAllowed” on this computer, then open Vuzo again.',
  lb: 'Vläicht verbitt eng Regel vun Ärer IT-Ofdeelung de Programmer, de Browser ze steieren. Frot se, „RemoteDebuggingAllowed“ op dësem Computer z’erlaben, a maacht Vuzo dann nach eng Kéier op.',
};

/** No page has loaded its translations yet. */
const texts: Record<Language, { title: string; full: string; browser: string; fault: string }> = {
  fr: {
    title: 'Vuzo ne peut pas démarrer',
    full: 'Le disque est plein. Libérez de la place, puis ouvrez Vuzo de nouveau.',
    browser:
      'Vuzo affiche ses fenêtres avec Google Chrome, Microsoft Edge ou Chromium, et cet ordinateur n’en a aucun. Installez-en un, puis ouvrez Vuzo de nouveau.',
    fault: 'Redémarrez l’ordinateur. Si cela continue, transmettez ceci à l’assistance :',
  },
  de: {
    title: 'Vuzo kann nicht starten',
    full: 'Die Festplatte ist voll. Schaffen Sie Platz und öffnen Sie Vuzo noch einmal.',
    browser:
      'Vuzo zeigt seine Fenster mit Google Chrome, Microsoft Edge oder Chromium, und dieser Computer hat keinen davon. Installieren Sie einen, und öffnen Sie Vuzo noch einmal.',
    fault: 'Starten Sie den Computer neu. Wenn es so bleibt, geben Sie dies an den Support weiter:',
  },
  en: {
    title: 'Vuzo can’t start',
    full: 'The disk is full. Free some space, then open Vuzo again.',
    browser:
      'Vuzo shows its windows with Google Chrome, Microsoft Edge or Chromium, and this computer has none of them. Install one, then open Vuzo again.',
    fault: 'Restart the computer. If this goes on, pass this on to support:',
  },
  lb: {
    title: 'Vuzo kann net starten',
    full: 'D’Festplack ass voll. Maacht Plaz a maacht Vuzo nach eng Kéier op.',
    browser:
      'Vuzo weist seng Fënstere mat Google Chrome, Microsoft Edge oder Chromium, an dëse Computer huet keen dovun. Installéiert een, a maacht Vuzo nach eng Kéier op.',
    fault: 'Start de Computer nei. Wann et sou bleift, gitt dëst un de Support weider:',
  },
};
