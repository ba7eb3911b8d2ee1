import { ConnectionLostError, Refusal } from './bridge.ts';
import { Observable, useSlice } from './observable.ts';

/**
 * Why this window can't reach its data. It is shown once for the whole window, whichever call met it, and clears
 * itself when the connection is back.
 */
export type ConnectionProblem = 'server' | 'backEnd' | 'password' | 'token';

class Connection extends Observable<{ problem: ConnectionProblem | null }> {
  set(problem: ConnectionProblem | null): void {
    this.update({ problem });
  }
}

const connection = new Connection({ problem: null });

export const setConnectionProblem = (problem: ConnectionProblem | null): void => connection.set(problem);

/** For the end of an account. A lost back end concerns the window whatever it has open. */
export function clearAccountProblem(): void {
  if (connection.state.problem !== 'backEnd') connection.set(null);
}

export const useConnectionProblem = (): ConnectionProblem | null =>
  useSlice(connection, ({ problem }) => problem);

const ofRefusals: Record<string, ConnectionProblem> = {
  server_unreachable: 'server',
  missing_user_password: 'password',
  invalid_user_password: 'password',
  missing_token: 'token',
  invalid_token: 'token',
};

export function connectionProblemOf(error: unknown): ConnectionProblem | null {
  if (error instanceof ConnectionLostError) return 'backEnd';
  if (!(error instanceof Refusal)) return null;
  // One slow answer isn't a lost server. What a colleague refuses, or a server that was only tried, isn't the account's.
  const { timedOut, colleague, isTried } = error.detail;
  if (timedOut || colleague || isTried) return null;
  return ofRefusals[error.code] ?? null;
}
