import { createReadStream } from 'node:fs';
import { appendFile, mkdir, readdir, rm } from 'node:fs/promises';
import { join } from 'node:path';
import { createInterface } from 'node:readline';
import { setTimeout as sleep } from 'node:timers/promises';
import { addDays, localDay } from '#shared/dates.ts';
import type { DoctorCode } from '../../core/data/doctor-code.ts';
import { userDataFile } from '../../core/data/installation.ts';
import { foldersIn } from '../../core/files/files.ts';
import { SerialQueue } from '../../core/processes/queue.ts';

/**
 * The usage log of the dictation, in two files of lines a day: whole entries with the word-for-word texts, and an index
 * of their summaries. Only this account can read them.
 */
export type LogFile = 'entries' | 'index';

export const KEEP_DAYS = 30;

const root = () => userDataFile('ai-dictation-log');
const folderOf = (doctor: DoctorCode) => join(root(), doctor.replace(/[^\w-]/g, '_'));
const endings: Record<LogFile, string> = { entries: '.jsonl', index: '.index.jsonl' };

const writes = new SerialQueue();
/** A long transcript takes a moment to write, so the answer to the window goes first. */
const AFTER_ANSWER_MS = 20;

/** Appends a line to each of the files given, in this order. A failure loses the lines, and nothing else. */
export function appendLogLines(
  doctor: DoctorCode,
  day: string,
  lines: Partial<Record<LogFile, object>>,
): Promise<void> {
  const folder = folderOf(doctor);
  return writes.run(`${folder}/${day}`, async () => {
    try {
      await sleep(AFTER_ANSWER_MS);
      await mkdir(folder, { recursive: true, mode: 0o700 });
      for (const [file, line] of Object.entries(lines))
        await appendFile(join(folder, `${day}${endings[file as LogFile]}`), `${JSON.stringify(line)}\n`, {
          mode: 0o600,
        });
    } catch (error) {
      console.error('[ai dictation log] not written:', (error as Error).message);
    }
  });
}

/** Resolves once every line so far is in its file. */
export const flushUsageLog = (): Promise<void> => writes.settled();

/** The lines of a file, one after the other: a day of long dictations is too large to hold. */
export async function* linesOf(doctor: DoctorCode, day: string, file: LogFile): AsyncGenerator<string> {
  const stream = createReadStream(join(folderOf(doctor), `${day}${endings[file]}`), 'utf8');
  try {
    yield* createInterface({ input: stream, crlfDelay: Number.POSITIVE_INFINITY });
  } catch (error) {
    if ((error as NodeJS.ErrnoException).code !== 'ENOENT')
      console.error('[ai dictation log] not read:', (error as Error).message);
  } finally {
    stream.destroy();
  }
}

/** The days that have entries, newest first. */
export async function loggedDays(doctor: DoctorCode): Promise<string[]> {
  const names = await readdir(folderOf(doctor)).catch(() => []);
  return names
    .flatMap((name) => name.match(/^(\d{4}-\d{2}-\d{2})\.index\.jsonl$/)?.[1] ?? [])
    .sort()
    .reverse();
}

/** Removes what is older than the log keeps, and returns the number of files. */
export async function pruneAiDictationLog(now = new Date()): Promise<number> {
  const first = addDays(localDay(now), -KEEP_DAYS);
  let removed = 0;
  for (const folder of foldersIn(root())) {
    for (const name of await readdir(join(root(), folder)).catch(() => [])) {
      const [, day] = name.match(/^(\d{4}-\d{2}-\d{2})(?:\.index)?\.jsonl$/) ?? [];
      if (!day || day >= first) continue;
      try {
        await rm(join(root(), folder, name));
        removed++;
      } catch (error) {
        console.error(`[ai dictation log] old file not removed: ${name}:`, (error as Error).message);
      }
    }
  }
  return removed;
}
