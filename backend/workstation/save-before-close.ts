import type { DesktopWindow } from '#desktop/desktop.ts';
import { desktop } from '../core/desktop.ts';

const waiting = new Map<string, { answer(close: boolean): void; silence: NodeJS.Timeout }>();

/** A page that doesn't even say that it saves has nothing to save, or is past it. */
const SILENCE = 3_000;

/** A closing window waits until its page has saved what was typed, or the person closes it without. */
export function saveBeforeClose(window: DesktopWindow): void {
  window.holdClose(() => askToSave(window));
}

/** The same when the whole application is to end: false when somebody stays with his work. */
export async function saveAllWindows(): Promise<boolean> {
  const answers = await Promise.all(desktop().windows.list().map(askToSave));
  return !answers.includes(false);
}

function askToSave({ key }: DesktopWindow): Promise<boolean> {
  return new Promise((settle) => {
    // Asked twice, by the window's close and by the end of the program: one answer counts for both.
    const earlier = waiting.get(key);
    clearTimeout(earlier?.silence);
    const answer = (close: boolean) => {
      waiting.delete(key);
      earlier?.answer(close);
      settle(close);
    };
    waiting.set(key, { answer, silence: setTimeout(answer, SILENCE, true) });
    desktop().send(key, 'save-before-close', null);
  });
}

export function answerSaveBeforeClose(window: string | null, outcome: 'saving' | 'close' | 'stay'): void {
  const asked = waiting.get(window ?? '');
  clearTimeout(asked?.silence);
  if (outcome !== 'saving') asked?.answer(outcome === 'close');
}
