import { serveTasks, writeJson } from '../core/worker.ts';
import { comparePatients } from './practice-comparison.ts';

/** In a thread of its own: a large practice keeps it busy for seconds, and lists and searches don't wait for it. */
export const comparisonTasks = serveTasks({
  compare: (summaries: Parameters<typeof comparePatients>[0]) => writeJson(comparePatients(summaries)),
});
