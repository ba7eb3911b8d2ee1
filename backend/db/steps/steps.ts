import type { Step } from './makers.ts';
import { steps1To45 } from './steps-1-45.ts';
import { steps46To91 } from './steps-46-91.ts';
import { steps92To130 } from './steps-92-130.ts';
import { steps131To155 } from './steps-131-155.ts';
import { steps156To173 } from './steps-156-173.ts';
import { stepsFrom174 } from './steps-from-174.ts';

/** The steps by their number, which databases store. A number without a step changed nothing. */
export const migrationSteps: Readonly<Record<number, Step>> = {
  ...steps1To45,
  ...steps46To91,
  ...steps92To130,
  ...steps131To155,
  ...steps156To173,
  ...stepsFrom174,
};

export const LAST_STEP = Math.max(...Object.keys(migrationSteps).map(Number));
