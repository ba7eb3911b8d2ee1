import i18next from 'i18next';
import { useEffect, useRef } from 'react';
import { useBlocker } from 'react-router';
import { confirm } from './confirm.tsx';

/** The forms with typed work that only their own button saves. */
const unsaved = new Set<object>();

/** Work that outlives its page, but not its window. */
const untilClose = new Set<() => boolean>();

/**
 * While `isChanged`, nobody leaves the form, its page or its window without a question. `giveUp` asks it for a button
 * or a key that closes the form, `forget` is for work that was saved.
 */
export function useUnsaved(isChanged: boolean) {
  const form = useRef({}).current;
  useEffect(() => {
    if (!isChanged) return;
    unsaved.add(form);
    return () => {
      unsaved.delete(form);
    };
  }, [form, isChanged]);
  return {
    forget: () => void unsaved.delete(form),
    giveUp: async () => !unsaved.has(form) || ((await askToGiveUp()) && unsaved.delete(form)),
  };
}

export function askBeforeClose(isUnsaved: () => boolean): void {
  untilClose.add(isUnsaved);
}

/** False when the user stays with what he typed. */
export async function discardForClose(show?: () => unknown): Promise<boolean> {
  if (!unsaved.size && ![...untilClose].some((isUnsaved) => isUnsaved())) return true;
  show?.();
  return askToGiveUp();
}

/** Links, the way back and the choice of another doctor. Once, inside the router. */
export function useUnsavedGuard(): void {
  const blocker = useBlocker(() => unsaved.size > 0);
  useEffect(() => {
    if (blocker.state !== 'blocked') return;
    void askToGiveUp().then((isGivenUp) => {
      if (!isGivenUp) return blocker.reset();
      unsaved.clear();
      blocker.proceed();
    });
  }, [blocker]);
}

let asking: Promise<boolean> | null = null;

/** One question at a time, however often somebody wants to leave. */
function askToGiveUp(): Promise<boolean> {
  asking ??= confirm({
    title: i18next.t('ui.giveUpTitle', 'Abandonner ce que vous avez saisi ?'),
    yes: i18next.t('ui.giveUp', 'Abandonner'),
    no: i18next.t('ui.keepEditing', 'Continuer la saisie'),
  }).finally(() => {
    asking = null;
  });
  return asking;
}
