/*
 * Serves `collect` in a process of its own, for `askProcess`.
 */
import { serveProcess } from '../../core/processes/process.ts';
import { collect } from './collect.ts';

export const collectorTasks = serveProcess({ collect });
