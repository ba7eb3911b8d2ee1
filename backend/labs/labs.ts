/* What other features may use of the lab results. */

export { forgetRegiboxDoctors } from './collector/settings.ts';
export { storedLabReport } from './reports.ts';
