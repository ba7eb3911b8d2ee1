/*
 * Runs the search for notices in a worker, which gets the database's file name instead of a
 * connection.
 */
import { serveTasks } from '../../core/processes/worker.ts';
import { readingConnection } from '../../db/reading.ts';
import { findNotices, type NoticeSearch } from './find-notices.ts';

export const incomingTasks = serveTasks({
  find: (file: string, search: NoticeSearch) => findNotices(readingConnection(file), search),
});
