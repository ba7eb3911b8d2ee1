import { useSyncExternalStore } from 'react';
import { ConnectionLostError, Refusal } from './bridge.ts';

/**
 * What stands between this window and its data. It shows once for the whole window, whichever call met it, and
 * goes away by itself when the way is free again.
 */
export type Trouble = 'server' | 'backEnd' | 'password' | 'token';

let present: Trouble | null = null;
const listeners = new Set<() => void>();

export function setTrouble(trouble: Trouble | null): void {
  present = trouble;
  for (const listener of listeners) listener();
}

export const useTrouble = (): Trouble | null =>
  useSyncExternalStore(
    (listener) => {
      listeners.add(listener);
      return () => listeners.delete(listener);
    },
    () => present,
  );

const ofRefusals: Record<string, Trouble> = {
  server_unreachable: 'server',
  missing_user_password: 'password',
  invalid_user_password: 'password',
  missing_token: 'token',
  invalid_token: 'token',
};

export function troubleOf(error: unknown): Trouble | null {
  if (error instanceof ConnectionLostError) return 'backEnd';
  // One slow answer isn't a lost server.
  if (!(error instanceof Refusal) || error.detail.timedOut) return null;
  return ofRefusals[error.code] ?? null;
}
