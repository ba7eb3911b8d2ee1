import { readFileSync } from 'node:fs';
import { readLabReport } from '#shared/labs/report.ts';
import { serveTasks } from '../core/processes/worker.ts';

export const tasks = serveTasks({
  readBytes: (xml: Uint8Array) => readLabReport(xml),
  // Hundreds of small files: reading them asynchronously would cost more than it saves in a thread of their own.
  readPath: (path: string) => readLabReport(readFileSync(path)),
});
