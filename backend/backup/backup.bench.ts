/*
 * Fills a throwaway installation with a large database and document files, then times a plain
 * encrypted copy of them as the yardstick for a first backup. While that backup runs, small writes
 * are timed again and again, and compared with the same writes during three idle seconds. A second
 * backup follows on the same data, so the order of the steps matters.
 */
import { createCipheriv, randomBytes } from 'node:crypto';
import { createReadStream, createWriteStream, mkdirSync, readFileSync, writeFileSync } from 'node:fs';
import { dirname, join } from 'node:path';
import { pipeline } from 'node:stream/promises';
import { setTimeout as wait } from 'node:timers/promises';
import type { Desktop } from '#desktop/desktop.ts';
import { timed } from '../../tools/compare.ts';
import { addDoctor, openInstallation } from '../app/testing.ts';
import { setDesktop } from '../core/processes/desktop.ts';
import { setSwitch } from './settings.ts';
import { listStoredDocuments } from './writer.ts';

const MEGABYTES = 1000;
const DOCUMENTS = 20_000;

/** Times a first and a second backup of a large practice, and a call meanwhile. */
export async function bench() {
  const { folder, close } = openInstallation();
  const secure = { encrypt: (text: string) => text, decrypt: (text: string) => text };
  setDesktop({ secure } as Desktop);
  const data = addDoctor();
  const { db, doctor, ask } = data;
  try {
    // Each row gets 1000 * 500,000 / 20,000 = 25,000 random bytes, which hex doubles to 50,000
    // characters; 20,000 rows make about 1000 MB.
    db.run`WITH RECURSIVE n(i) AS (SELECT 1 UNION ALL SELECT i + 1 FROM n WHERE i < ${DOCUMENTS})
      INSERT INTO files (uuid, type, content) SELECT randomblob(16), 'pdf', hex(randomblob(${(MEGABYTES * 500_000) / DOCUMENTS})) FROM n`;
    // Moves the rows out of the write-ahead log, since the bare copy below reads only the main
    // database file.
    db.script('PRAGMA wal_checkpoint(TRUNCATE)');
    const documents = listStoredDocuments(db, doctor);
    const scan = randomBytes(50_000);
    for (const { path } of documents) {
      mkdirSync(dirname(path), { recursive: true });
      writeFileSync(path, scan);
    }
    setSwitch(data, 'isFlashDriveBackupsEnabled', false);
    setSwitch(data, 'isLocalBackupsEnabled', true);
    setSwitch(data, 'isLocalFilesBackupsEnabled', true);

    // Reads, encrypts and flushes one file after another, so that the ratio shows what the backup
    // costs beyond this work.
    const bare = await timed(async () => {
      mkdirSync(join(folder, 'bare'));
      for (const { path, uuid } of [{ path: db.file, uuid: 'db' }, ...documents])
        await pipeline(
          createReadStream(path),
          createCipheriv('aes-256-cbc', scan.subarray(0, 32), scan.subarray(0, 16)),
          createWriteStream(join(folder, 'bare', uuid), { flush: true }),
        );
    });

    let peakMegabytes = 0;
    // Repeats a small write until the work settles and answers the 95th percentile: of 100 sorted
    // times, the one at index 95. The flag is set asynchronously, so at least one call is timed
    // even if the work has already ended.
    async function slowCallWhile(work: Promise<unknown>): Promise<number> {
      let isDone = false;
      void work.finally(() => (isDone = true));
      const times: number[] = [];
      while (!isDone) {
        times.push(await timed(() => ask('update-file', { fileId: 1, title: String(times.length) })));
        peakMegabytes = Math.max(peakMegabytes, writerMegabytes());
        await wait(20);
      }
      return times.sort((a, b) => a - b)[Math.floor(times.length * 0.95)]!;
    }
    const quiet = await slowCallWhile(wait(3000));
    // Not awaited yet, because the writes have to compete with it.
    const running = timed(() => ask('back-up-now'));
    const busy = await slowCallWhile(running);
    const first = await running;
    const second = await timed(() => ask('back-up-now'));
    // Without this check, a destination that failed early would pass for a fast backup.
    const failed = (await ask('get-backup-overview')).destinations.find(({ error }) => error);
    if (failed) throw new Error(failed.error);
    return [
      { name: 'backup, first', value: first, unit: 'ms', against: bare, ratio: first / bare },
      { name: 'backup, second', value: second, unit: 'ms' },
      { name: 'backup, memory of the writer (Linux only)', value: peakMegabytes, unit: 'MB' },
      {
        name: 'backup, 95th percentile of a write meanwhile',
        value: busy,
        unit: 'ms',
        against: quiet,
        ratio: busy / quiet,
      },
    ];
  } finally {
    await close();
  }
}

function writerMegabytes(): number {
  try {
    const children = readFileSync(`/proc/${process.pid}/task/${process.pid}/children`, 'utf8')
      .trim()
      .split(' ');
    // VmHWM is the peak resident memory in kB, so 204,800 becomes 200.
    const peaks = children.map((pid) =>
      readFileSync(`/proc/${pid}/cmdline`, 'utf8').includes('backup-tasks')
        ? Number(/VmHWM:\s*(\d+)/.exec(readFileSync(`/proc/${pid}/status`, 'utf8'))![1]) / 1024
        : 0,
    );
    return peaks.reduce((sum, peak) => sum + peak, 0);
  } catch {
    // Reached without /proc, without children, or when a process ends between two reads; the
    // caller's maximum keeps earlier peaks.
    return 0;
  }
}
