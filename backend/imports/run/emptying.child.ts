import { serveProcess } from '../../core/process.ts';
import { emptyDatabase } from './empty-database.ts';

export const tasks = serveProcess({ emptyDatabase });
