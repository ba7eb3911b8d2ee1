import { createReadStream, createWriteStream, existsSync, mkdirSync, renameSync, rmSync } from 'node:fs';
import { dirname } from 'node:path';
import { pipeline } from 'node:stream/promises';
import { format } from 'node:util';
import { createGzip } from 'node:zlib';
import { withoutPersonalData } from '../core/calls/reports.ts';
import { getMachineHash, userDataFile } from '../core/data/installation.ts';

const currentLog = () => userDataFile('logs', 'current.log');

/** Copies the console output to a log file, which goes to support. `console.info` is left out: it may name patients. */
export function startLog(): void {
  mkdirSync(dirname(currentLog()), { recursive: true });
  archiveCurrentLog().catch((error) => console.error('[log] not archived:', error));
  const file = createWriteStream(currentLog(), { flags: 'a', mode: 0o600 });
  // Ignore write errors: the disk may be full, or the terminal closed.
  const streams: NodeJS.WritableStream[] = [file, process.stdout, process.stderr];
  for (const stream of streams) stream.on('error', () => {});
  const write = (level: string, text: string) =>
    file.write(`${new Date().toISOString()} ${level} ${withoutPersonalData(text)}\n`);
  // Lets support match a log or an error report to a machine.
  write('log', `machineHash ${getMachineHash()}`);
  for (const level of ['log', 'warn', 'error'] as const) {
    const say = console[level];
    console[level] = (...words: unknown[]) => {
      say(...words);
      write(level, format(...words));
    };
  }
}

/** Renames the previous run's log, then compresses it. Returns the archive's path. */
export async function archiveCurrentLog(): Promise<string | undefined> {
  if (!existsSync(currentLog())) return undefined;
  const time = new Date().toISOString().replace(/[:.]/g, '-');
  const old = userDataFile('logs', `log-${time}.json`);
  renameSync(currentLog(), old);
  await pipeline(createReadStream(old), createGzip(), createWriteStream(`${old}.gz`, { mode: 0o600 }));
  rmSync(old);
  return `${old}.gz`;
}
