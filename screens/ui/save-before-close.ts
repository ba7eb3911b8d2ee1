import { useEffect, useRef, useSyncExternalStore } from 'react';
import { onBackEndEvent } from './bridge.ts';
import { makeRequest } from './data.ts';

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
export function followCloseRequests(): void {
  onBackEndEvent('save-before-close', saveAndClose);
}

export async function saveAndClose(): Promise<void> {
  void makeRequest('data-saved', { outcome: 'saving' });
  if (state === 'saving') return;
  setState('saving');
  try {
    await Promise.all([...drafts].map((save) => save()));
    // Should another window keep the program open, this one goes on too.
    setState('open');
    await closeWindow();
  } catch (error) {
    console.error('[close]', error);
    setState('failed');
  }
}

export const closeWindow = () => makeRequest('data-saved', { outcome: 'close' });

export async function stayOpen(): Promise<void> {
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
