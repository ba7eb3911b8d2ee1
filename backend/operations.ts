import { appOperations } from './app/operations.ts';
import { printingOperations } from './app/printing.ts';
import { billingOperations } from './billing/operations.ts';
import type { Kind } from './core/events.ts';
import { type Operations, operation } from './core/operation.ts';
import { demoOperations } from './demo/operations.ts';
import { doctorOperations } from './doctors/operations.ts';
import { patientOperations } from './patients/operations.ts';
import { serverOperations } from './server/operations.ts';
import { userOperations } from './users/operations.ts';

const ofFeatures = {
  ...appOperations,
  ...printingOperations,
  ...billingOperations,
  ...patientOperations,
  ...doctorOperations,
  ...userOperations,
  ...serverOperations,
  ...demoOperations,
};

/** All that windows and client workstations may ask: one line per feature. */
export const operations = {
  ...ofFeatures,
  /** For each kind of change the operations whose answers it touches, so that screens know what to ask again. */
  'get-readers-of-changes': operation('here', { run: readersOfChanges }),
};

function readersOfChanges(): Partial<Record<Kind, string[]>> {
  const readers: Partial<Record<Kind, string[]>> = {};
  for (const [name, { reads }] of Object.entries<Operations[string]>(ofFeatures)) {
    for (const kind of [reads ?? []].flat()) readers[kind] = [...(readers[kind] ?? []), name];
  }
  return readers;
}
