import { userDataFile } from '../core/data/installation.ts';
import { askProcess } from '../core/processes/process.ts';
import type { tasks } from './tasks.child.ts';

/** Flushing a database to a slow drive takes minutes, without a sign of life. */
const SILENCE_MS = 10 * 60_000;

/** The tasks that read and write whole backups, each in a process of its own. */
export const backupProcess = () =>
  askProcess<typeof tasks>('backup-tasks', {
    silenceMs: SILENCE_MS,
    env: {
      ...process.env,
      VUZO_DATA_FOLDER: userDataFile(),
      // Each read from a disk that doesn't answer holds a thread. Enough must be left to save the other documents.
      UV_THREADPOOL_SIZE: '64',
    },
  });
