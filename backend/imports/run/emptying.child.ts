/*
 * Serves emptyDatabase as a task for a process of its own.
 */
import { serveProcess } from '../../core/processes/process.ts';
import { emptyDatabase } from './empty-database.ts';

export const tasks = serveProcess({ emptyDatabase });
