/* What other features may use of the task board. */

export { aiOperations } from './ai/operations.ts';
export { withdrawArrivals } from './arrivals/arrivals.ts';
export { attachmentOperations } from './attachments.ts';
export { moveOperations } from './moves/operations.ts';
export { settingsOperations } from './settings/operations.ts';
export {
  aiRunStatusOf,
  appendAiRunStep,
  countAiRunsSince,
  finishAiRunById,
  type RunOutcome,
  trimOldAiRunSteps,
} from './store/ai-runs.ts';
