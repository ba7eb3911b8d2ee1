import i18next from 'i18next';
import { createContext, createElement, type ReactNode, use, useLayoutEffect, useRef } from 'react';
import { confirm } from './confirm.tsx';

/** The forms with typed work that only their own button saves, and whether it is still there. */
const unsaved = new Map<object, () => boolean>();
export const isUnsaved = (): boolean => [...unsaved.values()].some((isHeld) => isHeld());

/** The user has agreed to lose what the forms hold. */
export const forgetUnsaved = (): void => unsaved.clear();

/** Work that outlives its page, but not its window. */
const untilClose = new Set<() => ReactNode>();

type Forms = Map<object, { isBusy: boolean; isHeld(): boolean }>;
const always = () => true;

/** The dialog around a component, with its changed and busy forms. Once closed, it fades out for a moment. */
export const DialogForms = createContext<{ forms: Forms; isOpen: boolean } | null>(null);

/**
 * While `isChanged`, leaving the form, its dialog, its page or its window asks first. While `isBusy`, its text is on its
 * way: the dialog stays, and the page may move on. `Form` and `Dialog` call this; use it for what stands in neither.
 * `isHeld` is asked on leaving, for a text that may have gone meanwhile.
 */
export function useUnsaved(isChanged: boolean, isBusy = false, isHeld = always) {
  const form = useRef({}).current;
  const page = useRef({ forms: new Map() as Forms, isOpen: true }).current;
  const { forms, isOpen } = use(DialogForms) ?? page;
  // Before anything can navigate.
  useLayoutEffect(() => {
    if (!isOpen || !(isChanged || isBusy)) return;
    forms.set(form, { isBusy, isHeld });
    if (!isBusy) unsaved.set(form, isHeld);
    return () => {
      forms.delete(form);
      unsaved.delete(form);
    };
  }, [form, forms, isOpen, isChanged, isBusy, isHeld]);
  return { giveUp: () => giveUp(forms) };
}

/** Asks whether what these forms hold may be lost. False if the user goes on typing, or if one of them is busy. */
export async function giveUp(forms: Forms): Promise<boolean> {
  const states = [...forms.values()];
  if (states.some(({ isBusy }) => isBusy)) return false;
  if (states.some(({ isHeld }) => isHeld()) && !(await askToGiveUp())) return false;
  for (const form of forms.keys()) unsaved.delete(form);
  return true;
}

/**
 * Asks before the window closes while `nameUnsaved` returns something: what would be lost, which may stand on another
 * page than the one that is open. Returns an unsubscribe function.
 */
export function askBeforeClose(nameUnsaved: () => ReactNode): () => void {
  untilClose.add(nameUnsaved);
  return () => void untilClose.delete(nameUnsaved);
}

/** What the end of the window would lose, apart from the forms of its page. */
export const nameLostWithWindow = (): ReactNode[] =>
  [...new Set([...untilClose].map((nameUnsaved) => nameUnsaved())), ...nameWaitingFiles()].filter(Boolean);

/** The files that were chosen on this computer and still wait: not even a reload keeps them. */
const waitingFiles = new Set<() => readonly string[]>();

/**
 * Asks before the window closes or reloads while `listNames` returns the names of chosen files that haven't left yet.
 * Returns an unsubscribe function.
 */
export function askBeforeFilesAreLost(listNames: () => readonly string[]): () => void {
  waitingFiles.add(listNames);
  return () => void waitingFiles.delete(listNames);
}

export function nameWaitingFiles(): string[] {
  const names = [...waitingFiles].flatMap((listNames) => listNames()).join(', ');
  return names
    ? [i18next.t('ui.filesWaiting', 'Pas encore envoyé ni enregistré : {{names}}', { names })]
    : [];
}

let asking: Promise<boolean> | null = null;

/** One question at a time, however often somebody wants to leave. `signal` takes it back. */
export function askToGiveUp({
  named = [],
  title = i18next.t('ui.giveUpTitle', 'Abandonner ce que vous avez saisi ?'),
  signal,
}: {
  named?: readonly ReactNode[];
  title?: string;
  signal?: AbortSignal;
} = {}): Promise<boolean> {
  asking ??= confirm({
    title,
    message: named.length > 0 && named.map((name, index) => createElement('div', { key: index }, name)),
    yes: i18next.t('ui.giveUp', 'Abandonner'),
    no: i18next.t('ui.keepEditing', 'Continuer la saisie'),
    signal,
  }).finally(() => {
    asking = null;
  });
  return asking;
}
