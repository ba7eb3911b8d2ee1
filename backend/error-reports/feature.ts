/*
 * Plugs error reporting into the application: its operations, the recurring jobs for messages,
 * heartbeats and waiting reports, and the reporter that other code's faults go through.
 */
import { setErrorReporter } from '../core/calls/reports.ts';
import { getIsClient } from '../core/data/installation.ts';
import { defineFeature } from '../core/feature.ts';
import { fetchAlertMessage, startAlertMessagePoller } from './alerts.ts';
import { sendDebugHeartbeat } from './debug-reports.ts';
import { reportOperations } from './operations.ts';
import { sendErrorReport } from './send-report.ts';
import { forwardErrorReport, sendWaitingReports } from './workstation-reports.ts';

export const errorReports = defineFeature({
  operations: reportOperations,
  jobs: [
    { name: 'alert-message', when: '*/5 * * * *', run: fetchAlertMessage },
    { name: 'debug-heartbeat', when: '* * * * *', run: sendDebugHeartbeat },
    { name: 'waiting-reports', when: '* * * * *', run: sendWaitingReports },
  ],
  // The role is looked up for each report, so a change between workstation and server takes effect
  // without installing the reporter again.
  prepare: () =>
    setErrorReporter((...report) => (getIsClient() ? forwardErrorReport : sendErrorReport)(...report)),
  start() {
    startAlertMessagePoller();
    // Sends the first heartbeat now instead of at the next full minute.
    void sendDebugHeartbeat();
  },
});
