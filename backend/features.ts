import { startAlertMessagePoller } from './app/alerts.ts';
import { startDebugHeartbeat } from './app/debug-reports.ts';
import { runOperation } from './app/dispatch.ts';
import { servePdf } from './app/pdf.ts';
import { followSessionUsers } from './app/session-users.ts';
import { startPublishedIndexes } from './billing/cns-indexes.ts';
import { finishActivityLog } from './core/activity-log.ts';
import { replayJournal } from './core/journal.ts';
import type { Feature } from './core/operation.ts';
import { removeDueDemoDoctors } from './demo/demo.ts';
import { startDoctorDirectory } from './doctors/directory.ts';
import { followDoctorRecords } from './doctors/doctor-list.ts';
import { operations } from './operations.ts';
import { practiceClient } from './server/practice-client.ts';
import { practiceServer } from './server/practice-server.ts';

/** What starts with the back end, in this order, and stops in the reverse one. */
export const features: Feature[] = [
  { stop: finishActivityLog },
  { start: removeDueDemoDoctors },
  { start: followDoctorRecords },
  { start: () => replayJournal() },
  practiceServer(operations, runOperation),
  practiceClient(),
  { start: followSessionUsers },
  { start: startAlertMessagePoller },
  { start: startDebugHeartbeat },
  { start: servePdf },
  { start: startPublishedIndexes },
  { start: startDoctorDirectory },
];
