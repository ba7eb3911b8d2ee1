import type { HandOverFailure } from './hand-over/record.ts';
import type { ServiceControlResult } from './status/control.ts';
import type { ElevatedStepResult } from './status/elevated-step.ts';

/** What became of an action, for the screen to put into words. */
export type ServiceResult = { success: boolean } & Partial<HandOverFailure> &
  Partial<Omit<ServiceControlResult, 'success'>> &
  Partial<Omit<ElevatedStepResult, 'success'>>;
