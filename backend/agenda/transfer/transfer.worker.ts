/*
 * Compares a database with what was sent, in a worker, through its own reading connection.
 */
import { serveTasks } from '../../core/processes/worker.ts';
import { readingConnection } from '../../db/reading.ts';
import { compareWithSent } from './items.ts';

export const transferTasks = serveTasks({
  compare: (file: string) => compareWithSent(readingConnection(file)),
});
