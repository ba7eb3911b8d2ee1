// The public API of the reports feature.
export { sendDebugSnapshot, snapshotFields } from './debug-reports.ts';
export { sendFullReport, sendSupportLog } from './error-reports.ts';
