// The public API of the error reports.
export { sendDebugSnapshot, snapshotFields } from './debug-reports.ts';
export { sendFullReport, sendSupportLog } from './send-report.ts';
