import { createReadStream, createWriteStream, existsSync, mkdirSync, rmSync } from 'node:fs';
import { dirname } from 'node:path';
import { pipeline } from 'node:stream/promises';
import { format } from 'node:util';
import { createGzip } from 'node:zlib';
import { userDataFile } from '../core/installation.ts';
import { withoutPersonalData } from '../core/reports.ts';

const currentLog = () => userDataFile('logs', 'current.log');

/** Keeps what the back end says on its console in a file too, for the day when somebody has to look. */
export async function startLog(): Promise<void> {
  mkdirSync(dirname(currentLog()), { recursive: true });
  await archiveCurrentLog().catch((error) => console.error('[log] not archived:', error));
  const file = createWriteStream(currentLog(), { flags: 'a', mode: 0o600 });
  file.on('error', () => {});
  for (const level of ['log', 'warn', 'error'] as const) {
    const say = console[level];
    console[level] = (...words: unknown[]) => {
      say(...words);
      file.write(`${new Date().toISOString()} ${level} ${withoutPersonalData(format(...words))}\n`);
    };
  }
}

/** Packs the last run's log away under the time of this start. Answers the archive's path. */
export async function archiveCurrentLog(): Promise<string | undefined> {
  if (!existsSync(currentLog())) return undefined;
  const time = new Date().toISOString().replace(/[:.]/g, '-');
  const archive = userDataFile('logs', `log-${time}.json.gz`);
  await pipeline(createReadStream(currentLog()), createGzip(), createWriteStream(archive, { mode: 0o600 }));
  rmSync(currentLog());
  return archive;
}
