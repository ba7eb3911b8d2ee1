import type { DesktopWindow } from '#desktop/desktop.ts';
import { desktop } from '../core/processes/desktop.ts';

const waiting = new Map<string, { answer(close: boolean): void; silence: NodeJS.Timeout }>();

/** A page that doesn't answer within this time has nothing to save, or has hung. */
const SILENCE = 3_000;

/**
 * Makes a closing window wait until its page has saved, or the user chooses to close without saving. `countCutOff` says
 * how many other computers its end would cut off: then the page asks about that first.
 */
export function saveBeforeClose(window: DesktopWindow, countCutOff: () => number): void {
  window.holdClose(async () => !areKeptOpen && askToSave(window, countCutOff()));
}

let areKeptOpen = false;

/** Until this is called again, no window can be closed. The application itself can still quit. */
export function keepWindowsOpen(isWanted: boolean): void {
  areKeptOpen = isWanted;
}

/**
 * Asks all windows to save before quitting. Returns false if a user chooses to stay. The first window also asks about
 * other computers that would be cut off.
 */
export async function saveAllWindows(cutOff = 0): Promise<boolean> {
  const windows = desktop().windows.list();
  const answers = await Promise.all(windows.map((window, at) => askToSave(window, at ? 0 : cutOff)));
  return !answers.includes(false);
}

function askToSave({ key }: DesktopWindow, cutOff: number): Promise<boolean> {
  return new Promise((settle) => {
    // The window's close and the application's quit may both ask: one answer serves both.
    const earlier = waiting.get(key);
    clearTimeout(earlier?.silence);
    const answer = (close: boolean) => {
      waiting.delete(key);
      earlier?.answer(close);
      settle(close);
    };
    waiting.set(key, { answer, silence: setTimeout(answer, SILENCE, true) });
    desktop().send(key, 'save-before-close', { cutOff });
  });
}

export function answerSaveBeforeClose(window: string | null, outcome: 'saving' | 'close' | 'stay'): void {
  const asked = waiting.get(window ?? '');
  clearTimeout(asked?.silence);
  if (outcome !== 'saving') asked?.answer(outcome === 'close');
}
