/* What other features may use of the lab results. */

export { doctorsOfThisComputer, runAsCollector } from './collector/collector.ts';
export { forgetRegiboxDoctors } from './collector/settings.ts';
export { SEVERAL_PEOPLE } from './inbox/delivery.ts';
export { prepareDelivery } from './inbox/save-delivery.ts';
export { offerValues, storedLabReport } from './reports.ts';
