import type { Step } from './makers.ts';
import { steps1To45 } from './steps-1-45.ts';
import { steps46To91 } from './steps-46-91.ts';
import { steps92To130 } from './steps-92-130.ts';
import { steps131To155 } from './steps-131-155.ts';
import { steps156To173 } from './steps-156-173.ts';

/** From this number on, each step has a file of its own: "175-outbox.ts". */
const FIRST_IN_OWN_FILE = 174;

/** The steps by their number, which databases store. A number without a step changed nothing. */
export const migrationSteps: Readonly<Record<number, Step>> = {
  ...steps1To45,
  ...steps46To91,
  ...steps92To130,
  ...steps131To155,
  ...steps156To173,
  ...numberSteps(import.meta.glob<Step>('./[0-9]*-*.ts', { eager: true, import: 'step' })),
};

export const LAST_STEP = Math.max(...Object.keys(migrationSteps).map(Number));

/**
 * Numbers the steps by their file names. A database runs only the steps above its own number, so one that filled a
 * gap later would never run there: a gap is refused like a duplicate.
 */
export function numberSteps(files: Record<string, Step>): Record<number, Step> {
  const numberOf = (file: string) => Number.parseInt(file.slice('./'.length), 10);
  const sorted = Object.entries(files).sort(([a], [b]) => numberOf(a) - numberOf(b));
  return Object.fromEntries(
    sorted.map(([file, step], index) => {
      const expected = FIRST_IN_OWN_FILE + index;
      if (numberOf(file) !== expected)
        throw new Error(`the schema step ${file} must have the number ${expected}`);
      return [expected, step];
    }),
  );
}
