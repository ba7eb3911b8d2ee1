import { serveTasks } from '../core/worker.ts';
import { readingConnection } from '../db/reading.ts';
import { getCnsActivation } from './activation.ts';

/** As long as the CNS has taken nothing, the look for its first answer goes through all invoices. */
export const activationTasks = serveTasks({
  getCnsActivation: (file: string) => getCnsActivation(readingConnection(file)),
});
