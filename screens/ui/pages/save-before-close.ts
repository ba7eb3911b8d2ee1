import type { Mutation } from '@tanstack/react-query';
import { useEffect, useRef } from 'react';
import { onBackEndEvent } from '../../data/bridge.ts';
import { notifyError } from '../../data/notifications.ts';
import { Observable, useSlice } from '../../data/observable.ts';
import { makeRequest, queryClient } from '../../data/operations.ts';
import { discardForClose, discardForReload } from './leave-page.ts';

interface State {
  step: 'open' | 'asking' | 'saving' | 'failed';
  /** How many other computers the end of this window would cut off. */
  cutOff: number;
}

class Closing extends Observable<State> {
  set(step: State['step'], cutOff = 0): void {
    this.update({ step, cutOff });
  }
}

const closing = new Closing({ step: 'open', cutOff: 0 });
const drafts = new Set<() => Promise<unknown>>();

/** Registers a function that saves the page's unsaved texts. The window doesn't close before it has run. */
export function useSaveBeforeClose(save: () => Promise<unknown>): void {
  const latest = useRef(save);
  latest.current = save;
  useEffect(() => {
    const draft = () => latest.current();
    drafts.add(draft);
    return () => {
      drafts.delete(draft);
    };
  }, []);
}

/** Outside React, so that a crashed page doesn't keep the window open. */
export function subscribeToCloseRequests(): void {
  onBackEndEvent<{ cutOff: number }>('save-before-close', ({ cutOff }) => saveAndClose(cutOff));
  addEventListener('keydown', (event) => {
    const isReload =
      event.key === 'F5' || ((event.ctrlKey || event.metaKey) && event.key.toLowerCase() === 'r');
    if (!isReload) return;
    event.preventDefault();
    if (!event.repeat) void saveAndReload();
  });
}

async function saveAndReload(): Promise<void> {
  if (!(await discardForReload())) return;
  await saveAll().then(() => location.reload(), notifyError);
}

/** Asks first if other computers would be cut off. */
export async function saveAndClose(cutOff = 0): Promise<void> {
  void makeRequest('data-saved', { outcome: 'saving' });
  if (closing.state.step === 'saving') return;
  if (cutOff) {
    closing.set('asking', cutOff);
    return makeRequest('show-window', {}).catch(() => {});
  }
  if (!(await discardForClose(() => makeRequest('show-window', {}).catch(() => {})))) return stayOpen();
  closing.set('saving');
  try {
    await saveAll();
    // Another window may cancel the quit, and then this one stays in use.
    closing.set('open');
    await closeWindow();
  } catch (error) {
    console.error('[close]', error);
    closing.set('failed');
  }
}

/** Outside React: the same as `useSaveBeforeClose`, for as long as the window is open. */
export const saveBeforeClose = (save: () => Promise<unknown>): void => void drafts.add(save);

/** Saves what the page would still save by itself. */
export async function saveAll(): Promise<void> {
  // Many fields save when they lose the focus.
  if (document.activeElement instanceof HTMLElement) document.activeElement.blur();
  await Promise.all([...[...drafts].map((save) => save()), finishActions()]);
}

let failed: Mutation<unknown, Error, unknown>[] = [];

/** Waits for pending writes, and retries those that failed at the previous attempt to close. */
async function finishActions(): Promise<void> {
  const actions = queryClient.getMutationCache();
  for (const action of failed) action.execute(action.state.variables).catch(() => {});
  const running = actions.findAll({ status: 'pending' }) as typeof failed;
  const isDone = () => running.every(({ state }) => state.status !== 'pending');
  let unsubscribe = () => {};
  await new Promise<void>((settle) => {
    unsubscribe = actions.subscribe(() => isDone() && settle());
    if (isDone()) settle();
  });
  unsubscribe();
  failed = running.filter(({ state }) => state.status === 'error');
  if (failed[0]) throw failed[0].state.error;
}

export const closeWindow = () => makeRequest('data-saved', { outcome: 'close' });

export async function stayOpen(): Promise<void> {
  failed = [];
  closing.set('open');
  await makeRequest('data-saved', { outcome: 'stay' });
}

export async function minimiseInstead(): Promise<void> {
  await stayOpen();
  await makeRequest('minimise-window', {});
}

export const useClosingState = (): State => useSlice(closing, (state) => state);
