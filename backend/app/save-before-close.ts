import type { DesktopWindow } from '#desktop/desktop.ts';
import { desktop } from '../core/desktop.ts';

const waiting = new Map<string, { answer(close: boolean): void; silence: NodeJS.Timeout }>();

/** A page that doesn't even say that it saves has nothing to save, or is past it. */
const SILENCE = 3_000;

/** A closing window waits until its page has saved what was typed, or the person closes it without. */
export function saveBeforeClose(window: DesktopWindow): void {
  const ask = () =>
    new Promise<boolean>((answer) => {
      waiting.set(window.key, { answer, silence: setTimeout(answer, SILENCE, true) });
      desktop().send(window.key, 'save-before-close', null);
    });
  window.holdClose(ask);
}

export function answerSaveBeforeClose(window: string | null, outcome: 'saving' | 'close' | 'stay'): void {
  const asked = waiting.get(window ?? '');
  clearTimeout(asked?.silence);
  if (outcome !== 'saving') asked?.answer(outcome === 'close');
}
