import { useSyncExternalStore } from 'react';
import { ConnectionLostError, Refusal } from './bridge.ts';

/**
 * Why this window can't reach its data. It is shown once for the whole window, whichever call met it, and clears
 * itself when the connection is back.
 */
export type ConnectionProblem = 'server' | 'backEnd' | 'password' | 'token';

let present: ConnectionProblem | null = null;
const listeners = new Set<() => void>();

export function setConnectionProblem(problem: ConnectionProblem | null): void {
  present = problem;
  for (const listener of listeners) listener();
}

export const useConnectionProblem = (): ConnectionProblem | null =>
  useSyncExternalStore(
    (listener) => {
      listeners.add(listener);
      return () => listeners.delete(listener);
    },
    () => present,
  );

const ofRefusals: Record<string, ConnectionProblem> = {
  server_unreachable: 'server',
  missing_user_password: 'password',
  invalid_user_password: 'password',
  missing_token: 'token',
  invalid_token: 'token',
};

export function connectionProblemOf(error: unknown): ConnectionProblem | null {
  if (error instanceof ConnectionLostError) return 'backEnd';
  // One slow answer isn't a lost server.
  if (!(error instanceof Refusal) || error.detail.timedOut) return null;
  return ofRefusals[error.code] ?? null;
}
