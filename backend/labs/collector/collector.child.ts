import { serveProcess } from '../../core/process.ts';
import { collect } from './collect.ts';

export const collectorTasks = serveProcess({ collect });
