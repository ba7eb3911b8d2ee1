import type { Mutation } from '@tanstack/react-query';
import { useEffect, useRef, useSyncExternalStore } from 'react';
import { onBackEndEvent } from '../data/bridge.ts';
import { notifyError } from '../data/notifications.ts';
import { makeRequest, queryClient } from '../data/operations.ts';
import { discardForClose, discardForReload } from './unsaved.ts';

type State = 'open' | 'saving' | 'failed';

const drafts = new Set<() => Promise<unknown>>();
const listeners = new Set<() => void>();
let state: State = 'open';

/** A page with unsaved texts gives the way to save them; the window doesn't close before it has run. */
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

/** Outside of React, so that a page that has failed doesn't hold the window open. */
export function subscribeToCloseRequests(): void {
  onBackEndEvent('save-before-close', saveAndClose);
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

export async function saveAndClose(): Promise<void> {
  void makeRequest('data-saved', { outcome: 'saving' });
  if (state === 'saving') return;
  if (!(await discardForClose(() => makeRequest('show-window', {}).catch(() => {})))) return stayOpen();
  setState('saving');
  try {
    await saveAll();
    // Should another window keep the program open, this one goes on too.
    setState('open');
    await closeWindow();
  } catch (error) {
    console.error('[close]', error);
    setState('failed');
  }
}

async function saveAll(): Promise<void> {
  // Many texts are kept as soon as their field is left.
  if (document.activeElement instanceof HTMLElement) document.activeElement.blur();
  await Promise.all([...[...drafts].map((save) => save()), finishActions()]);
}

let failed: Mutation<unknown, Error, unknown>[] = [];

/** Waits for what is being written, and tries again what failed when the window was to close before. */
async function finishActions(): Promise<void> {
  const actions = queryClient.getMutationCache();
  for (const action of failed) action.execute(action.state.variables).catch(() => {});
  const running = actions.findAll({ status: 'pending' }) as typeof failed;
  const isDone = () => running.every(({ state }) => state.status !== 'pending');
  let unfollow = () => {};
  await new Promise<void>((settle) => {
    unfollow = actions.subscribe(() => isDone() && settle());
    if (isDone()) settle();
  });
  unfollow();
  failed = running.filter(({ state }) => state.status === 'error');
  if (failed[0]) throw failed[0].state.error;
}

export const closeWindow = () => makeRequest('data-saved', { outcome: 'close' });

export async function stayOpen(): Promise<void> {
  failed = [];
  setState('open');
  await makeRequest('data-saved', { outcome: 'stay' });
}

export const useClosingState = (): State =>
  useSyncExternalStore(
    (listener) => {
      listeners.add(listener);
      return () => listeners.delete(listener);
    },
    () => state,
  );

function setState(next: State): void {
  state = next;
  for (const listener of listeners) listener();
}
