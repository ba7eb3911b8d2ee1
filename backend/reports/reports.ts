// The public API of the reports feature.
export { sendDebugSnapshot } from './debug-reports.ts';
export { sendFullReport, sendSupportLog } from './error-reports.ts';
