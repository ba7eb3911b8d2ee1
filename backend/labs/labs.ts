/* What other features may use of the lab results. */

export { doctorsOfThisComputer, runAsCollector } from './collector/collector.ts';
export { forgetRegiboxDoctors } from './collector/settings.ts';
export { prepareDelivery } from './inbox/save-delivery.ts';
export { storedLabReport } from './reports.ts';
