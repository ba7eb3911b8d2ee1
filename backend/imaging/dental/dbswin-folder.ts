import { askProcess } from '../../core/processes/process.ts';
import type { dbswinTasks } from './dbswin.child.ts';

/** An image may hang or end the process that reads it. The same process reads thousands. */
const options = { silenceMs: 60_000, spareMs: 5000, isReused: true };

/** For an import of whole folders: `scan` lists the images, and `read` converts one. */
export const dbswinReader = (signal?: AbortSignal) =>
  askProcess<typeof dbswinTasks>('imaging-dbswin', { ...options, ...(signal && { signal }) });
