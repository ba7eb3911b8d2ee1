import type { Step } from './makers.ts';
import { steps1To45 } from './steps-1-45.ts';
import { steps46To91 } from './steps-46-91.ts';

/** The steps by their number, which databases store. A number without a step changed nothing. */
export const migrationSteps: Readonly<Record<number, Step>> = { ...steps1To45, ...steps46To91 };

export const LAST_STEP = Math.max(...Object.keys(migrationSteps).map(Number));
