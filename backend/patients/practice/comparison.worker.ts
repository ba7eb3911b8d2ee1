import { serveTasks } from '../../core/processes/worker.ts';
import { cacheComparison, readComparison } from './comparison-cache.ts';

/** In a thread of its own: a large practice keeps it busy for seconds, and lists and searches don't wait for it. */
export const comparisonTasks = serveTasks({ keep: cacheComparison, read: readComparison });
