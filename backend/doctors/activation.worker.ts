import { serveTasks } from '../core/processes/worker.ts';
import { readingConnection } from '../db/reading.ts';
import { getCnsActivation } from './activation.ts';

/** Runs in a worker: until the CNS has accepted an invoice, the search scans all invoices. */
export const activationTasks = serveTasks({
  getCnsActivation: (file: string) => getCnsActivation(readingConnection(file)),
});
