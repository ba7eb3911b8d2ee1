import { readFile } from 'node:fs/promises';
import { readLabReport } from '#shared/labs/report.ts';
import { serveTasks } from '../core/worker.ts';

export const tasks = serveTasks({
  readBytes: (xml: Uint8Array) => readLabReport(xml),
  readPath: async (path: string) => readLabReport(await readFile(path)),
});
