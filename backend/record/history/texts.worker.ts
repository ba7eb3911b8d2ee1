import { serveTasks } from '../../core/processes/worker.ts';
import { readingConnection } from '../../db/reading.ts';
import { findDocumentTexts } from './document-texts.ts';

/** Runs in a worker, because it reads all that a patient's documents say. */
export const textTasks = serveTasks({
  find: (file: string, patientIds: readonly number[], query: string) =>
    findDocumentTexts(readingConnection(file), patientIds, query),
});
