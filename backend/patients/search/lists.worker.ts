/*
 * Runs the reading functions for the patient lists in a worker: a task is given a database file,
 * gets a reading connection for it and passes that on.
 */
import { encodeJson, serveTasks } from '../../core/processes/worker.ts';
import { readingConnection } from '../../db/reading.ts';
import { summarizePatients } from '../practice/practice-comparison.ts';
import { findListedPatients, listKnownAddresses, listPatientsWithCounts } from './lists.ts';
import { foldCards } from './search-list.ts';

/** Runs in a worker, because these read every card. */
export const listTasks = serveTasks({
  // Encoded here already, because `get-patients` hands the text to `rawJsonAnswer`; change both
  // together.
  list: (file: string) => encodeJson(listPatientsWithCounts(readingConnection(file))),
  find: (file: string, search: Parameters<typeof findListedPatients>[1]) =>
    findListedPatients(readingConnection(file), search),
  addresses: (file: string) => listKnownAddresses(readingConnection(file)),
  foldCards: (file: string) => foldCards(readingConnection(file)),
  summarize: (file: string) => summarizePatients(readingConnection(file)),
});
