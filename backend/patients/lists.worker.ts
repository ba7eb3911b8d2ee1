/*
 * Each task gets the database as a file name and asks readingConnection for a connection to it, so
 * the caller hands over no open connection. Only `list` passes its result through writeJson; the
 * others return theirs directly.
 */
import { serveTasks, writeJson } from '../core/worker.ts';
import { readingConnection } from '../db/reading.ts';
import { findListedPatients, listKnownAddresses, listPatientsWithCounts } from './lists.ts';
import { summarizePatients } from './practice-comparison.ts';
import { foldCards } from './search-list.ts';

/** What reads every card. */
export const listTasks = serveTasks({
  list: (file: string) => writeJson(listPatientsWithCounts(readingConnection(file))),
  find: (file: string, search: Parameters<typeof findListedPatients>[1]) =>
    findListedPatients(readingConnection(file), search),
  addresses: (file: string) => listKnownAddresses(readingConnection(file)),
  foldCards: (file: string) => foldCards(readingConnection(file)),
  summarize: (file: string) => summarizePatients(readingConnection(file)),
});
