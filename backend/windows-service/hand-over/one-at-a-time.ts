import type { ServiceResult } from '../results.ts';

let isBusy = false;

/** A hand-over, the way back and the removal of the service exclude each other. */
export async function oneAtATime(act: () => Promise<ServiceResult>): Promise<ServiceResult> {
  if (isBusy) return { success: false, errorCode: 'busy' };
  isBusy = true;
  try {
    return await act();
  } finally {
    isBusy = false;
  }
}
