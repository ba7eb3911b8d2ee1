import { createReadStream, createWriteStream, existsSync, mkdirSync, renameSync, rmSync } from 'node:fs';
import { dirname } from 'node:path';
import { pipeline } from 'node:stream/promises';
import { format } from 'node:util';
import { createGzip } from 'node:zlib';
import { getMachineHash, userDataFile } from '../core/installation.ts';
import { withoutPersonalData } from '../core/reports.ts';

const currentLog = () => userDataFile('logs', 'current.log');

/** Keeps what the back end says on its console in a file too, for the day when somebody has to look. */
export function startLog(): void {
  mkdirSync(dirname(currentLog()), { recursive: true });
  archiveCurrentLog().catch((error) => console.error('[log] not archived:', error));
  const file = createWriteStream(currentLog(), { flags: 'a', mode: 0o600 });
  // The disk may be full, and the terminal closed: the work goes on.
  const streams: NodeJS.WritableStream[] = [file, process.stdout, process.stderr];
  for (const stream of streams) stream.on('error', () => {});
  const write = (level: string, text: string) =>
    file.write(`${new Date().toISOString()} ${level} ${withoutPersonalData(text)}\n`);
  // By it the maker tells which machine a log or a report comes from.
  write('log', `machineHash ${getMachineHash()}`);
  for (const level of ['log', 'warn', 'error'] as const) {
    const say = console[level];
    console[level] = (...words: unknown[]) => {
      say(...words);
      write(level, format(...words));
    };
  }
}

/** Puts the last run's log aside at once, under the time of this start, then packs it. Answers the archive's path. */
export async function archiveCurrentLog(): Promise<string | undefined> {
  if (!existsSync(currentLog())) return undefined;
  const time = new Date().toISOString().replace(/[:.]/g, '-');
  const old = userDataFile('logs', `log-${time}.json`);
  renameSync(currentLog(), old);
  await pipeline(createReadStream(old), createGzip(), createWriteStream(`${old}.gz`, { mode: 0o600 }));
  rmSync(old);
  return `${old}.gz`;
}
