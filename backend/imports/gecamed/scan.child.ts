/*
 * Serves three tasks on a folder of XML exports: finding collisions, comparing the folder with a
 * dump, and fetching the records of named files. The first two send their progress through
 * `reportTo` and hand a failure to `refuseUnreadable` together with the folder. The third reads
 * its files at the same time and reports no progress.
 */
import { join } from 'node:path';
import type { PersonKind } from '#shared/imports/collisions.ts';
import { Database } from '../../core/database.ts';
import { reportAlive, serveProcess } from '../../core/processes/process.ts';
import { refuseUnreadable } from '../readers/unreadable.ts';
import { recordsOf, scanCollisions } from './collisions.ts';
import { compareWithDump } from './comparison.ts';
import { readPatientFile } from './tables.ts';

interface Callbacks {
  report(part: number): void;
}

const reportTo =
  ({ report }: Callbacks) =>
  (done: number, all: number) => {
    reportAlive();
    // With nothing to do, `all` is 0, and the divisor 1 gives 0 instead of NaN; 3 of 12 gives
    // 0.25.
    report(done / Math.max(all, 1));
  };

/** Reads whole folders of XML exports. */
export const scanTasks = serveProcess({
  collisions: (folder: string, callbacks: Callbacks) =>
    scanCollisions(folder, reportTo(callbacks)).catch((error) => refuseUnreadable(error, folder)),
  async compare(
    dumpFile: string,
    folder: string,
    direction: 'xml-to-db' | 'db-to-xml',
    callbacks: Callbacks,
  ) {
    const dump = new Database(dumpFile, { readonly: true });
    try {
      // The `await` keeps the dump open until the comparison has settled. A bare `return` would
      // run `finally` and close it while it is still being read.
      return await compareWithDump(dump, folder, direction, reportTo(callbacks)).catch((error) =>
        refuseUnreadable(error, folder),
      );
    } finally {
      dump.close();
    }
  },
  async records(folder: string, files: readonly string[], kind: PersonKind) {
    const records = await Promise.all(
      files.map(async (name) => recordsOf(await readPatientFile(join(folder, name)), kind)),
    );
    return records.flat();
  },
});
