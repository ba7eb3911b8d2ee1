import { serveTasks } from '../../core/processes/worker.ts';
import { readingConnection } from '../../db/reading.ts';
import { getDashboard } from './dashboard.ts';

/** Apart from the other accounts, whose modules take longer to load than the dashboard to read. */
export const dashboardTasks = serveTasks({
  read: (file: string, today: string) => getDashboard(readingConnection(file), today),
});
