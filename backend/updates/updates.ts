/** The feature's public API for the application's start. */
export { checkFirstStart, confirmFirstStart, isUpdateSettled } from './confirm-start.ts';
export { runVersion, watchFirstStart } from './first-start.ts';
export type { TrialMessage } from './trial.ts';
export { failInstall } from './updater.ts';
