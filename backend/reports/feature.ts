/*
 * Ties error reports, alert messages and the debug heartbeat into the program. Both jobs run by
 * the clock, every five minutes and every minute, and start adds an early run of each, so neither
 * waits for its first turn.
 */
import { defineFeature } from '../core/feature.ts';
import { setErrorReporter } from '../core/reports.ts';
import { fetchAlertMessage, startAlertMessagePoller } from './alerts.ts';
import { sendDebugHeartbeat } from './debug-reports.ts';
import { sendErrorReport } from './error-reports.ts';
import { reportOperations } from './operations.ts';

export const reports = defineFeature({
  operations: reportOperations,
  jobs: [
    { name: 'alert-message', when: '*/5 * * * *', run: fetchAlertMessage },
    { name: 'debug-heartbeat', when: '* * * * *', run: sendDebugHeartbeat },
  ],
  prepare: () => setErrorReporter(sendErrorReport),
  start() {
    startAlertMessagePoller();
    void sendDebugHeartbeat();
  },
});
