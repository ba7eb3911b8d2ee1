import { Refusal } from '../core/refusal.ts';

export type MailErrorCode =
  | 'offline'
  | 'reauthorize'
  /** The stored password was sealed on another computer. */
  | 'password_lost'
  | 'not_found'
  | 'too_large'
  /** The server refused the login or a command. */
  | 'mailbox'
  /** The server has renumbered the folder's messages. */
  | 'stale'
  | 'invalid'
  | 'rejected'
  /** The message was handed over, and no answer came. */
  | 'unconfirmed'
  | 'no_smtp'
  | 'display'
  | 'blocked'
  | 'patient_changed';

/** The refusal of a mailbox call, with the server's own words where it gave any. */
export class MailError extends Refusal {
  constructor(
    readonly reason: MailErrorCode,
    readonly text: string | null = null,
  ) {
    super(`mail_${reason}`, { detail: text?.slice(0, 500) ?? null });
  }
}

export function fail(reason: MailErrorCode, text?: string | null): never {
  throw new MailError(reason, text);
}

export const failedWith = (error: unknown, ...reasons: MailErrorCode[]): error is MailError =>
  error instanceof MailError && reasons.includes(error.reason);

export const failureText = (error: unknown): string =>
  ((error instanceof MailError && error.text) || (error as Error).message).slice(0, 500);

/** Logs only the kind of failure: its text may hold an address. */
export const logFailure = (what: string) => (error: Error) =>
  console.warn(`[mail] ${what}:`, error instanceof Refusal ? error.code : error.name);
