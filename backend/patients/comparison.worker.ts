import { serveTasks } from '../core/worker.ts';
import { keepComparison, readComparison } from './kept-comparisons.ts';

/** In a thread of its own: a large practice keeps it busy for seconds, and lists and searches don't wait for it. */
export const comparisonTasks = serveTasks({ keep: keepComparison, read: readComparison });
