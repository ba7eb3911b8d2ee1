import { Refusal } from '../refusal.ts';

/** What happens if the answer of an outside service gets lost. Each POST says it. */
export type IfLost =
  /** The request changes nothing. */
  | 'read'
  /** The service knows it by an id of ours, or it does no harm twice. */
  | 'repeat'
  /** The user reads that nobody knows whether it arrived, or the caller looks by itself. */
  | 'tell'
  | FollowUp;

/** Made by whoever finds out afterwards what arrived, such as `settle`, for the function that sends. */
export class FollowUp {
  /** Without it, any object would do. */
  protected readonly isFollowedUp = true;
}

/** Whether the service may have done what a failed request asked. */
export const mayHaveArrived = (error: unknown): boolean =>
  error instanceof Refusal &&
  // A proxy answers with such a status, too.
  (error.code === 'service_outcome_unknown' ||
    (error.code === 'service_refused' && Number(error.detail.status) >= 500));
