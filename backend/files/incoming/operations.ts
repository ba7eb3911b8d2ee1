/*
 * Serves the page of incoming documents in two steps: a search returns the ids of the matching
 * notices in order, and the page then asks for the rows of the ids it shows. Marking goes through
 * markNotices, which skips ids that are unknown or already marked so.
 */
import { flag, listOf, oneOf, rowId, shortText } from '../../core/calls/fields.ts';
import { sql } from '../../core/database.ts';
import { operation } from '../../core/operation.ts';
import { askWorker } from '../../core/processes/worker.ts';
import { listNotifications, markNotices } from '../notices.ts';
import { findNotices } from './find-notices.ts';
import type { incomingTasks } from './incoming.worker.ts';

const needs = 'patients.profile';
const reads = ['notices', 'files', 'patients'] as const;
/**
 * Only the type of the tasks is imported, so the calls are checked without loading the worker's
 * module here.
 */
const worker = askWorker<typeof incomingTasks>('files-incoming');

/** What the page of incoming documents needs, however many there are. */
export const incomingOperations = {
  'find-notifications': operation('GET notifications/ids', {
    needs,
    reads,
    input: {
      view: oneOf('new', 'important', 'unfiled', 'read'),
      q: shortText.default(''),
      sort: oneOf('date', 'title', 'patient', 'source').default('date'),
      descending: flag.default(true),
    },
    // An index gives the order by date. A search or another order reads every row.
    run: (search, { db }) =>
      search.q || search.sort !== 'date' ? worker.find(db.file, search) : findNotices(db, search),
  }),

  'get-notification-rows': operation('GET notifications/rows', {
    needs,
    reads,
    input: { ids: listOf(rowId, 200) },
    // The query behind this has no ORDER BY, so the caller has to put the rows in the order of its
    // ids.
    run: ({ ids }, { db }) => listNotifications(db, ids),
  }),

  'mark-notifications': operation('PUT notifications/read', {
    needs,
    input: { ids: listOf(rowId), isRead: flag },
    run: ({ ids, isRead }, call) => markNotices(call, sql`id IN ${sql.list(ids)}`, isRead),
  }),
};
