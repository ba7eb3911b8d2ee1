/*
 * Offers the long billing reads as worker tasks, each on the database file that its caller names.
 */
import type { Database } from '../../core/database.ts';
import { serveTasks } from '../../core/processes/worker.ts';
import { readingConnection } from '../../db/reading.ts';
import { matchStatement } from '../bank/candidates.ts';
import { exportedReport, printedReport, reportTotals } from './report.ts';
import { countBilledCodes, getDayOverview } from './tracking.ts';

/**
 * Turns a function on an open database into a task on a file path, because a path can be sent to a
 * worker and an open connection can't.
 */
const reading =
  <Input extends unknown[], Answer>(read: (db: Database, ...input: Input) => Answer) =>
  (file: string, ...input: Input) =>
    read(readingConnection(file), ...input);

/** Runs in a worker, because each of these may read a year of invoices. */
export const accountsTasks = serveTasks({
  day: reading(getDayOverview),
  codes: reading(countBilledCodes),
  totals: reading(reportTotals),
  printed: reading(printedReport),
  exported: reading(exportedReport),
  match: reading(matchStatement),
});
