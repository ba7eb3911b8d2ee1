import { serveProcess } from '../../core/process.ts';
import { collectImages } from './collect-images.ts';

export const watcherTasks = serveProcess({ collectImages });
