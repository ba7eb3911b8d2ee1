/*
 * Serves collectImages in the separate process that watcher.ts asks for.
 */
import { serveProcess } from '../../core/processes/process.ts';
import { collectImages } from './collect-images.ts';

export const watcherTasks = serveProcess({ collectImages });
